/*
 * Offers the chips that set the mode, the permissions, the model with its thinking level, and the
 * project. The first three read their values from `useConfiguration` and write through
 * `configure`, which hands the whole configuration with one change in it to the store. Their check
 * marks follow the same hook, so they move once the store has changed. The project chip stands
 * apart: it reads the workspace and calls the store's project actions directly. All four are built
 * on `ChoiceMenu`, and each item calls the `close` it is given before it acts.
 */
import { Fragment, type ReactNode } from 'react';
import { useShallow } from 'zustand/react/shallow';
import { focusComposer, runMenuCommand, showError, useProjects } from '#renderer/commands';
import { useTranslator } from '#renderer/foundation';
import {
  ChevronDownIcon,
  FolderIcon,
  Menu,
  MenuHeading,
  MenuItem,
  MenuSeparator,
  OpenFolderIcon,
  ShieldIcon,
  TooltipButton,
} from '#renderer/kit';
import {
  createThinkingProviderView,
  type DraftConfiguration,
  supportedThinkingLevels,
  useAppStore,
} from '#renderer/store';
import { normalizeMode, PERMISSION_MODES, type SessionMode } from '#shared/chat';
import {
  catalogThinkingLevels,
  findProviderModel,
  modelDisplayLabel,
  modelIdsEqual,
  type ProviderRow,
  providerModelOptions,
} from '#shared/models';
import { ModeIcon } from '../icons.tsx';
import { MODE_LABELS, PERMISSION_LABELS } from '../labels.ts';

/** What the next prompt is sent with: of the session, else of the draft, else the usual. */
export function useConfiguration(): DraftConfiguration {
  // The selector builds a new object each time it runs. `useShallow` compares the fields, so that
  // unrelated changes in the store do not render the chips again.
  return useAppStore(
    useShallow(({ sessions, activeSessionId, draftConfiguration, settings }) => {
      const session = sessions.find(({ id }) => id === activeSessionId);
      // One source is taken whole. Once a session is found, the draft's configuration is not
      // consulted, even for fields that the session lacks.
      const chosen: Partial<DraftConfiguration> = session ?? draftConfiguration ?? {};
      // Each missing field falls back to the settings by itself. A session with a model but no
      // permission mode keeps its model and takes `defaultPermissionMode`, or 'ask' if that is
      // missing too. The thinking level has no such fallback and may stay undefined.
      return {
        mode: chosen.mode ?? normalizeMode(settings?.defaultMode),
        providerId: chosen.providerId ?? settings?.defaultProviderId,
        modelId: chosen.modelId ?? settings?.defaultModelId,
        thinkingLevel: chosen.thinkingLevel,
        permissionMode: chosen.permissionMode ?? settings?.defaultPermissionMode ?? 'ask',
      };
    }),
  );
}

function ChoiceMenu(props: {
  label: string;
  icon?: ReactNode;
  /**
   * A plain string also becomes part of the button's accessible name, as in "label: current". Any
   * other node is shown, but the name is then the label alone.
   */
  current: ReactNode;
  align?: 'start' | 'end';
  /**
   * Gets a `close` that also moves the focus, so items should call this one.
   */
  children: (close: () => void) => ReactNode;
}) {
  const { label, icon, current, align, children } = props;
  return (
    <Menu
      label={label}
      side="top"
      align={align}
      trigger={(trigger) => (
        <TooltipButton
          {...trigger}
          className="composer-chip-button"
          tooltip={label}
          ariaLabel={typeof current === 'string' ? `${label}: ${current}` : label}
        >
          {icon}
          <span className="truncate">{current}</span>
          <ChevronDownIcon size={12} />
        </TooltipButton>
      )}
    >
      {(close) =>
        children(() => {
          // The menu is told to close first, and then the focus goes to the composer, so that the
          // user can go on typing.
          close();
          focusComposer();
        })
      }
    </Menu>
  );
}

/** Changes one thing of the configuration and leaves the rest. */
function useConfigure() {
  const configuration = useConfiguration();
  // Merges the change over the values of this render, fallbacks included, so a default from the
  // settings is passed on as if it had been chosen. Failures are shown here, which is why callers
  // can drop the promise.
  const configure = (change: Partial<DraftConfiguration>) =>
    useAppStore
      .getState()
      .configureActiveSession({ ...configuration, ...change })
      .catch(showError);
  return { configuration, configure };
}

/**
 * `Object.entries` types its keys as plain strings, hence the cast. The menu lists the modes in
 * the order in which `MODE_LABELS` is written.
 */
const MODES = Object.entries(MODE_LABELS) as [SessionMode, (typeof MODE_LABELS)[SessionMode]][];

export function ModeChoice() {
  const { t } = useTranslator();
  const { configuration, configure } = useConfigure();
  return (
    <ChoiceMenu
      label={t('settings.mode')}
      icon={<ModeIcon mode={configuration.mode} />}
      current={t(MODE_LABELS[configuration.mode])}
    >
      {(close) =>
        MODES.map(([mode, text]) => (
          <MenuItem
            key={mode}
            checked={mode === configuration.mode}
            onClick={() => {
              close();
              void configure({ mode });
            }}
          >
            {t(text)}
          </MenuItem>
        ))
      }
    </ChoiceMenu>
  );
}

