import { create } from 'zustand';
import { showError } from '#renderer/commands';
import { api, translator } from '#renderer/foundation';
import { useAppStore } from '#renderer/store';
import { ErrorCodes, messageOf } from '#shared/errors';
import type { InstallAttempt, PluginInstallProgress } from '#shared/host';
import { record } from '#shared/values';
import { nextSpeed, type SpeedSample } from './download-speed.ts';

/** The installation that the user has agreed to. */
export interface InstallRequest {
  id: string;
  name: string;
  version?: string;
  autoUpdate: boolean;
  grantedPermissions: string[];
}

export interface InstallJob {
  request: InstallRequest;
  status: 'running' | 'installed' | 'failed';
  progress?: PluginInstallProgress;
  /** In bytes a second; 0 while it is not known. */
  speed: number;
  isCancelling: boolean;
  error?: string;
  /** The places that the package was asked from. */
  tried: readonly InstallAttempt[];
}

/** The installation that the dialog shows, and the ids of all that are under way. */
export const useInstalls = create<{ job?: InstallJob | undefined; underWay: readonly string[] }>()(
  () => ({ underWay: [] }),
);

/** Changes the job of this request. The dialog may long have turned to another one. */
function update(request: InstallRequest, change: Partial<InstallJob>): boolean {
  const { job } = useInstalls.getState();
  if (job?.request !== request) return false;
  useInstalls.setState({ job: { ...job, ...change } });
  return true;
}

/** Ends the dialog, not the installation. */
export const leaveInstall = () => useInstalls.setState({ job: undefined });

function followProgress(request: InstallRequest) {
  let sample: SpeedSample | undefined;
  return api.onPluginInstallProgress((progress) => {
    if (progress.pluginId !== request.id) return;
    sample = nextSpeed(sample, progress, performance.now());
    const { tried } = progress;
    update(request, { progress, speed: sample.speed, ...(tried?.length && { tried }) });
  });
}

/** Installs a plugin, or another version of it, and shows how that goes. */
export async function startInstall(request: InstallRequest): Promise<void> {
  const { id, name, ...options } = request;
  if (useInstalls.getState().underWay.includes(id)) return;
  useInstalls.setState(({ underWay }) => ({
    job: { request, status: 'running', speed: 0, isCancelling: false, tried: [] },
    underWay: [...underWay, id],
  }));
  const endProgress = followProgress(request);
  try {
    await api.marketInstall({ id, enable: true, ...options });
    const text = translator.t('plugins.installed', { name });
    const isSeen = update(request, { status: 'installed' });
    if (!isSeen) useAppStore.getState().showToast(text, { variant: 'success' });
  } catch (error) {
    if (record(error)?.code === ErrorCodes.PLUGIN_CANCELLED) {
      if (useInstalls.getState().job?.request === request) leaveInstall();
    } else if (!update(request, { status: 'failed', error: messageOf(error) })) showError(error);
  } finally {
    endProgress();
    useInstalls.setState(({ underWay }) => ({ underWay: underWay.filter((one) => one !== id) }));
  }
  await useAppStore.getState().refreshPlugins().catch(showError);
}

/**
 * Only a download can be cancelled: afterwards, the package is checked and put in place without a
 * break.
 */
export const canCancel = ({ status, progress, isCancelling }: InstallJob) =>
  status === 'running' && !isCancelling && ['resolve', 'download'].includes(phaseOf(progress));

export const phaseOf = (progress?: PluginInstallProgress) => progress?.phase ?? 'resolve';

export async function cancelInstall(job: InstallJob): Promise<void> {
  const { request } = job;
  if (!canCancel(job)) return;
  update(request, { isCancelling: true });
  try {
    // The job ends with the failure of the installation, which closes the dialog.
    const { cancelled } = await api.marketCancelInstall(request.id);
    if (!cancelled) update(request, { isCancelling: false });
  } catch (error) {
    update(request, { isCancelling: false });
    showError(error);
  }
}
