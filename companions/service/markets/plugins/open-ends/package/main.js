const MARK = /\b(TODO|FIXME|HACK|XXX)\b[:\s(]*(.*)/;
/** A pattern for each kind of file: patterns know no choices such as "{js,ts}". */
const SOURCES = 'c cc cpp cs css go h html java js jsx kt mjs php py rb rs sh swift ts tsx vue'
  .split(' ')
  .map((ending) => `**/*.${ending}`);
const MOST = 200;

/** Lines such as "src/app.ts:12: TODO close the file". */
async function findOpenEnds(patterns = SOURCES) {
  const found = [];
  for (const pattern of patterns) {
    for (const path of await wexa.fs.glob(pattern)) {
      // A file that can't be read as text has no open ends.
      const text = await wexa.fs.readText(path).catch(() => '');
      for (const [index, line] of text.split('\n').entries()) {
        const [, mark, rest = ''] = MARK.exec(line) ?? [];
        if (mark) found.push(`${path}:${index + 1}: ${mark} ${rest.trim().slice(0, 200)}`);
        if (found.length === MOST) return found;
      }
    }
  }
  return found;
}

module.exports = {
  async onLoad() {
    await wexa.agent.registerTool({
      name: 'open_ends',
      description:
        'Lists the marks TODO, FIXME, HACK and XXX in the files of the project, each with its place.',
      risk: 'low',
      schema: {
        type: 'object',
        properties: {
          pattern: {
            type: 'string',
            description:
              'The files to look into, such as "src/**/*.ts". Choices such as "{a,b}" match nothing.',
          },
        },
      },
      async execute({ pattern }) {
        // Without a pattern this passes undefined, so that the default list of endings applies.
        const found = await findOpenEnds(pattern && [pattern]);
        // A search that stops at the limit can't tell whether more would follow, so exactly 200
        // finds count as incomplete.
        return { found, isComplete: found.length < MOST };
      },
    });
    // The command needs the clipboard. A manifest without that permission still gets the tool,
    // which is registered before this line.
    if (!wexa.plugin.getManifest().permissions.includes('clipboard.write')) return;
    await wexa.commands.register({
      id: 'open-ends.copy',
      title: 'Open ends: Copy as a list',
      keywords: ['todo', 'fixme'],
      async run() {
        const found = await findOpenEnds();
        await wexa.clipboard.writeText(found.map((line) => `- ${line}`).join('\n'));
        await wexa.ui.showToast(`Copied ${found.length} open ends`);
      },
    });
  },
};
