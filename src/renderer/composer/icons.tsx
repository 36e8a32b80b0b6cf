/*
 * Maps session modes and kinds of composer command to their icons, and draws them at one common
 * size.
 */
import { FileText, Sparkles, SquareSlash, Target } from 'lucide-react';
import {
  AgentIcon,
  type Icon,
  type IconProps,
  PlanIcon,
  PluginIcon,
  scaledIcon,
} from '#renderer/kit';
import type { SessionMode } from '#shared/chat';
import type { ComposerCommand } from '#shared/composer';

const MODE_ICONS: Record<SessionMode, Icon> = {
  agent: AgentIcon,
  plan: PlanIcon,
  goal: scaledIcon(Target),
};

export function ModeIcon({ mode, ...props }: IconProps & { mode: SessionMode }) {
  // A mode that has no entry at run time gets the agent's icon instead of breaking the render.
  const Picture = MODE_ICONS[mode] ?? AgentIcon;
  return <Picture size={14} {...props} />;
}

const COMMAND_ICONS: Record<ComposerCommand['kind'], Icon> = {
  template: scaledIcon(FileText),
  builtin: scaledIcon(SquareSlash),
  plugin: PluginIcon,
  extension: PluginIcon,
  skill: scaledIcon(Sparkles),
};

export function CommandKindIcon({ kind, ...props }: IconProps & { kind: ComposerCommand['kind'] }) {
  const Picture = COMMAND_ICONS[kind];
  // The size stands before the spread, so a caller's own `size` wins over 14.
  return <Picture size={14} {...props} />;
}
