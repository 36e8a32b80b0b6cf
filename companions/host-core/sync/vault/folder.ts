export type VaultFolder = 'keys' | 'heads' | 'packs';

export interface RemoteFile {
  name: string;
  /** Absent where the server does not say it. */
  bytes?: number | undefined;
  modifiedAt?: number | undefined;
}

/** The folder of a vault, on whatever server it lies. Failures are `SyncError`s. */
export interface RemoteFolder {
  /** Nothing for a folder that is not there. */
  list(folder: VaultFolder): Promise<RemoteFile[] | undefined>;
  /** Nothing for a file that is not there. */
  get(folder: VaultFolder, name: string, maxBytes: number): Promise<Buffer | undefined>;
  /** Writes a new file. False when there is one of that name, as far as the server looks. */
  put(folder: VaultFolder, name: string, content: Buffer): Promise<boolean>;
  remove(folder: VaultFolder, name: string): Promise<void>;
  /** Makes the vault's folders. Tells who is the first to do so. */
  create(): Promise<boolean>;
  /** The server's clock. */
  now(): number;
  /** Number of requests sent so far. */
  readonly requests: number;
}
