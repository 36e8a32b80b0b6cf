export { useFileDrop } from './attachments/use-file-drop.ts';
export { COMMAND_KIND_ORDER, composerCommands } from './completion/suggestions.ts';
export { ComposerDock } from './dock/composer-dock.tsx';
export { HomeView } from './home/home-view.tsx';
export { CommandKindIcon, ModeIcon } from './icons.tsx';
export { ModelThinkingMenu } from './menus/model-menu.tsx';
export { PermissionModeMenu } from './menus/permission-menu.tsx';
export { forgetHeldPrompt, releaseHeldPrompt } from './sending/held-prompt.ts';
export { isDictating } from './voice/dictation.ts';
