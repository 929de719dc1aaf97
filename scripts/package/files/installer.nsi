; Installs for one user, who can then update it without an administrator. Projects are kept elsewhere, and stay.
Unicode true
Target amd64-unicode
Name "Vantelo"
OutFile "${OUTPUT}"
Icon "${ICON}"
UninstallIcon "${ICON}"
RequestExecutionLevel user
InstallDir "$LOCALAPPDATA\Programs\Vantelo"
SetCompressor /SOLID lzma

!define ENTRY "Software\Microsoft\Windows\CurrentVersion\Uninstall\Vantelo"

Page directory
Page instfiles
UninstPage uninstConfirm
UninstPage instfiles

Section
  SetOutPath "$INSTDIR\versions"
  File /r "${SOURCE}/versions/*"
  SetOutPath "$INSTDIR"
  File "${LAUNCHER}"
  ; Last, for from here on this version is the one that starts.
  File "${SOURCE}/current"
  WriteUninstaller "$INSTDIR\Uninstall.exe"
  CreateShortcut "$SMPROGRAMS\Vantelo.lnk" "$INSTDIR\Vantelo.exe"
  WriteRegStr HKCU "${ENTRY}" "DisplayName" "Vantelo"
  WriteRegStr HKCU "${ENTRY}" "DisplayVersion" "${VERSION}"
  WriteRegStr HKCU "${ENTRY}" "DisplayIcon" "$INSTDIR\Vantelo.exe"
  WriteRegStr HKCU "${ENTRY}" "UninstallString" '"$INSTDIR\Uninstall.exe"'
SectionEnd

Section "Uninstall"
  Delete "$SMPROGRAMS\Vantelo.lnk"
  ; Only what was installed, for the folder may hold something else.
  RMDir /r "$INSTDIR\versions"
  Delete "$INSTDIR\current"
  Delete "$INSTDIR\Vantelo.exe"
  Delete "$INSTDIR\Uninstall.exe"
  RMDir "$INSTDIR"
  DeleteRegKey HKCU "${ENTRY}"
  ; The application itself has put it there, to open its links.
  DeleteRegKey HKCU "Software\Classes\vantelo"
SectionEnd
