/*
 * Draws one installed plugin with its state, its actions and details that can be unfolded. Actions
 * on the plugin itself go through change or reloadPlugin, while an update first opens the question
 * about permissions, and the settings open in a dialog. Whether an update is running comes from
 * the shared list of installs, so the row also notices one that was started in the market. The
 * local state is only whether the details are open and whether a retry is running.
 */
import { AppWindow } from 'lucide-react';
import { useId, useState } from 'react';
import { showErrorToast, useTask } from '#renderer/commands';
import { api, useTranslator } from '#renderer/foundation';
import {
  Button,
  ChevronIcon,
  joinClassNames,
  MenuItem,
  MenuSeparator,
  MoreMenu,
  ScopeControl,
  StatusMark,
  scaledIcon,
  TooltipButton,
} from '#renderer/kit';
import { nameGlyph } from '#renderer/market';
import type { WorkspaceRecord } from '#shared/host';
import type { PluginRecord, PluginServiceState } from '#shared/ipc';
import { legible, legibleName } from '#shared/legible';
import { pluginName } from '#shared/plugins';
import { change, reloadPlugin } from './actions.ts';
import { useInstalls } from './install-job.ts';
import { queueInstall } from './offers.ts';
import { openDialog } from './page-state.ts';
import { hasDetails, PluginRowDetails } from './plugin-details.tsx';
import { PluginSettingsIcon } from './settings-dialog.tsx';

const WindowIcon = scaledIcon(AppWindow);

/**
 * The entries depend on the source: a reload for a development plugin, the switch for automatic
 * updates for one from the market, and uninstalling for whatever is not bundled.
 */
function RowMenu({ plugin, name }: { plugin: PluginRecord; name: string }) {
  // A record that says nothing about automatic updates counts as off, so its first click turns
  // them on.
  const { id, source, bundled, autoUpdate = false } = plugin;
  const { t } = useTranslator();
  // This task belongs to the menu alone: a reload from here disables the menu entry, but not the
  // retry button of the row, which has its own.
  const { isBusy, run } = useTask();
  // Only what comes from the market is ever updated.
  const isUpdated = source === undefined || source === 'market';
  // A bundled plugin that is neither updated nor in development would leave the menu without an
  // entry, so there is no menu button either.
  if (!isUpdated && source !== 'dev' && bundled) return null;
  return (
    <MoreMenu
      label={t('plugins.rowActions', { name })}
      iconSize={15}
      className="plugins-menu-wrap"
      menuClassName="plugins-menu"
      buttonClassName="plugins-icon-btn"
    >
      {(close) => {
        // Wraps an action for a menu entry. The menu closes at once and does not wait, so the
        // result of the action is dropped here and the action has to report its own failures.
        const choose = (action: () => unknown) => () => {
          close();
          void action();
        };
        return (
          <>
            {source === 'dev' && (
              <MenuItem disabled={isBusy} onClick={choose(() => run(() => reloadPlugin(id)))}>
                {t('plugins.reload')}
              </MenuItem>
            )}
            {isUpdated && (
              <MenuItem
                onClick={choose(() => change(id, () => api.setPluginAutoUpdate(id, !autoUpdate)))}
              >
                {t(autoUpdate ? 'plugins.disableAutoUpdate' : 'plugins.enableAutoUpdate')}
              </MenuItem>
            )}
            {!bundled && (
              <>
                {(isUpdated || source === 'dev') && <MenuSeparator />}
                <MenuItem danger onClick={choose(() => change(id, () => api.uninstallPlugin(id)))}>
                  {t('plugins.uninstall')}
                </MenuItem>
              </>
            )}
          </>
        );
      }}
    </MoreMenu>
  );
}

/**
 * The services are those of this plugin only; the panel filters them by its id. The projects and
 * the current path are passed on to the control for the scope.
 */
export interface PluginRowProps {
  plugin: PluginRecord;
  services: readonly PluginServiceState[];
  projects: readonly WorkspaceRecord[];
  currentProjectPath: string | undefined;
}

