import { activePlan, useAppStore } from '#renderer/store';
import { Markdown } from '#renderer/transcript';

/** The plan that the session has submitted last, as one reads it. */
export function PlanDocument() {
  const plan = useAppStore(activePlan);
  if (!plan) return null;
  const path = plan.artifact.relativePath;
  const nameAt = path.lastIndexOf('/') + 1;
  return (
    <>
      <div className="work-panel-path">
        <code className="truncate">
          {path.slice(0, nameAt)}
          <b>{path.slice(nameAt)}</b>
        </code>
      </div>
      <div className="work-panel-document" data-scroll-owner="">
        <Markdown source={plan.plan} />
      </div>
    </>
  );
}
