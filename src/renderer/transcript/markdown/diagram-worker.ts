import mermaid from 'mermaid';
import type { MermaidAnswer, MermaidRequest } from './render-mermaid.ts';

/** Options that the instructions within a diagram can't change. */
const SECURED = [
  'secure',
  'securityLevel',
  'startOnLoad',
  'maxTextSize',
  'maxEdges',
  'theme',
  'themeVariables',
  'themeCSS',
  'fontFamily',
  'suppressErrorRendering',
];

/** Draws diagrams beside the page, which can end it when one takes too long. */
addEventListener('message', async ({ data }: MessageEvent<MermaidRequest>) => {
  const { id, source, maxLength, maxEdges } = data;
  mermaid.initialize({
    startOnLoad: false,
    securityLevel: 'strict',
    secure: SECURED,
    suppressErrorRendering: true,
    // About the width of a conversation: its letters would be tiny otherwise.
    gantt: { useWidth: 740 },
    // Without these colours of its own, all take those of the page, which change with its theme.
    themeVariables: { bkgColorArray: [], borderColorArray: [] },
    maxTextSize: maxLength,
    maxEdges,
    deterministicIds: true,
    deterministicIDSeed: id,
    logLevel: 'fatal',
  });
  const answer: MermaidAnswer = await mermaid.render(id, source).then(
    ({ svg }) => ({ svg }),
    (error) => ({ error: String(error) }),
  );
  postMessage(answer);
});
