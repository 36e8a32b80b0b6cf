import { APP_VERSION, PROTOCOL_VERSION } from '#shared/app';
import { trimmed } from '#shared/values';

const GITHUB_ISSUE_ORIGIN = 'https://issues.tessary.example';
const GITHUB_REPO = 'tessary/wexa-desktop';
/** The form for problems, whose fields are filled in here. */
const GITHUB_BUG_TEMPLATE = 'bug_report.yml';

const SYSTEM_NAMES: Record<string, string> = {
  darwin: 'macOS',
  win32: 'Windows',
  linux: 'Linux',
};

export interface BugReportInfo {
  platform: string;
  arch: string;
  /** Nothing while there is no host-core to ask. */
  hostVersion?: string;
}

const osLabelForFeedback = (platform: string) => SYSTEM_NAMES[platform] ?? 'Other';

function formatFeedbackEnvironment({ platform, arch, hostVersion }: BugReportInfo): string {
  return [
    `Wexa-Desktop ${APP_VERSION}`,
    `${platform} ${arch}`,
    `protocol ${PROTOCOL_VERSION}`,
    `host ${trimmed(hostVersion) ?? 'unknown'}`,
  ].join(' · ');
}

/** The form for a new report, with what the project needs to know of this machine. */
export function buildBugReportUrl(info: BugReportInfo): string {
  const fields = new URLSearchParams({
    template: GITHUB_BUG_TEMPLATE,
    'app-version': APP_VERSION,
    os: osLabelForFeedback(info.platform),
    environment: formatFeedbackEnvironment(info),
  });
  return `${GITHUB_ISSUE_ORIGIN}/${GITHUB_REPO}/issues/new?${fields}`;
}
