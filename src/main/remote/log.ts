/**
 * The logging function that code here takes from its caller.
 */
export type Log = (level: 'info' | 'warn' | 'error', message: string, data?: unknown) => void;
