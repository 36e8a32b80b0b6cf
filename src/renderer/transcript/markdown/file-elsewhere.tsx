import { useTranslator } from '#renderer/foundation';
import { legibleName } from '#shared/legible';

/** Takes the place of a picture or film that lies on another machine. */
export function FileElsewhere({ path, machine }: { path: string; machine: string }) {
  const { t } = useTranslator();
  return (
    <span className="chat-file-elsewhere">
      {t('chat.fileElsewhere', { machine: legibleName(machine) })} <bdi>{legibleName(path)}</bdi>
    </span>
  );
}
