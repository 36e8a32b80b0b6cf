/*
 * Renders Markdown as it stands in a transcript, either the long text below or one from the
 * address. The same text is repeated for each session id in the address, each time inside its own
 * transcript session.
 */
import { Markdown, TranscriptSession } from '#renderer/transcript';

/**
 * This is a template literal, so backticks inside are escaped and backslashes doubled: \\sum
 * reaches the renderer as \sum, and \\[ as \[. A single backslash would be lost or read as an
 * escape.
 */
const TEXT = `# Times without a zone

Each departure now carries the **zone of its harbour**, so *nothing* depends on the server any more. See \`src/times/parse.ts\`, docs/zones.md:12 and [the rules](https://example.com/rules), or https://example.com/tz.

Of 41 harbours, two were wrong:

| Harbour | Zone | Shown | Right |
| :-- | --- | --: | --: |
| Hvide Sande | Europe/Copenhagen | 07:40 | 06:40 |
| Tórshavn | Atlantic/Faroe | 06:15 | 05:15 |

\`\`\`ts
const first = parseDeparture('06:40', harbours.hvideSande);
first.toString(); // 2026-03-30T06:40+02:00
\`\`\`

## What is left

1. Move the timetable to the new format
2. Tell the harbours:
   - by letter, where nobody reads mail
   - by mail elsewhere[^1]
3. Print it

- [x] Read the zone
- [ ] Read the tide

> A time without a zone is only a wish.

The tide follows $h(t) = \\sum_i a_i \\cos(\\omega_i t + \\varphi_i)$, and over a day

\\[ \\bar h = \\frac{1}{T} \\int_0^T h(t)\\,dt \\]

\`\`\`mermaid
flowchart LR
  A[Timetable] --> B{Zone known?}
  B -->|yes| C[Show]
  B -->|no| D[Ask the harbour]
\`\`\`

<details><summary>More</summary>

Press <kbd>Ctrl</kbd> + <kbd>K</kbd>, then type <name>.

</details>

![The harbour](https://example.com/harbour.png) ![A chart](docs/chart.png) and [bank.example](https://elsewhere.example/login)

---

[^1]: Or by telephone.
`;

/**
 * A reply with all that can stand in one. Another text comes by the address, and the sessions in which
 * it was said: ?view=prose&text=…&sessions=one,two
 */
export function Prose() {
  const asked = new URLSearchParams(location.search);
  // "one,two" gives two sessions, and no parameter gives the single "prose". The ids also serve as
  // React keys, so they should differ from one another.
  const sessions = asked.get('sessions')?.split(',') ?? ['prose'];
  return (
    <main className="sheet">
      {sessions.map((id) => (
        <TranscriptSession key={id} value={id}>
          <div className="message-row">
            <Markdown source={asked.get('text') ?? TEXT} />
          </div>
        </TranscriptSession>
      ))}
    </main>
  );
}
