export type * from './areas/app.ts';
export type * from './areas/chat.ts';
export type * from './areas/providers.ts';
export type * from './areas/sessions.ts';
export type * from './areas/window.ts';
export * from './channels.ts';
export type * from './contract.ts';
export * from './envelope.ts';
