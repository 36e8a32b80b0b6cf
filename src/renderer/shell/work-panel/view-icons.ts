/*
 * Turns the icon names that plugin views may choose into scaled icon components.
 */
import {
  Bell,
  Book,
  Bot,
  Clock,
  FileDiff,
  Files,
  Folder,
  GitBranch,
  GitPullRequest,
  Globe,
  Image,
  Key,
  Link,
  ListChecks,
  type LucideIcon,
  MessageSquare,
  Palette,
  Plug,
  Search,
  Server,
  Shield,
  Sparkles,
  Target,
  Terminal,
  Workflow,
  Wrench,
} from 'lucide-react';
import { type Icon, scaledIcon } from '#renderer/kit';
import type { PLUGIN_VIEW_ICONS } from '#shared/plugins';

/**
 * The key type ties this to the shared list: a name added there without a picture here fails the
 * type check.
 */
const PLUGIN_ICONS: Record<(typeof PLUGIN_VIEW_ICONS)[number], LucideIcon> = {
  bell: Bell,
  book: Book,
  bot: Bot,
  branch: GitBranch,
  browser: Globe,
  chat: MessageSquare,
  clock: Clock,
  diff: FileDiff,
  files: Files,
  folder: Folder,
  image: Image,
  key: Key,
  link: Link,
  'list-checks': ListChecks,
  palette: Palette,
  plug: Plug,
  'pull-request': GitPullRequest,
  search: Search,
  server: Server,
  shield: Shield,
  sparkles: Sparkles,
  target: Target,
  terminal: Terminal,
  workflow: Workflow,
  wrench: Wrench,
};

/**
 * Built once, so a name gives the same component in each render and React doesn't mount the icon
 * anew. A Map also finds nothing for names like 'constructor', which a plain object would inherit.
 */
const ICONS = new Map<string, Icon>(
  Object.entries(PLUGIN_ICONS).map(([name, picture]) => [name, scaledIcon(picture)]),
);

/** The picture that a plugin has chosen for its view; nothing for any other name. */
export const pluginIconByName = (name = ''): Icon | undefined => ICONS.get(name);
