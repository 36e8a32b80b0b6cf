; Installs the application for one user, who needs no rights for it.
Target amd64-unicode
!include MUI2.nsh
Name "${NAME}"
OutFile "${OUTPUT}"
RequestExecutionLevel user
SetCompressor /SOLID lzma
SetCompressorDictSize 64
InstallDir "$LOCALAPPDATA\Programs\${NAME}"
BrandingText "${NAME} ${VERSION}"
!define MUI_ICON "${ICON}"
!define MUI_UNICON "${ICON}"
!define MUI_WELCOMEFINISHPAGE_BITMAP "${PICTURE}"
!define UNINSTALL_KEY "Software\Microsoft\Windows\CurrentVersion\Uninstall\${APP_ID}"

!insertmacro MUI_PAGE_INSTFILES
!define MUI_FINISHPAGE_RUN "$INSTDIR\${NAME}.exe"
!insertmacro MUI_PAGE_FINISH
!insertmacro MUI_UNPAGE_CONFIRM
!insertmacro MUI_UNPAGE_INSTFILES
!insertmacro MUI_LANGUAGE "English"
!insertmacro MUI_LANGUAGE "SimpChinese"
!insertmacro MUI_LANGUAGE "TradChinese"
!insertmacro MUI_LANGUAGE "German"
!insertmacro MUI_LANGUAGE "Spanish"
!insertmacro MUI_LANGUAGE "Turkish"
!insertmacro MUI_LANGUAGE "French"
!insertmacro MUI_LANGUAGE "Korean"
!insertmacro MUI_LANGUAGE "PortugueseBR"

LangString RUNS ${LANG_ENGLISH} "${NAME} is still running. Quit it with its icon in the notification area, then try again."
LangString RUNS ${LANG_SIMPCHINESE} "${NAME} 仍在运行。请通过通知区域中的图标退出它，然后重试。"
LangString RUNS ${LANG_TRADCHINESE} "${NAME} 仍在執行。請透過通知區域中的圖示結束它，然後重試。"
LangString RUNS ${LANG_GERMAN} "${NAME} läuft noch. Beenden Sie es über sein Symbol im Infobereich, und versuchen Sie es dann erneut."
LangString RUNS ${LANG_SPANISH} "${NAME} sigue en ejecución. Ciérrelo desde su icono en el área de notificación y vuelva a intentarlo."
LangString RUNS ${LANG_TURKISH} "${NAME} hâlâ çalışıyor. Bildirim alanındaki simgesinden kapatın ve yeniden deneyin."
LangString RUNS ${LANG_FRENCH} "${NAME} est encore ouvert. Quittez-le depuis son icône dans la zone de notification, puis réessayez."
LangString RUNS ${LANG_KOREAN} "${NAME}이(가) 아직 실행 중입니다. 알림 영역의 아이콘에서 종료한 다음 다시 시도하세요."
LangString RUNS ${LANG_PORTUGUESEBR} "${NAME} ainda está em execução. Encerre-o pelo ícone na área de notificação e tente novamente."

; Two at a time would get into each other's way.
!macro RunOnce UN
Function ${UN}.onInit
  System::Call 'kernel32::CreateMutex(p 0, i 0, t "${APP_ID}.installation") p .r1 ?e'
  Pop $0
  StrCmp $0 183 0 only
  Abort
  only:
FunctionEnd
!macroend
!insertmacro RunOnce ""
!insertmacro RunOnce "un"

; A program that runs can't be replaced.
!macro RemoveFiles
  removeRuntime:
  ClearErrors
  Delete "$INSTDIR\${RUNTIME}"
  IfErrors 0 removeOthers
  MessageBox MB_RETRYCANCEL|MB_ICONEXCLAMATION "$(RUNS)" /SD IDCANCEL IDRETRY removeRuntime
  Abort
  removeOthers:
  RMDir /r "$INSTDIR\app"
  Delete "$INSTDIR\${NAME}.exe"
  Delete "$INSTDIR\uninstall.exe"
!macroend

Section
  !insertmacro RemoveFiles
  SetOutPath "$INSTDIR"
  File /r "${FOLDER}/*"
  WriteUninstaller "$INSTDIR\uninstall.exe"
  CreateShortcut "$SMPROGRAMS\${NAME}.lnk" "$INSTDIR\${NAME}.exe"
  WriteRegStr HKCU "${UNINSTALL_KEY}" DisplayName "${NAME}"
  WriteRegStr HKCU "${UNINSTALL_KEY}" DisplayVersion "${VERSION}"
  WriteRegStr HKCU "${UNINSTALL_KEY}" DisplayIcon "$INSTDIR\${NAME}.exe"
  WriteRegStr HKCU "${UNINSTALL_KEY}" Publisher "${NAME}"
  WriteRegStr HKCU "${UNINSTALL_KEY}" UninstallString '"$INSTDIR\uninstall.exe"'
  WriteRegStr HKCU "${UNINSTALL_KEY}" QuietUninstallString '"$INSTDIR\uninstall.exe" /S'
  WriteRegDWORD HKCU "${UNINSTALL_KEY}" EstimatedSize ${SIZE_KIB}
  WriteRegDWORD HKCU "${UNINSTALL_KEY}" NoModify 1
  WriteRegDWORD HKCU "${UNINSTALL_KEY}" NoRepair 1
SectionEnd

; What the user has made with the application stays.
Section Uninstall
  !insertmacro RemoveFiles
  RMDir "$INSTDIR"
  Delete "$SMPROGRAMS\${NAME}.lnk"
  DeleteRegKey HKCU "${UNINSTALL_KEY}"
SectionEnd
