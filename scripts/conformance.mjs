// Holds our client and our server of MCP against the protocol's own suite: node scripts/conformance.mjs
import process from 'node:process';
import { runSource } from './run-source.mjs';

let status = 0;
for (const side of ['mcp', 'control']) {
  await runSource(`test/conformance/${side}.ts`, []);
  status ||= Number(process.exitCode ?? 0);
}
process.exitCode = status;
