export interface BootstrapActions {
  /** Reads all that the first screen needs. Never fails; a later call overtakes an earlier one. */
  bootstrap(): Promise<void>;
}
