/** A decoded picture. One that could not be read is empty; that is no error. */
export interface ShellImage {
  readonly isEmpty: boolean;
  readonly size: { width: number; height: number };
  resize(size: { width: number; height: number }): ShellImage;
  /** macOS: drawn in the colour of the menu bar. */
  asTemplate(): ShellImage;
  toPng(): Buffer;
}

export interface Images {
  /** `scaleFactor` is how many pixels of the picture stand for one of the screen. */
  fromFile(path: string, scaleFactor?: number): ShellImage;
  fromPng(bytes: Buffer, scaleFactor?: number): ShellImage;
}