/** An installed plugin: how it is, where it is active, and what can be done about it. */
export function PluginRow({ plugin, services, projects, currentProjectPath }: PluginRowProps) {
  const { id, version, source, enabled, errorMessage, updateAvailable, ui, settings } = plugin;
  const { t } = useTranslator();
  const [isOpen, setOpen] = useState(false);
  // Ties the toggle to the details for assistive technology. The toggle names this id only while
  // they are open, because otherwise no element has it.
  const detailsId = useId();
  // The id leaves the list when the installation ends in any way, so the button can be used again
  // after a failure or a cancelled download.
  const isUpdating = useInstalls(({ underWay }) => underWay.includes(id));
  // Guards the retry button, which appears only for a plugin that has failed and is enabled. A
  // development plugin is reloaded on retry, any other is enabled again.
  const { isBusy: isStarting, run: start } = useTask();
  // The display name is made legible once here and then used for the heading, the labels and the
  // offer of an update.
  const name = legibleName(pluginName(plugin));
  // Read from the status and not from errorMessage, which is shown on its own whenever there is
  // one.
  const hasFailed = plugin.status === 'error';

  const update = () => {
    // These are the permissions of the installed version. queueInstall adds what the update wants
    // beyond them, as the offered version is the one in updateAvailable: with "a" installed and
    // "b" in its permissionDiff, the question lists both and marks "b" as new.
    const { permissions = [] } = plugin;
    // The button is drawn only with an update at hand; the check repeats this for the type, since
    // the function is defined for rows without one, too.
    if (updateAvailable) {
      queueInstall({ id, name, version: updateAvailable.version, permissions }, plugin);
    }
  };
  return (
    <li
      className={joinClassNames('plugins-row', !enabled && 'off', hasFailed && 'broken')}
      data-updatable={Boolean(updateAvailable) || undefined}
    >
      <span className="list-page-mark">
        {hasFailed ? (
          <StatusMark status="failed" label={t('plugins.groupAttention')} />
        ) : (
          <span aria-hidden="true">{nameGlyph(name)}</span>
        )}
      </span>
      <div className="plugins-row-head">
        <h4 className="truncate">
          <bdi>{name}</bdi>
        </h4>
        <span className="plugins-row-id truncate">
          {legibleName([id, version && `v${version}`].filter(Boolean).join(' · '))}
        </span>
        {source === 'dev' && <span>{t('plugins.tagLocal')}</span>}
        {plugin.bundled && <span>{t('plugins.tagBundled')}</span>}
        {hasDetails(plugin, services) && (
          <button
            type="button"
            className="plugins-row-toggle"
            aria-label={t('plugins.viewDetailsOf', { name })}
            aria-expanded={isOpen}
            aria-controls={isOpen ? detailsId : undefined}
            onClick={() => setOpen(!isOpen)}
          >
            {t('plugins.details')}
            <ChevronIcon size={13} />
          </button>
        )}
        <div className="plugins-row-controls">
          <span className="plugins-row-actions">
            {ui?.panel && (
              <TooltipButton
                className="icon-btn"
                tooltip={t('plugins.openPanel')}
                onClick={() => api.openPluginPanel(id).catch(showErrorToast)}
              >
                <WindowIcon size={15} />
              </TooltipButton>
            )}
            {enabled && settings && settings.length > 0 && (
              <TooltipButton
                className="icon-btn"
                tooltip={t('plugins.openSettings')}
                onClick={() => openDialog({ kind: 'settings', pluginId: id })}
              >
                <PluginSettingsIcon size={15} />
              </TooltipButton>
            )}
            <RowMenu plugin={plugin} name={name} />
          </span>
          {hasFailed && enabled && (
            <Button
              size="sm"
              disabled={isStarting}
              onClick={() =>
                start(() =>
                  source === 'dev' ? reloadPlugin(id) : change(id, () => api.enablePlugin(id)),
                )
              }
            >
              {t('errors.action.retry')}
            </Button>
          )}
          {updateAvailable && (
            <Button size="sm" disabled={isUpdating} onClick={update}>
              {t(isUpdating ? 'plugins.updating' : 'plugins.updateNow')}
            </Button>
          )}
          <ScopeControl
            compact
            target={plugin}
            label={name}
            projects={projects}
            currentProjectPath={currentProjectPath}
            onSetScope={(scope) => change(id, () => api.setPluginScope(id, scope))}
            onSetEnabled={(on) =>
              change(id, () => (on ? api.enablePlugin(id) : api.disablePlugin(id)))
            }
          />
        </div>
      </div>
      {errorMessage && <p className="plugins-row-problem">{legible(errorMessage)}</p>}
      {isOpen && (
        <div id={detailsId}>
          <PluginRowDetails plugin={plugin} services={services} />
        </div>
      )}
    </li>
  );
}
