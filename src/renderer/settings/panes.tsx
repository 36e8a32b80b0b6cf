import { Bot, Keyboard, MessagesSquare, ScrollText, Settings2 } from 'lucide-react';
import { type ComponentType, lazy } from 'react';
import { FolderIcon, type Icon, InfoIcon, scaledIcon } from '#renderer/kit';
import { GeneralPane } from './general/general-pane.tsx';
import { SETTINGS_SECTIONS, type SettingsSection } from './sections.ts';

export interface SettingsPane {
  icon: Icon;
  content: ComponentType;
  /** What it does while the settings can't be read: it waits for them, or stands without them. */
  withoutSettings?: 'waits' | 'stands';
}

/** Fetches a pane the first time that it is shown. */
const later = (load: () => Promise<ComponentType>) => lazy(async () => ({ default: await load() }));

/** The panes by their section. A section is listed, here and in the search, once it has one. */
export const PANES: Readonly<Record<string, SettingsPane | undefined>> = {
  general: { icon: scaledIcon(Settings2), content: GeneralPane, withoutSettings: 'waits' },
  ai: {
    icon: scaledIcon(MessagesSquare),
    content: later(async () => (await import('./ai/ai-pane.tsx')).AiPane),
    withoutSettings: 'waits',
  },
  shortcuts: {
    icon: scaledIcon(Keyboard),
    content: later(async () => (await import('./shortcuts/shortcuts-pane.tsx')).ShortcutsPane),
    withoutSettings: 'waits',
  },
  instructions: {
    icon: scaledIcon(ScrollText),
    content: later(
      async () => (await import('./instructions/instructions-pane.tsx')).InstructionsPane,
    ),
  },
  projects: {
    icon: FolderIcon,
    content: later(async () => (await import('./projects/projects-pane.tsx')).ProjectsPane),
  },
  agent: {
    icon: scaledIcon(Bot),
    content: later(async () => (await import('./models/models-pane.tsx')).ModelConfigPane),
    withoutSettings: 'waits',
  },
  about: {
    icon: InfoIcon,
    content: later(async () => (await import('./about/about-pane.tsx')).AboutPane),
  },
};

export const visibleSettingsSections = (developerMode: boolean): readonly SettingsSection[] =>
  SETTINGS_SECTIONS.filter(
    ({ id, developerOnly }) => PANES[id] !== undefined && (developerMode || !developerOnly),
  );
