/**
 * Keeps the notes in one text file in the plugin's data folder. The panel calls onPanelInvoke,
 * which picks read or save by channel, and onUnload hands out the queue of saves so that the last
 * one can be awaited.
 */
const { mkdir, readFile, rename, writeFile } = require('node:fs/promises');
const { join } = require('node:path');

const fileOf = async () => join(await wexa.plugin.getDataPath(), 'notes.txt');

async function read() {
  const text = await readFile(await fileOf(), 'utf8').catch((error) => {
    // Before the first save there is no file, which counts as empty notes. Other errors go on, or
    // an unreadable file would look empty too.
    if (error.code === 'ENOENT') return '';
    throw error;
  });
  return { text };
}

/** Notes are written one after the other, and never half. */
let writing = Promise.resolve();

function save({ text }) {
  const written = writing.then(async () => {
    const file = await fileOf();
    await mkdir(join(file, '..'), { recursive: true });
    await writeFile(`${file}.new`, String(text));
    // The new text replaces the old in one step, once it is written in full.
    await rename(`${file}.new`, file);
    return { ok: true };
  });
  // The queue swallows a failure so that later saves still run; the caller sees it through
  // written.
  writing = written.catch(() => {});
  return written;
}

const OPERATIONS = { 'notes.read': read, 'notes.save': save };

module.exports = {
  async onLoad() {
    await wexa.commands.register({
      id: 'notes.open',
      title: 'Notes: Open',
      keywords: ['note', 'paper'],
      run: () => wexa.ui.openPanel({ title: 'Notes' }),
    });
  },
  onUnload: () => writing,
  onPanelInvoke(channel, payload) {
    const operation = OPERATIONS[channel];
    if (!operation) throw new Error(`unknown operation: ${channel}`);
    return operation(payload);
  },
};
