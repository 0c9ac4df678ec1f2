// The commands of the menus that set the RIP up, or have it print. Each returns when its window is
// closed.
#pragma once

namespace rip {

void PrintFile();
void StopPrintingFile();
void AbortPrintingFile();
void PrintCalibration();

void InstallFonts();
void ListFonts();
void ProofFonts();
void DeleteFonts();

void OpenPageSetupManager();
void DoDeviceManager();
void DoSeparationsManager();
void DoCassetteManager();
void RunMediaManager();
void OpenCalibrationManager();
void DoEdgewardManager();
void DoSeamfoldManager();

void DoColorSetupManager();
void DoExportColorSetup();
void DoInstallIccProfile();
void DoUninstallIccProfiles();
void DoRenderingIntentManager();

}  // namespace rip
