/*
 * Answers the phone connection calls from one status kept in the module. Pairing and disconnecting
 * replace it, and later status calls return the replacement, starting with a pairing for the first
 * project.
 */
import qrcode from 'qrcode-generator';
import type { PhoneConnectionStatus, PhoneSnapshot } from '#shared/ipc';

const PROJECTS = ['harbor-times', 'field-notes'].map((name) => ({
  path: `/home/ada/${name}`,
  name,
}));

const RESTING: PhoneConnectionStatus = {
  phase: 'disconnected',
  busy: false,
  approvalRequired: false,
};

/**
 * Type number 0 lets the library pick the smallest size that fits, so make() has to come after
 * addData() and before drawing.
 */
function drawCode(): string {
  const code = qrcode(0, 'M');
  code.addData('https://example.com/connect/this-is-a-sample');
  code.make();
  return code.createDataURL(6, 12);
}

/** A code that nobody scans. */
const pairing = (projectPath: string): PhoneConnectionStatus => ({
  ...RESTING,
  phase: 'pairing',
  projectPath,
  qrDataUrl: drawCode(),
});

let status = pairing('/home/ada/harbor-times');

export const PHONE_ANSWERS = {
  phoneConnectionStatus: (): PhoneSnapshot => ({ status, projects: PROJECTS }),
  phoneConnectionPair(projectPath: string) {
    status = pairing(projectPath);
    return status;
  },
  phoneConnectionDisconnect() {
    status = RESTING;
    return status;
  },
};
