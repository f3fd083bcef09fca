#pragma once
#include "gsp/approvals/certificatepictures.h"

class QWidget;

// Five pictures that belong together.
struct PictureSet {
    QString title;
    QString group = {};        // what their places in the record begin with
    QString numbers = "12345"; // and what they end with
};

// Lets the user look at the pictures and, until the record is approved, change them if he may.
void ShowCertificatePictures(QWidget* owner, const PictureSet& set, CertificatePictures& pictures,
                             bool isApproved, bool mayChange);
