/** Serves the gallery on this machine alone. With `rebuild`, every page shows the newest sources. */
export function serveGallery(options?: {
  port?: number;
  rebuild?: boolean;
}): Promise<{ address: string; close(): Promise<void> }>;
