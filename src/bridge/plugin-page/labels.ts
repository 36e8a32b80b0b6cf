/*
 * Turns a locale string into a complete set of texts for the window controls of a plugin panel.
 * The string first goes through resolveLocale, which yields a LocaleId, and that id picks one
 * entry of a constant table. Nothing is formatted at run time, so callers get finished strings.
 */
import { type LocaleId, resolveLocale } from '../../shared/locales/index.ts';

/** The names of the buttons of a plugin's window. */
export interface ChromeLabels {
  toolbar: string;
  minimize: string;
  maximize: string;
  restore: string;
  close: string;
  /** For the plugin's author. */
  safeArea: string;
}

/**
 * Keying the table by LocaleId makes type checking fail when a locale is added without an entry,
 * or when an entry lacks one of the texts. The 46 px is written out in the safeArea text of every
 * language, so a change of that height has to be made in each entry.
 */
const LABELS: Record<LocaleId, ChromeLabels> = {
  en: {
    toolbar: 'Plugin panel window controls',
    minimize: 'Minimize',
    maximize: 'Maximize',
    restore: 'Restore',
    close: 'Close',
    safeArea: 'Dev hint · top 46px is drag-only',
  },
  'zh-CN': {
    toolbar: '插件面板窗口控制',
    minimize: '最小化',
    maximize: '最大化',
    restore: '还原',
    close: '关闭',
    safeArea: '开发提示 · 顶部 46px 为拖拽区',
  },
  'zh-TW': {
    toolbar: '外掛面板視窗控制項',
    minimize: '最小化',
    maximize: '最大化',
    restore: '還原',
    close: '關閉',
    safeArea: '開發提示 · 頂部 46px 為拖曳區',
  },
  de: {
    toolbar: 'Plugin-Panel-Fenstersteuerung',
    minimize: 'Minimieren',
    maximize: 'Maximieren',
    restore: 'Wiederherstellen',
    close: 'Schließen',
    safeArea: 'Entwicklerhinweis · die oberen 46 px dienen nur zum Ziehen',
  },
  es: {
    toolbar: 'Controles de ventana del panel del complemento',
    minimize: 'Minimizar',
    maximize: 'Maximizar',
    restore: 'Restaurar',
    close: 'Cerrar',
    safeArea: 'Aviso de desarrollo · los 46 px superiores son solo para arrastrar',
  },
  tr: {
    toolbar: 'Eklenti paneli pencere denetimleri',
    minimize: 'Küçült',
    maximize: 'Büyüt',
    restore: 'Geri yükle',
    close: 'Kapat',
    safeArea: 'Geliştirici ipucu · üst 46 piksel yalnızca sürükleme alanıdır',
  },
  fr: {
    toolbar: 'Contrôles de fenêtre du panneau du plugin',
    minimize: 'Réduire',
    maximize: 'Agrandir',
    restore: 'Restaurer',
    close: 'Fermer',
    safeArea:
      'Indication de développement · les 46 px supérieurs servent uniquement au déplacement',
  },
  ko: {
    toolbar: '플러그인 패널 창 컨트롤',
    minimize: '최소화',
    maximize: '최대화',
    restore: '복원',
    close: '닫기',
    safeArea: '개발 안내 · 상단 46px는 드래그 전용',
  },
  'pt-BR': {
    toolbar: 'Controles de janela do painel do plugin',
    minimize: 'Minimizar',
    maximize: 'Maximizar',
    restore: 'Restaurar',
    close: 'Fechar',
    safeArea: 'Dica de desenvolvimento · os 46px superiores são apenas para arrastar',
  },
};

/**
 * Hands out the table's own object and not a copy, so a caller that changed a field would change
 * it for later callers too.
 */
export const chromeLabels = (locale: string): ChromeLabels => LABELS[resolveLocale(locale)];
