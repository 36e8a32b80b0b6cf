import process from 'node:process';
import { vi } from 'vitest';

// The user's own key store keeps nothing of what tests store.
process.env.WEXA_DESKTOP_KEY_STORE ??= 'none';

/** A busy machine may take long; a test that waits for something says what, not how long. */
const PATIENCE_MS = 20_000;

const { waitFor } = vi;
vi.waitFor = (check, options) => waitFor(check, options ?? { timeout: PATIENCE_MS });
