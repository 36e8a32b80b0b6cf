// Holds our client of MCP servers against the protocol's own suite: node scripts/conformance.mjs
import { runSource } from './run-source.mjs';

await runSource('test/conformance/mcp.ts', []);
