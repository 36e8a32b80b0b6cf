// The server of `mcp-server.ts` as a program. Its arguments are its habits.
import process from 'node:process';
import { serveStdio } from './mcp-server.ts';

serveStdio(process.argv.slice(2));
