/*
 * Ties each settings section to its icon and to the component that fills the page. The general
 * pane is imported with this module and is there at once; the others sit behind a dynamic import,
 * so their code is fetched when first asked for or ahead of time through `preloadPanes`. Which
 * sections are listed is decided apart from that, by `visibleSettingsSections`.
 */
import {
  BookOpen,
  Import,
  Keyboard,
  MessagesSquare,
  Mic,
  Plug,
  ScrollText,
  Server,
  Settings2,
} from 'lucide-react';
import type { ComponentType } from 'react';
import {
  AgentIcon,
  FolderIcon,
  type Icon,
  InfoIcon,
  type LazyPart,
  lazyPart,
  RefreshIcon,
  scaledIcon,
} from '#renderer/kit';
import { GeneralPane } from './general/general-pane.tsx';
import { SETTINGS_SECTIONS, type SectionId, type SettingsSection } from './sections.ts';

/**
 * What is needed to list and show one section; its name and group are in `sections.ts`.
 */
export interface SettingsPane {
  icon: Icon;
  /**
   * `preload` is optional because a statically imported component such as `GeneralPane` need not
   * have one. This is why `preloadPanes` calls it with `?.`.
   */
  content: ComponentType & Partial<Pick<LazyPart<object>, 'preload'>>;
  /** The pane waits until the settings were read. */
  needsSettings?: boolean;
}

/**
 * Being a record over `SectionId`, it does not compile while a section lacks its pane, so a new id
 * has to be added here as well. The order of the entries has no bearing on the navigation, which
 * goes by the list of sections. Each loader picks the named export out of the module, since
 * `lazyPart` is given the component and not the module.
 */
export const PANES: Readonly<Record<SectionId, SettingsPane>> = {
  general: { icon: scaledIcon(Settings2), content: GeneralPane, needsSettings: true },
  ai: {
    icon: scaledIcon(MessagesSquare),
    content: lazyPart(async () => (await import('./ai/ai-pane.tsx')).AiPane),
    needsSettings: true,
  },
  voice: {
    icon: scaledIcon(Mic),
    content: lazyPart(async () => (await import('./voice/voice-pane.tsx')).VoiceSettingsPane),
    needsSettings: true,
  },
  shortcuts: {
    icon: scaledIcon(Keyboard),
    content: lazyPart(async () => (await import('./shortcuts/shortcuts-pane.tsx')).ShortcutsEditor),
    needsSettings: true,
  },
  instructions: {
    icon: scaledIcon(ScrollText),
    content: lazyPart(
      async () => (await import('./instructions/instructions-pane.tsx')).GlobalInstructionsPane,
    ),
  },
  import: {
    icon: scaledIcon(Import),
    content: lazyPart(async () => (await import('./import/import-page.tsx')).ImportPage),
  },
  projects: {
    icon: FolderIcon,
    content: lazyPart(async () => (await import('./projects/projects-pane.tsx')).ProjectsPane),
  },
  agent: {
    icon: AgentIcon,
    content: lazyPart(async () => (await import('./models/models-pane.tsx')).ModelConfigPane),
    needsSettings: true,
  },
  skills: {
    icon: scaledIcon(BookOpen),
    content: lazyPart(async () => (await import('./skills/skills-pane.tsx')).SkillsPane),
  },
  mcp: {
    icon: scaledIcon(Plug),
    content: lazyPart(async () => (await import('./mcp/mcp-pane.tsx')).McpServersPane),
  },
  subagents: {
    icon: AgentIcon,
    content: lazyPart(async () => (await import('./subagents/subagents-pane.tsx')).SubagentsPane),
  },
  sync: {
    icon: RefreshIcon,
    content: lazyPart(async () => (await import('./sync/sync-pane.tsx')).ConfigSyncPane),
  },
  remoteHosts: {
    icon: scaledIcon(Server),
    content: lazyPart(
      async () => (await import('./remote-hosts/remote-hosts-pane.tsx')).RemoteHostsPane,
    ),
  },
  about: {
    icon: InfoIcon,
    content: lazyPart(async () => (await import('./about/about-pane.tsx')).AboutPane),
  },
};

/** Fetches all of them, so that going from one to the next takes no time. */
export const preloadPanes = () =>
  Promise.all(Object.values(PANES).map((pane) => pane.content.preload?.()));

/**
 * A section marked `developerOnly` passes only in developer mode: with `false` the test is `false
 * || !true`, which drops it. Sections without the mark pass either way. The order of
 * `SETTINGS_SECTIONS` is kept, but each call answers a new array, so don't compare results by
 * identity.
 */
export const visibleSettingsSections = (developerMode: boolean): readonly SettingsSection[] =>
  SETTINGS_SECTIONS.filter(({ developerOnly }) => developerMode || !developerOnly);
