import { ModelIcon } from '#renderer/kit';

/** The first letter or figure of a service's name, for the margin. */
export function ServiceMonogram({ name }: { name: string }) {
  const letter = /[\p{L}\p{N}]/u.exec(name)?.[0];
  return (
    <span className="service-monogram" aria-hidden="true">
      {letter ? letter.toLocaleUpperCase() : <ModelIcon size={14} />}
    </span>
  );
}
