export interface ForwardScriptInput {
  remotePort: number;
  /** Nobody but this user may listen at the port. */
  mustBeOwn: boolean;
}

/**
 * Runs on the other machine through the forward's own ssh, and says when the forward is ready: a
 * command begins only once ssh itself listens at the near end, so nobody else does. Looks before that
 * at which port the program listens now, and who it is that listens there. Goes on as long as the
 * forward is wanted.
 */
export const buildForwardScript = ({ remotePort, mustBeOwn }: ForwardScriptInput): string =>
  `port=${remotePort}\nmust_be_own=${mustBeOwn ? 1 : 0}\n${SCRIPT}`;

const SCRIPT = String.raw`
devices="$HOME/.wexa-desktop/wexa-host/data/paired-devices.json"
present=$(sed -n 's/^ *"port": \([1-9][0-9]*\),*$/\1/p' "$devices" 2>/dev/null)
if [ -n "$present" ] && [ "$present" != "$port" ]; then
  echo "WEXA_FORWARD MOVED $present"
  exit 1
fi
if [ "$must_be_own" = 1 ]; then
  own="$(printf '0100007F:%04X' "$port") 0A $(id -u)"
  found=
  while read -r _ near _ state _ _ _ user _; do
    [ "$near $state $user" = "$own" ] && found=1
  done </proc/net/tcp
  if [ -z "$found" ]; then
    echo 'WEXA_FORWARD ABSENT'
    exit 1
  fi
fi
echo 'WEXA_FORWARD READY'
exec cat >/dev/null
`;

export type ForwardNews = 'ready' | 'absent' | { movedTo: number };

/** The script's one line, below whatever the login greets with. */
export function readForwardNews(stdout: string): ForwardNews | undefined {
  const [, news, port] = /^WEXA_FORWARD (READY|ABSENT|MOVED (\d+))$/m.exec(stdout) ?? [];
  if (!news) return undefined;
  if (port) return { movedTo: Number(port) };
  return news === 'READY' ? 'ready' : 'absent';
}
