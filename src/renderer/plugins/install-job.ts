import { create } from 'zustand';
import { showErrorToast } from '#renderer/commands';
import { api, translator } from '#renderer/foundation';
import { useAppStore } from '#renderer/store';
import { ErrorCodes, messageOf } from '#shared/errors';
import type { InstallMirrorAttempt, PluginInstallProgress } from '#shared/host';
import { record } from '#shared/values';
import { nextSpeedSample, type SpeedSample } from './download-speed.ts';

/** The installation that the user has agreed to. */
export interface PluginInstallRequest {
  id: string;
  name: string;
  version?: string;
  autoUpdate: boolean;
  grantedPermissions: string[];
}

export interface PluginInstallJob {
  request: PluginInstallRequest;
  status: 'running' | 'success' | 'failed';
  progress?: PluginInstallProgress;
  /** In bytes a second; 0 while it is not known. */
  speed: number;
  isCancelling: boolean;
  error?: string;
  /** The places that the package was asked from. */
  tried: readonly InstallMirrorAttempt[];
}

/** The installation that the dialog shows, and the ids of all that are under way. */
export const useInstalls = create<{
  job?: PluginInstallJob | undefined;
  underWay: readonly string[];
}>()(() => ({ underWay: [] }));

/** Changes the job of this request. The dialog may long have turned to another one. */
function update(request: PluginInstallRequest, change: Partial<PluginInstallJob>): boolean {
  const { job } = useInstalls.getState();
  if (job?.request !== request) return false;
  useInstalls.setState({ job: { ...job, ...change } });
  return true;
}

/** Ends the dialog, not the installation. */
export const closeInstallDialog = () => useInstalls.setState({ job: undefined });

function followProgress(request: PluginInstallRequest) {
  let sample: SpeedSample | undefined;
  return api.onPluginInstallProgress((progress) => {
    if (progress.pluginId !== request.id) return;
    sample = nextSpeedSample(sample, progress, performance.now());
    const { tried } = progress;
    update(request, { progress, speed: sample.speed, ...(tried?.length && { tried }) });
  });
}

/** Installs a plugin, or another version of it, and shows how that goes. */
export async function startInstall(request: PluginInstallRequest): Promise<void> {
  const { id, name, ...options } = request;
  if (useInstalls.getState().underWay.includes(id)) return;
  useInstalls.setState(({ underWay }) => ({
    job: { request, status: 'running', speed: 0, isCancelling: false, tried: [] },
    underWay: [...underWay, id],
  }));
  const endProgress = followProgress(request);
  try {
    await api.marketInstall({ id, enable: true, ...options });
    update(request, { status: 'success' });
    const text = translator.t('plugins.installed', { name });
    useAppStore.getState().showToast(text, { variant: 'success' });
  } catch (error) {
    if (record(error)?.code === ErrorCodes.PLUGIN_CANCELLED) {
      if (useInstalls.getState().job?.request === request) closeInstallDialog();
    } else {
      const isShown = update(request, { status: 'failed', error: messageOf(error) });
      if (!isShown) showErrorToast(error);
    }
  } finally {
    endProgress();
    useInstalls.setState(({ underWay }) => ({ underWay: underWay.filter((one) => one !== id) }));
  }
  await useAppStore.getState().refreshPlugins().catch(showErrorToast);
}

/**
 * Only a download can be cancelled: afterwards, the package is checked and put in place without a
 * break.
 */
export const canCancel = ({ status, progress, isCancelling }: PluginInstallJob) =>
  status === 'running' && !isCancelling && ['resolve', 'download'].includes(phaseOf(progress));

export const phaseOf = (progress?: PluginInstallProgress) => progress?.phase ?? 'resolve';

export async function cancelInstallDownload(job: PluginInstallJob): Promise<void> {
  const { request } = job;
  if (!canCancel(job)) return;
  update(request, { isCancelling: true });
  try {
    // The job ends with the failure of the installation, which closes the dialog.
    const { cancelled } = await api.marketCancelInstall(request.id);
    if (!cancelled) update(request, { isCancelling: false });
  } catch (error) {
    update(request, { isCancelling: false });
    showErrorToast(error);
  }
}
