/**
 * Serves the gallery on this machine alone, or another page. With `rebuild`, every page shows the
 * newest sources; with `fast`, it is built as the application's own.
 */
export function serveGallery(options?: {
  port?: number;
  rebuild?: boolean;
  source?: string;
  fast?: boolean;
}): Promise<{ address: string; close(): Promise<void> }>;
