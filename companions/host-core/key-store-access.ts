// Asks the system's key store for one entry, or has it keep one. A key store may ask the user for a
// password, or hang, and its library waits for it: so host-core runs this as a program of its own.
import { createRequire } from 'node:module';
import process from 'node:process';
import { text } from 'node:stream/consumers';

const SERVICE = 'Tessary Desktop';

const require = createRequire(import.meta.url);
const { Entry } = require('@napi-rs/keyring') as typeof import('@napi-rs/keyring');

const [, , action, name = ''] = process.argv;
// Linux's kernel keeps keys as well, but only until the next start.
const entry = new Entry(SERVICE, name, { linux: { store: 'secret-service' } });
if (action === 'keep') {
  const value = await text(process.stdin);
  entry.setPassword(value);
  if (entry.getPassword() !== value) throw new Error('the key store has not kept the entry');
}
process.stdout.write(JSON.stringify(action === 'read' ? entry.getPassword() : null));
