/** A CSS custom property whose value the user or the plugin sets while the theme is active. */
export type PluginThemeVariable = { name: string } & (
  | { type: 'length'; unit: 'px'; min: number; max: number; default: number }
  | { type: 'number'; min?: number; max?: number; default: number }
  | { type: 'color'; default: string }
  | { type: 'select'; values: string[]; default: string }
);
