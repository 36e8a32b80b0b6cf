/**
 * Types the step that writes the system-independent programs, named from the manifest.
 */
export interface Manifest {
  name: string;
  description: string;
  devDependencies: Record<string, string>;
}

export function layPrograms(folder: string, manifest: Manifest): Promise<void>;
