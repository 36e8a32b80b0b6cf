import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';

/** A bridge that hands the page everything it has. */
const OPEN_BRIDGE = `
bridgeHost.expose('bridge', {
  platform: bridgeHost.platform,
  arguments: bridgeHost.arguments,
  invoke: (channel, ...args) => bridgeHost.invoke(channel, args),
  send: (channel, ...args) => bridgeHost.send(channel, args),
  on: (channel, listener) => bridgeHost.on(channel, listener),
  pathOfFile: (file) => bridgeHost.pathOfFile(file),
});
`;

/** A temporary folder of files for pages, with a bridge script beside them. */
export function pageFolder(files: Record<string, string>) {
  const folder = mkdtempSync(join(tmpdir(), 'tessary-pages-'));
  const path = (name: string) => join(folder, name);
  for (const [name, content] of Object.entries({ 'bridge.js': OPEN_BRIDGE, ...files })) {
    mkdirSync(dirname(path(name)), { recursive: true });
    writeFileSync(path(name), content);
  }
  return { path, remove: () => rmSync(folder, { recursive: true, force: true }) };
}
