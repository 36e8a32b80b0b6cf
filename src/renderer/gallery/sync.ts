/*
 * Answers the calls of config sync with fixed data and a run that never finishes. followSync keeps
 * one listener in a module variable, and starting a sync sends it a single progress report. The
 * listener must therefore be registered before the run starts, or the report goes to an empty
 * function and is lost.
 */
import type { ConfigSyncProgress, ConfigSyncRevision, ConfigSyncState } from '#shared/host';

let tell = (_progress: ConfigSyncProgress) => {};

/** A run that stays where it is. */
export const followSync = (listener: (payload: unknown) => void) => {
  tell = listener;
};

/**
 * STATE uses each label as id and digest too, so the labels must differ. The 'mapping' entry also
 * becomes a mappingKey, which matches the logicalId that has no paths.
 */
const approvals = [
  ['Print shop\n"npx" "mcp-print-shop" "--paper" "A4"', 'dependency'],
  ['field-notes', 'mapping'],
  ['Dry Dock · https://models.dry-dock.example/v1', 'securityChange'],
] as const;

/** A device that has just joined a vault. */
const STATE: ConfigSyncState = {
  configured: true,
  locked: false,
  paused: false,
  status: 'awaitingActivation',
  lastSuccessAt: '2026-03-30T08:52:07Z',
  endpoint: 'https://dav.northpier.example/remote',
  username: 'maren',
  directory: 'wexa-desktop',
  deviceLabel: 'Workbench',
  remoteMode: 'strict',
  categories: {},
  includeSecrets: false,
  includeMemory: false,
  pendingApprovals: [
    ...approvals.map(([label, reason]) => ({
      id: label,
      label,
      reason,
      digest: label,
      ...(reason === 'mapping' && { mappingKey: label }),
    })),
    {
      id: 'tides',
      label: 'Tides',
      reason: 'conflict',
      digest: 'tides',
      sides: { here: 'Look the tide up before each answer.', there: null },
    },
  ],
  preview: {
    supported: 64,
    excluded: 3,
    secretBearing: 5,
    mappingRequired: 1,
    pendingActivation: 3,
    conflicts: 1,
  },
  mappings: [
    { logicalId: 'k5xw2p7qcn4r6tya', paths: ['/home/maren/harbor-times'] },
    { logicalId: 'field-notes' },
  ],
};

/**
 * The count equals `supported` in the preview; change both together.
 */
const revision = (revisionId: string, createdAt: string, current = false): ConfigSyncRevision => ({
  revisionId,
  createdAt,
  current,
  entityCount: 64,
});

export const SYNC_ANSWERS = {
  configSyncGetState: STATE,
  configSyncTest: { conditionalWrites: true, appendOnly: true },
  configSyncSyncNow: () => {
    // 41 of 64 items is about 64 percent, and the bytes come to about 65.
    tell({ phase: 'upload', done: 41, total: 64, bytesDone: 61_000, bytesTotal: 94_208 });
    // Never settles, so the caller stays in the middle of its run.
    return new Promise(() => {});
  },
  configSyncListHistory: [
    revision('b7qk3mz5ynfw2xlcdr4tjh6vpa', '2026-03-30T08:52:07Z', true),
    revision('x4ncw7tq2lhz6rmyk5vbdj3fpa', '2026-03-29T18:14:33Z'),
    revision('pz6vt3hqm2rk7wnxy4lcbj5dfa', '2026-03-27T11:02:50Z'),
  ],
};
