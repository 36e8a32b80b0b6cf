import { createContext } from 'react';

/**
 * The pictures that a turn has made, with slashes in their paths. The turn shows them itself, so
 * its replies leave them out.
 */
export const GeneratedImagePathsContext = createContext<ReadonlySet<string>>(new Set());
