#pragma once
// Workbooks of the old format, packed by qCompress and in Base64.

// Three sheets; one text is so long that it runs on through several records.
inline const char* const drugsXls =
    "AABmAHja7Z1dbFRFFMf/c3e33cV+LKVFAWnXRWmhrVJ5MaawFSP1xdoqRWMaS7GbrcFtzQaMbSJUShMxMZoQNRhfSNDEmODHA2jU"
    "RN6MMWI0wURj0mr0hRc1FX2Aruece7duCzXUALHkfzZn5ndm7tyZnTl39zyd+9WppRNH3ls5iTmyGSFM52MoKWpzoi0FIw7pz+cV"
    "C/UG0TxlUUksKgdZEsFH5V+U6hnqeU/Cw7vhk1ICP4r24El0DA2mE1dRttga+pyuYZMrEd/zxCNfl7ICK2xlVVY+ZuUyK9+xqz+2"
    "ss1aXrByk1w74R7BqVTH+jsCT37YS1pfhZQOJ2zMd9bSghp8pp687yXnXxvBXbnH+5645jtqw2U4CnGD9vRgOqf2GryBSrhh+J8k"
    "dj+aRFbqaCaJfql/TidRG67Bm/p7MCzSnM029/cnBgbuzGYnUC3+dBR/5BPAVOGH49ME269uu4O0/zW7vXSe9qg9Dxe2x8QTLta+"
    "RI5+bvshLwyMIr/D6b3GUYbVD2qP54bGTm5Tu7fbt0dGBp5T+9B2336q63THOSQSS8RSlfF9Gfe0VOXbfh2W6vsX/+wIwcUy96br"
    "MmG47t5019n01MvS1dPZsEd+J1KvvD227+CrmbOjn2+PyH/ShpbbN8br3dTeuj2JZ+5Ge45EIpFIJBKJRCKRSCQSiUQikUgkEolE"
    "IpFIJNL/g1pRl3DcCBKJRCKRSCQSiUQikUgkEolEIpFIJBKJRCKRrnVqRWuF40aQSCQSiUQikUgkEmk+8uAaM5t7NP2cnxwzPis5"
    "ZrklyCuTsh+VxkstbWQcUZx767ev79vZmeq1llFpKaRNvUVT4iGPZ3WEDK6wnhAKd11vIxqt3G93XWW80spqRLRe21kTwNYxu+aA"
    "9a6VeTaafJOqL+IG4fEzXR/Ujv+UWid8rH1ypPrYt6kjSCImq3f2GUOTa3KvHVb5MFWoXZBe8wcrV1yQajPqxYO154PcsJU4byn7"
    "IPuh4lu6O27G8oK98q2QWKEZKyxWeMaKiBUJ5nFz5gnJ7jl/ns7G57euOrxFxzibS/fyE1m7pgutwv3LdL2/n9bUof6osOxl2/tf"
    "dp85+EtbxIta7ktdoc7j2Zpmfx/P5ikN1uWftp7qXk8t/T7LNVmuV4XjeinaitLlXj4Pwrwe9I8sNg+yPcOV27OLP3Ve8NQ5o8X4"
    "1Hn2HM31Ut2P2L/uKoVCoVAoFErROx0KQVHYAm8/4NLISwOpWBA+XCdaZoGY5syHBGH2CggL9qssQNGACagR1ZD4etEbLIjRcAoS"
    "WAE3iq4WrRWtE02I3iSaFF0jerOGbBZaAfWiDaLrLEzTIA1oEm0WvVX0tuC9E+dFp/kah/8sD2BIPrvlLO7BoNQ5DC/If5Yj4gr3"
    "cpc4pvC+EJWHZPYcdmGnrWPXgv1XAmZX/H0ueeCOy/cILXT+6YWs8wrP/zf5bBhH";

// One sheet, so small that it lies in the small sectors.
inline const char* const smallXls =
    "AAAOAHja7Vc7aFNRGP7OTW6axLybCq0QQsGqtYu4uNRbBe1kqC6KFDS1GaQlleCig1ZrcBIEJ8Wl4OJSH4MPdNDNQajoIAhCoqOT"
    "oOLQ5vY7/z1XU3VotRRL812+//z5z/PyP87Nq9l0bfpeVx2/YDcCaLgRhJpsylCQAizzu+G6rm92W1hTmCcbhkH6zzb+bGF94BAm"
    "+JxGHvtQZlvBGSwHG2Erfy21xDkBcsD29MPcvYIxjMg5xrBcZGCp5vdZ8rltrBT+av8VxD/tr31mGZ/4+a9rfhsZJiNklNxAxsg4"
    "mSCT3hWAtPgAaCezrdqx5hAJ04shG0/iL7XLxfd1RsTd4HOJiw/kME6hMFEu5VcRe+UMRaXP0E+pcJOWBDrlVBmRJ0S2i7wjI5+K"
    "HBDLFZH9HFtTRzHrFHp3mYg/YnVLXwJ63Ycy551YdqADL/RXzPmryhtrY0/lZHH8/+zIBWO4pVN1sFQuVYrjNaZgiJavbh744qf4"
    "s3zLvrp2xesU3xfb2/5gv2ax5E7CPS4BXmWhvR8QB6vk8BxLq//BHQANl0vfCroSexmbWpSxcYnkGOUoK7PW0xLPKdbwudufXx8Y"
    "GXKOiWVSqrq37Ga9PVxc0DM4OfGjx7sTekVuF3lRVt0kepfILKOQbc9Qh1H2T8mYS9Lbw312Ct44W5r0rdSrnw4+ylU/OtuozwzW"
    "z2Zn3jrT6OZdM8r5+plCn+pTN65rPHb8Vpm8fy+y87caELZS5uzmGlRJzMvt5d1TwDkrKm+YRk7/x7EyeKAnsmL8RBTrCQu0h2xr";
