/*
 * Shows a mermaid code block as a picture, with its source as the alternative. MermaidBlock waits
 * until it has come near the window, and useDiagram then has renderMermaid draw the code and keeps
 * either the SVG or the kind of failure. A finished picture can be swapped for the source by a
 * button; after a failure the source is shown along with a message.
 */
import { type ComponentProps, type RefObject, useEffect, useId, useRef, useState } from 'react';
import { useTranslator } from '#renderer/foundation';
import {
  AlertIcon,
  CodeIcon,
  CopyIconButton,
  DiagramIcon,
  joinClassNames,
  TooltipButton,
  useNearWindow,
} from '#renderer/kit';
import { MermaidSourceTooLargeError, renderMermaid } from './render-mermaid.ts';

/**
 * The source is kept with its picture, so that a picture can be matched against the code that is
 * wanted now.
 */
interface Drawing {
  source: string;
  svg: string;
}

/** The picture of a diagram, once it is wanted. Its colours follow the page by themselves. */
function useDiagram(code: string, isWanted: boolean) {
  // Strips what React puts into its ids besides word characters and hyphens: ":r1:" becomes
  // "mermaid-r1".
  const id = `mermaid-${useId().replace(/[^\w-]/g, '')}`;
  const [drawing, setDrawing] = useState<Drawing>();
  const [error, setError] = useState<'too-large' | 'invalid'>();
  const [isRunning, setRunning] = useState(false);
  useEffect(() => {
    if (!isWanted) return;
    // Belongs to this run of the effect alone. The cleanup sets it when the code changes or the
    // block goes away, so that a late answer can't overwrite the state of a newer run.
    let isOver = false;
    setRunning(true);
    // An earlier failure is cleared at the start, which replaces the source by the loading sign
    // while the new code is drawn.
    setError(undefined);
    renderMermaid(id, code)
      .then(
        (svg) => !isOver && setDrawing({ source: code, svg }),
        (failure) => {
          if (isOver) return;
          setDrawing(undefined);
          setError(failure instanceof MermaidSourceTooLargeError ? 'too-large' : 'invalid');
        },
      )
      .finally(() => !isOver && setRunning(false));
    return () => {
      isOver = true;
    };
  }, [id, code, isWanted]);
  // After a change of code the old picture is still in the state until the new answer arrives, but
  // it is withheld here, so the block shows the loading sign and never a picture of other code.
  return { svg: drawing?.source === code ? drawing.svg : undefined, error, isRunning };
}

/** True from the first time that an element comes near the window. */
function useVisibleOnce(element: RefObject<Element | null>): boolean {
  // Set to true once and never back, so scrolling away neither stops a drawing nor drops a
  // finished one.
  const [wasNear, setWasNear] = useState(false);
  const isNear = useNearWindow(element, wasNear);
  useEffect(() => {
    if (isNear) setWasNear(true);
  }, [isNear]);
  return wasNear;
}

/** A diagram, drawn when somebody comes near it. Its source stays in reach. */
export function MermaidBlock({ code, ...props }: ComponentProps<'div'> & { code: string }) {
  const { t } = useTranslator();
  const block = useRef<HTMLDivElement>(null);
  const { svg, error, isRunning } = useDiagram(code, useVisibleOnce(block));
  // Holds the code whose source was asked for, not a plain flag. When the code changes, the two no
  // longer match and the block returns to the picture by itself.
  const [readSource, setReadSource] = useState<string>();
  const isSourceWanted = readSource === code;
  // A failure shows the source whatever was chosen. The button is hidden then, as there is no
  // picture to go back to.
  const showsSource = isSourceWanted || error !== undefined;
  const toggleText = t(isSourceWanted ? 'chat.showDiagram' : 'chat.showDiagramSource');
  return (
    <div
      {...props}
      ref={block}
      className={joinClassNames('mermaid-block', error && 'error')}
      aria-busy={isRunning}
    >
      <div className="mermaid-block-head">
        <span className="mermaid-block-title">
          <DiagramIcon size={13} aria-hidden="true" />
          mermaid
        </span>
        <div className="mermaid-block-actions">
          {svg && !error && (
            <TooltipButton
              className={joinClassNames('mermaid-action-btn', isSourceWanted && 'active')}
              tooltip={toggleText}
              aria-pressed={isSourceWanted}
              onClick={() => setReadSource(isSourceWanted ? undefined : code)}
            >
              {isSourceWanted ? <DiagramIcon size={13} /> : <CodeIcon size={13} />}
            </TooltipButton>
          )}
          <CopyIconButton
            className="mermaid-action-btn"
            tooltip={t('chat.copyDiagramSource')}
            text={code}
          />
        </div>
      </div>
      <div className="mermaid-block-body">
        {error && (
          <p className="mermaid-block-error" role="status">
            <AlertIcon size={14} />
            {t(error === 'too-large' ? 'chat.diagramTooLarge' : 'chat.diagramUnavailable')}
          </p>
        )}
        {showsSource && <pre className="mermaid-source">{code}</pre>}
        {!showsSource && svg && (
          <div
            className="mermaid-svg"
            role="img"
            aria-label={t('chat.mermaidDiagram')}
            // biome-ignore lint/security/noDangerouslySetInnerHtml: it was sanitised
            dangerouslySetInnerHTML={{ __html: svg }}
          />
        )}
        {!showsSource && !svg && (
          <div className="mermaid-loading" role="status" aria-label={t('chat.diagramRendering')}>
            <span aria-hidden="true">…</span>
          </div>
        )}
      </div>
    </div>
  );
}
