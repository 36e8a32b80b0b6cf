import { activePlan, useAppStore } from '#renderer/store';
import { Markdown } from '#renderer/transcript';
import { legible } from '#shared/legible';
import { FilePathBar } from './file-path-bar.tsx';

/** The plan that the session has submitted last, as one reads it. */
export function PlanDocument() {
  const plan = useAppStore(activePlan);
  if (!plan) return null;
  return (
    <>
      <FilePathBar path={plan.artifact.relativePath} />
      <div className="work-panel-document" data-scroll-owner="">
        <Markdown source={legible(plan.plan)} hidesNothing />
      </div>
    </>
  );
}
