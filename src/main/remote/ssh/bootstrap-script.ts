/**
 * Builds the shell script that installs and starts the host program on the other machine.
 * `buildBootstrapScript` writes the input as quoted shell assignments and puts the fixed body
 * behind them, so the body contains no value from the input and reads them all as variables. The
 * script reports progress and failures as prefixed lines on standard output and ends with status 0
 * only after both the ready line and the pairing line were seen.
 */
export interface BootstrapScriptInput {
  /** The desktop's own version, which the other machine gets too. */
  version: string;
  artifactUrl: string;
  /**
   * Names the download inside the script's own work folder, and is the name looked up in the
   * checksum file.
   */
  artifactName: string;
  /** The one folder in the archive. */
  bundleDir: string;
  /**
   * Must be in lower case: the script compares it as text with what `sha256sum` or `shasum`
   * prints.
   */
  expectedSha256: string;
  /** 0 lets the program there choose. */
  port: number;
  pairingLifetimeMs: number;
  /**
   * Counts the passes of the waiting loop, which sleeps one second in each, so it must be a whole
   * number.
   */
  readyTimeoutSec: number;
}

/**
 * `node -p` gives the major number alone, so 21 fails the `-ge` test and 22 passes.
 */
const MIN_NODE_MAJOR = 22;

/** Any text as one word of a POSIX shell. */
export const shellQuote = (value: string) => `'${value.replaceAll("'", "'\\''")}'`;

/**
 * Installs the program on the other machine, ends the one that an earlier run has started, starts
 * the new one, and waits until it can be paired with. It says how far it is in lines of its own,
 * which `parseBootstrapOutput` reads. Running it again is safe.
 */
export function buildBootstrapScript(input: BootstrapScriptInput): string {
  // The keys become the shell names that the body uses. Under `set -u`, a name missing here would
  // end the script at its first use.
  const variables = {
    VERSION: input.version,
    ARTIFACT_URL: input.artifactUrl,
    ARTIFACT_NAME: input.artifactName,
    BUNDLE_DIR: input.bundleDir,
    EXPECTED_SHA256: input.expectedSha256,
    PORT: input.port,
    PAIRING_LIFETIME_MS: input.pairingLifetimeMs,
    READY_TIMEOUT_SEC: input.readyTimeoutSec,
    MIN_NODE_MAJOR,
  };
  // Quoting keeps a value from being read as shell: `it's.tar.gz` becomes `'it'\''s.tar.gz'`.
  const assignments = Object.entries(variables).map(
    ([name, value]) => `${name}=${shellQuote(String(value ?? ''))}`,
  );
  // `umask 077` comes first, so the files and folders created below are closed to other users from
  // the start.
  return `#!/bin/sh
# Installs and starts wexa-host for this user.
set -eu
umask 077
${assignments.join('\n')}
${SCRIPT}`;
}

/**
 * `String.raw` keeps backslashes such as the one in `\n` for the shell. The order matters: the
 * checksum is compared before anything is unpacked or run, and the earlier host is ended only once
 * the new one is installed. The old process is killed only if its command line still names
 * `wexa-host.js`, and gets about ten seconds to go. In the waiting loop, `head` ends each `grep`
 * pipeline with status 0, so a line that has not come yet does not trip `set -e`.
 */
const SCRIPT = String.raw`
step() { printf 'WEXA_HOST_BOOTSTRAP %s\n' "$1"; }
failed() { printf 'WEXA_HOST_FAILED {"code":"HOST_BOOTSTRAP_FAILED","step":"%s"}\n' "$1"; }
die() {
  printf 'WEXA_HOST_BOOTSTRAP_FAILED %s\n' "$1" >&2
  failed "$1"
  exit 1
}
need() { command -v "$1" >/dev/null 2>&1 || die "missing-$1"; }

[ -n "${'$'}{HOME:-}" ] || die no-home
need node
need tar
major=$(node -p 'process.versions.node.split(".")[0]') || die node-fails
[ "$major" -ge "$MIN_NODE_MAJOR" ] 2>/dev/null || die node-too-old

work="$HOME/.wexa-desktop/wexa-host/.bootstrap"
mkdir -p "$work"
chmod 700 "$work" || die bootstrap-permissions
log="$work/wexa-host.log"
err="$work/wexa-host.err"
pidfile="$work/wexa-host.pid"
: >"$log"
: >"$err"

step download
http_get() {
  if command -v curl >/dev/null 2>&1; then
    curl -fsSL --max-time 600 -o "$2" "$1"
  elif command -v wget >/dev/null 2>&1; then
    wget -q --timeout=600 -O "$2" "$1"
  else
    echo 'neither curl nor wget is installed' >&2
    return 127
  fi
}
artifact="$work/$ARTIFACT_NAME"
rm -f "$artifact"
http_get "$ARTIFACT_URL" "$artifact" || die download-failed
chmod 600 "$artifact" || die artifact-permissions

step verify
sha256_of() {
  if command -v sha256sum >/dev/null 2>&1; then
    sha256sum "$1" | cut -d ' ' -f 1
  elif command -v shasum >/dev/null 2>&1; then
    shasum -a 256 "$1" | cut -d ' ' -f 1
  else
    return 127
  fi
}
actual=$(sha256_of "$artifact") || die missing-sha256-tool
[ "$actual" = "$EXPECTED_SHA256" ] || die checksum-mismatch

step install
unpack="$work/unpack"
rm -rf "$unpack"
mkdir -p "$unpack"
tar -xzf "$artifact" -C "$unpack" || die extract-failed
[ -d "$unpack/$BUNDLE_DIR" ] || die unexpected-archive-layout
sh "$unpack/$BUNDLE_DIR/install.sh" >/dev/null || die install-failed

step start
if [ -f "$pidfile" ]; then
  old=$(cat "$pidfile" 2>/dev/null) || old=
  # The number may belong to another program by now.
  if [ -n "$old" ] && kill -0 "$old" 2>/dev/null &&
    ps -p "$old" -o command= 2>/dev/null | grep -q 'wexa-host\.js'; then
    kill "$old" 2>/dev/null || :
    checks=0
    while [ "$checks" -lt 10 ] && kill -0 "$old" 2>/dev/null; do
      sleep 1
      checks=$((checks + 1))
    done
  fi
fi
export NODE_USE_SYSTEM_CA=1
# Older ones know the option only.
nohup node --use-system-ca "$HOME/.wexa-desktop/wexa-host/current/wexa-host.js" \
  --port "$PORT" --pair --pairing-lifetime-ms "$PAIRING_LIFETIME_MS" >"$log" 2>"$err" </dev/null &
pid=$!
printf '%s\n' "$pid" >"$pidfile"

step await-ready
passes=0
while [ "$passes" -lt "$READY_TIMEOUT_SEC" ]; do
  if grep -q '^WEXA_HOST_FAILED ' "$log"; then
    failed host-start-failed
    exit 1
  fi
  ready=$(grep '^WEXA_HOST_READY ' "$log" | head -n 1)
  pairing=$(grep '^WEXA_HOST_PAIRING_TOKEN ' "$log" | head -n 1)
  if [ -n "$ready" ] && [ -n "$pairing" ]; then
    printf '%s\n%s\n' "$ready" "$pairing"
    step ok
    exit 0
  fi
  if ! kill -0 "$pid" 2>/dev/null; then
    failed host-exited
    exit 1
  fi
  sleep 1
  passes=$((passes + 1))
done
die ready-timeout
`;
