import { lazy, Suspense } from 'react';

/** The typesetter's own style sheet; the faces for its signs come with it. */
function loadStyles(): Promise<void> {
  const link = Object.assign(document.createElement('link'), {
    rel: 'stylesheet',
    href: 'math.css',
  });
  const loaded = new Promise<void>((resolve) => {
    link.onload = link.onerror = () => resolve();
  });
  document.head.append(link);
  return loaded;
}

const Formula = lazy(async () => {
  const [formula] = await Promise.all([import('./formula.tsx'), loadStyles()]);
  return formula;
});

/** A formula. Nothing of the typesetter is loaded before the first one is shown. */
export function MarkdownMath(props: { tex: string; isBlock: boolean }) {
  const tex = props.tex.trim();
  return (
    <Suspense fallback={<code className="math-source">{tex}</code>}>
      <Formula tex={tex} isBlock={props.isBlock} />
    </Suspense>
  );
}
