import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { pack } from './pack.ts';
import { buildStoreZip } from './store-zip.ts';

async function plugin({ version = '1.0.0', files = [] as string[] } = {}): Promise<string> {
  const dir = await mkdtemp(join(tmpdir(), 'plugin-pack-'));
  onTestFinished(() => rm(dir, { recursive: true }));
  const manifest = { id: 'acme.notes', name: 'Notes', version, main: 'main.js', schemaVersion: 1 };
  for (const path of ['main.js', ...files]) {
    await mkdir(dirname(join(dir, path)), { recursive: true });
    await writeFile(join(dir, path), path);
  }
  await writeFile(join(dir, 'manifest.json'), JSON.stringify(manifest));
  return dir;
}

/** The names in the directory at the end of an archive. */
function namesIn(archive: Buffer): string[] {
  const names: string[] = [];
  let at = archive.readUInt32LE(archive.length - 6);
  while (archive.readUInt32LE(at) === 0x02014b50) {
    const end = at + 46 + archive.readUInt16LE(at + 28);
    names.push(archive.toString('utf8', at + 46, end));
    at = end;
  }
  return names;
}

it('writes archives that other programs read, byte for byte the same', () => {
  const archive = buildStoreZip([{ name: 'manifest.json', data: Buffer.from('{"id":"a"}') }]);
  expect(archive).toHaveLength(134);
  const facts = '1400000000000000000043e6a49a0a0000000a0000000d000000';
  const name = Buffer.from('manifest.json').toString('hex');
  expect(archive.toString('hex')).toBe(
    [
      `504b0304${facts}${name}${Buffer.from('{"id":"a"}').toString('hex')}`,
      `504b01021400${facts}${'00'.repeat(10)}00000000${name}`,
      '504b050600000000010001003b000000350000000000',
    ].join(''),
  );
});

it('packs the same files in the same order each time, but neither packages nor secrets', async () => {
  const files = [
    'a.txt',
    'b/c.txt',
    'b.txt',
    'Z.txt',
    'src/dist/x.js',
    '.env',
    'dist/old.wexaplug',
  ];
  const dir = await plugin({ files: [...files, 'node_modules/x/index.js', 'lib/.git/HEAD'] });
  const first = await pack(dir);
  expect(first).toMatchObject({ fileName: 'acme.notes-1.0.0.wexaplug', skipped: ['.env'] });
  expect(namesIn(await readFile(first.packagePath))).toEqual([
    'Z.txt',
    'a.txt',
    'b/c.txt',
    'b.txt',
    'main.js',
    'manifest.json',
    'src/dist/x.js',
  ]);
  const elsewhere = await pack(dir, { outDir: join(dir, '..', 'packed', 'here') });
  expect(elsewhere.shasum).toBe(first.shasum);
});

it.each([
  ['1.0.0+build.5', undefined],
  ['1.0.0 beta', 'plugin version "1.0.0 beta" cannot name a package file'],
  ['../1', 'plugin version "../1" cannot name a package file'],
])('takes the version %s into the file name, or says why not', async (version, message) => {
  const packed = pack(await plugin({ version }));
  if (message) await expect(packed).rejects.toThrow(message);
  else expect((await packed).fileName).toBe(`acme.notes-${version}.wexaplug`);
});
