/*
 * Shows code in each form in which a reader meets it: a numbered sheet, diffs, cards of changed
 * files and a block within prose. The sample hunks feed both the diff sheets and, through
 * `change`, the cards. Only the first sheet can be swapped for a generated text, whose size
 * `useHugeCode` reads from the address.
 */
import { useMemo } from 'react';
import { CodeBlock, CodeSheet, DiffSheet } from '#renderer/kit';
import { ReviewChangeCard } from '#renderer/transcript';
import type { TranscriptMessage } from '#shared/chat';
import type { DiffHunk, WorkspaceChangeReview } from '#shared/host';

/**
 * Backticks and `${` of the sample are escaped, as it stands in a template literal itself and
 * would otherwise end or be evaluated there.
 */
const SOURCE = `import { Harbour, type Instant } from './harbours.ts';

/** Ferries that sail past midnight arrive on the next day. */
export function parseArrival(text: string, from: Departure, to: Harbour): Instant {
  const day = to.today();
  const late = parseTime(text).isBefore(from.time);
  return (late ? day.next() : day).at(parseTime(text)).toInstant(\`\${to.zone}\`);
}`;

const line = (type: 'add' | 'del' | 'context', text: string) => ({ type, text });

/**
 * Four lines are added and three removed in all, which are the counts that `change` gives by
 * default; changing lines here means changing them there. The sixteen generated lines make a long
 * unchanged stretch in the second hunk.
 */
const HUNKS: DiffHunk[] = [
  {
    header: '@@ -41,4 +41,5 @@',
    lines: [
      line('context', 'export function parseDeparture(text: string, harbour: Harbour): Instant {'),
      line('del', '  return today().at(parseTime(text)).toInstant(localZone());'),
      line('add', '  const day = harbour.today();'),
      line('add', '  return day.at(parseTime(text)).toInstant(harbour.zone);'),
      line('context', '}'),
    ],
  },
  {
    header: '@@ -60,22 +61,22 @@',
    lines: [
      line('context', ' * The zones are those of the harbours, not of the server.'),
      line('context', ' */'),
      ...Array.from({ length: 16 }, (_, index) => line('context', `const zone${index} = null;`)),
      line('del', 'const late = time < from.time;'),
      line('del', "throw new Error('no zone');"),
      line('add', 'const late = time.isBefore(from.time);'),
      line(
        'add',
        'return (late ? day.next() : day).at(time).toInstant(to.zone, { disambiguation });',
      ),
    ],
  },
];

/**
 * Wraps a review in the message of a finished tool call, which is the form that `ReviewChangeCard`
 * takes. The path serves as every id, so each sample needs a path of its own. `more` comes last
 * and replaces the defaults, such as the counts for an added file.
 */
const change = (path: string, more: Partial<WorkspaceChangeReview>): TranscriptMessage => {
  const review: WorkspaceChangeReview = {
    version: 1,
    snapshotId: path,
    messageId: path,
    path,
    operation: 'edit',
    status: 'modified',
    state: 'active',
    additions: 4,
    deletions: 3,
    hunks: HUNKS,
    reversible: true,
    ...more,
  };
  return {
    id: path,
    role: 'tool',
    content: '',
    createdAt: '',
    status: 'complete',
    toolName: 'Edit',
    toolStatus: 'success',
    toolResult: { details: { root: 'workspace', review } },
  };
};

/**
 * One card for each case: added, modified, deleted and not reversible, rolled back, and binary
 * with no hunks to show.
 */
const CHANGES = [
  change('src/times/zones.ts', { status: 'added', deletions: 0 }),
  change('src/times/parse.ts', {}),
  change('src/times/offset.ts', { status: 'deleted', additions: 0, reversible: false }),
  change('src/times/clock.ts', { state: 'rolledBack' }),
  change('pictures/quay.png', { binary: true, hunks: [], additions: 0, deletions: 0 }),
];

/** For trying texts that are too large to read: ?view=code&lines=100000, or &characters=5000000. */
function useHugeCode() {
  const address = new URLSearchParams(location.search);
  // `get` gives `null` for a missing parameter, which becomes 0 and so adds no lines.
  const lines = Number(address.get('lines') ?? 0);
  const characters = Number(address.get('characters') ?? 0);
  // A text of many thousand lines is built again only when one of the two numbers changes, not at
  // every drawing.
  return useMemo(() => {
    // The piece is 15 characters long and `repeat` drops fractions: 5,000,000 gives 333,333
    // pieces, or 4,999,995 characters.
    const long = 'x = [1, 2, 3]; '.repeat(characters / 15);
    // An empty `long` is swapped for an empty array, because `concat('')` would add a blank last
    // line. With both numbers 0 the result is an empty string.
    return Array.from({ length: lines }, (_, index) => `const line${index} = '${index}';`)
      .concat(long || [])
      .join('\n');
  }, [lines, characters]);
}

/** Code to read: on a sheet with numbers, within a text, and as what has changed in it. */
export function CodeSamples() {
  // Empty unless the address asks for a size, and then `||` falls back to `SOURCE`.
  const huge = useHugeCode();
  return (
    <main className="sheet">
      <section>
        <h2>File</h2>
        <div className="in-text">
          <CodeSheet code={huge || SOURCE} language="ts" firstLine={1} />
        </div>
      </section>
      <section>
        <h2>Diff</h2>
        <div className="in-text">
          <DiffSheet hunks={HUNKS} language="ts" />
        </div>
      </section>
      <section>
        <h2>Diff, narrow</h2>
        <div className="in-text" style={{ width: 480 }}>
          <DiffSheet hunks={HUNKS} language="ts" />
        </div>
      </section>
      <section>
        <h2>Changes</h2>
        <div>
          {CHANGES.map((message) => (
            <ReviewChangeCard key={message.id} message={message} />
          ))}
        </div>
      </section>
      <section>
        <h2>In a text</h2>
        <div className="in-text">
          <p>A departure now knows where it happens, wherever it is read:</p>
          <CodeBlock
            lang="ts"
            code={
              "const first = parseDeparture('06:40', harbours.hvideSande);\nfirst.toString(); // 2026-03-30T06:40+02:00"
            }
          />
        </div>
      </section>
    </main>
  );
}