export function PermissionChoice() {
  const { t } = useTranslator();
  const { configuration, configure } = useConfigure();
  // `useConfiguration` already ends in 'ask', so this repeats the same fallback and must agree
  // with it.
  const { permissionMode = 'ask' } = configuration;
  return (
    <ChoiceMenu
      label={t('chat.permissionMode')}
      icon={<ShieldIcon size={14} />}
      current={t(PERMISSION_LABELS[permissionMode])}
    >
      {(close) =>
        PERMISSION_MODES.map((mode) => (
          <MenuItem
            key={mode}
            checked={mode === permissionMode}
            hint={mode === 'auto' ? t('plan.autoWarning') : undefined}
            onClick={() => {
              close();
              void configure({ permissionMode: mode });
            }}
          >
            {t(PERMISSION_LABELS[mode])}
          </MenuItem>
        ))
      }
    </ChoiceMenu>
  );
}

/** How hard the chosen model can be told to think. */
function useThinkingLevels(provider: ProviderRow | undefined, modelId: string | undefined) {
  const activeSession = useAppStore(({ sessions, activeSessionId }) =>
    sessions.find(({ id }) => id === activeSessionId),
  );
  // Looks the model up in the fetched list of its provider. It returns the stored entry itself and
  // no copy, so the result stays identical until the list changes.
  const listed = useAppStore(({ providerModels }) =>
    providerModels[provider?.id ?? '']?.find((model) => modelIdsEqual(model.modelId, modelId)),
  );
  // Stands after the store hooks, because React needs the same hooks in the same order on each
  // render.
  if (!provider) return [];
  // The levels on the provider's own model entry win, even when that list is empty, since `??`
  // passes over only null and undefined. The fetched entry is asked after that.
  const levels =
    findProviderModel(provider, modelId)?.thinkingLevels ?? catalogThinkingLevels(listed);
  // A copy of the provider that claims just these levels; without any it counts as not reasoning.
  const catalogThinkingProvider = {
    ...provider,
    supportsReasoning: levels.length > 0,
    supportedThinkingLevels: levels,
  };
  return supportedThinkingLevels(
    createThinkingProviderView({ provider, modelId, activeSession, catalogThinkingProvider }),
  );
}

export function ModelChoice() {
  const { t } = useTranslator();
  const { configuration, configure } = useConfigure();
  const { providerId, modelId, thinkingLevel } = configuration;
  const providers = useAppStore((state) => state.providers);
  const providerModels = useAppStore((state) => state.providerModels);
  const ready = providers.filter(({ enabled }) => enabled);
  // Searched among all providers and not just the enabled ones, so that a chosen model can still
  // be labelled after its provider was switched off.
  const provider = providers.find(({ id }) => id === providerId);
  const levels = useThinkingLevels(provider, modelId);
  const name = modelId ? modelDisplayLabel(provider, modelId) : t('chat.model');
  // The chip names a level only when it says something: 'high' gives "name · high", while 'off',
  // 'omit' and no level give the name alone.
  const shownLevel = thinkingLevel && thinkingLevel !== 'off' && thinkingLevel !== 'omit';
  return (
    <ChoiceMenu
      label={t('chat.model')}
      current={shownLevel ? `${name} · ${thinkingLevel}` : name}
      align="end"
    >
      {(close) => (
        <>
          {ready.map((row) => (
            <Fragment key={row.id}>
              {ready.length > 1 && <MenuHeading>{row.name}</MenuHeading>}
              {providerModelOptions(row, providerModels[row.id] ?? [], []).map((option) => (
                <MenuItem
                  key={option.modelId}
                  checked={row.id === providerId && option.modelId === modelId}
                  onClick={() => {
                    close();
                    // Provider and model are set together, since the check mark compares both and
                    // two providers may list the same model id. The thinking level is carried over
                    // unchanged.
                    void configure({ providerId: row.id, modelId: option.modelId });
                  }}
                >
                  {modelDisplayLabel(row, option.modelId)}
                </MenuItem>
              ))}
            </Fragment>
          ))}
          {levels.length > 1 && (
            <>
              <MenuSeparator />
              <MenuHeading>{t('chat.reasoningLevel')}</MenuHeading>
              {levels.map((level) => (
                <MenuItem
                  key={level}
                  checked={level === thinkingLevel}
                  onClick={() => {
                    close();
                    void configure({ thinkingLevel: level });
                  }}
                >
                  {level}
                </MenuItem>
              ))}
            </>
          )}
        </>
      )}
    </ChoiceMenu>
  );
}

/** Where the next task works. */
export function ProjectChoice() {
  const { t } = useTranslator();
  const projects = useProjects();
  const workspace = useAppStore((state) => state.workspace);
  // Taken without a subscription, as the actions are only called and not shown.
  const { activateProject, clearProject } = useAppStore.getState();
  return (
    <ChoiceMenu
      label={t('project.switchProject')}
      icon={<FolderIcon size={14} />}
      current={workspace?.name ?? t('project.none')}
    >
      {(close) => (
        <>
          {projects.map(({ key, path, name }) => (
            <MenuItem
              key={key}
              checked={workspace?.path === path}
              hint={path}
              onClick={() => {
                close();
                // The menu is closed by now, so a failure is reported through `showError` and not
                // in the menu.
                activateProject(path).catch(showError);
              }}
            >
              {name}
            </MenuItem>
          ))}
          <MenuItem
            checked={!workspace}
            onClick={() => {
              close();
              clearProject().catch(showError);
            }}
          >
            {t('project.none')}
          </MenuItem>
          <MenuSeparator />
          <MenuItem
            icon={OpenFolderIcon}
            onClick={() => {
              close();
              void runMenuCommand('openProject');
            }}
          >
            {t('project.openFolder')}
          </MenuItem>
        </>
      )}
    </ChoiceMenu>
  );
}
