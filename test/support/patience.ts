import { vi } from 'vitest';

/** A busy machine may take long; a test that waits for something says what, not how long. */
const PATIENCE_MS = 20_000;

const { waitFor } = vi;
vi.waitFor = (check, options) => waitFor(check, options ?? { timeout: PATIENCE_MS });
