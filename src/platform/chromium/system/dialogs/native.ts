import type { MessageBoxOptions, OpenDialogOptions } from '#platform';

export interface SaveOptions {
  title?: string;
  defaultPath?: string;
}

/**
 * The system's own dialogs. Each answers nothing when the system cannot show what is asked, and
 * then the layer shows it by itself; a user who cancelled chose no paths.
 */
export interface NativeDialogs {
  open(options: OpenDialogOptions): Promise<string[] | undefined>;
  save(options: SaveOptions): Promise<string[] | undefined>;
  ask?(options: MessageBoxOptions): Promise<number | undefined>;
}
