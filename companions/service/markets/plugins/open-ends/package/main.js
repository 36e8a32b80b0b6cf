const MARK = /\b(TODO|FIXME|HACK|XXX)\b[:\s(]*(.*)/;
const SOURCES =
  '**/*.{c,cc,cpp,cs,css,go,h,html,java,js,jsx,kt,mjs,php,py,rb,rs,sh,swift,ts,tsx,vue}';
const MOST = 200;

/** Lines such as "src/app.ts:12: TODO close the file". */
async function findOpenEnds(pattern = SOURCES) {
  const found = [];
  for (const path of await wexa.fs.glob(pattern)) {
    // A file that can't be read as text has no open ends.
    const text = await wexa.fs.readText(path).catch(() => '');
    for (const [index, line] of text.split('\n').entries()) {
      const [, mark, rest = ''] = MARK.exec(line) ?? [];
      if (mark) found.push(`${path}:${index + 1}: ${mark} ${rest.trim().slice(0, 200)}`);
      if (found.length === MOST) return found;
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
          pattern: { type: 'string', description: 'A glob for the files to look into.' },
        },
      },
      async execute({ pattern }) {
        const found = await findOpenEnds(pattern);
        return { found, isComplete: found.length < MOST };
      },
    });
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
