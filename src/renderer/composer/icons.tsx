import { Bot, FileText, ListChecks, Puzzle, Sparkles, SquareSlash, Target } from 'lucide-react';
import { type Icon, type IconProps, scaledIcon } from '#renderer/kit';
import type { SessionMode } from '#shared/chat';
import type { ComposerCommand } from '#shared/composer';

const AgentIcon = scaledIcon(Bot);
const ExtensionIcon = scaledIcon(Puzzle);

const MODE_ICONS: Record<SessionMode, Icon> = {
  agent: AgentIcon,
  plan: scaledIcon(ListChecks),
  goal: scaledIcon(Target),
};

export function ModeIcon({ mode, ...props }: IconProps & { mode: SessionMode }) {
  const Picture = MODE_ICONS[mode] ?? AgentIcon;
  return <Picture size={14} {...props} />;
}

const COMMAND_ICONS: Record<ComposerCommand['kind'], Icon> = {
  template: scaledIcon(FileText),
  builtin: scaledIcon(SquareSlash),
  plugin: ExtensionIcon,
  extension: ExtensionIcon,
  skill: scaledIcon(Sparkles),
};

export function CommandKindIcon({ kind, ...props }: IconProps & { kind: ComposerCommand['kind'] }) {
  const Picture = COMMAND_ICONS[kind];
  return <Picture size={14} {...props} />;
}
