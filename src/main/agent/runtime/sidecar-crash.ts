/** Phrases that V8 writes when it runs out of memory. */
const OUT_OF_MEMORY = [
  'Last few GCs ---',
  'heap out of memory',
  'Reached heap limit',
  'CALL_AND_RETRY_LAST Allocation failed',
];

export interface SidecarCrash {
  /** The code that the turns in it end with. */
  errorCode: 'AGENT_SIDECAR_OOM' | 'AGENT_SIDECAR_CRASHED';
  crashKind: 'oom' | 'crashed';
  /** The words that told of the cause. */
  crashMarker?: string;
}

/** Why the sidecar died, as far as the last lines of its error output tell. */
export function classifySidecarCrash(stderrTail: readonly string[]): SidecarCrash {
  const text = stderrTail.join('\n');
  const crashMarker = OUT_OF_MEMORY.find((marker) => text.includes(marker));
  return crashMarker
    ? { errorCode: 'AGENT_SIDECAR_OOM', crashKind: 'oom', crashMarker }
    : { errorCode: 'AGENT_SIDECAR_CRASHED', crashKind: 'crashed' };
}
