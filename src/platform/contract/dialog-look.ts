/** The user's choices for the application's looks. */
export interface DialogLook {
  /** A name that the application's style sheet knows. */
  palette?: string | undefined;
  fontFamily?: string | undefined;
  fontScale?: number;
}
