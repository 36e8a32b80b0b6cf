export type LogLine = (level: 'info' | 'warn' | 'error', message: string, data?: unknown) => void;
