/*
 * Lays out the model settings: the account card, the defaults, the provider list and the sheet
 * that adds, edits or copies a provider. `ModelConfigPane` reads settings and providers from the
 * app store, keeps the sheet's subject in its own state, and merges the busy ids of provider
 * requests and of the default model change into one. Its children answer through callbacks that
 * open the sheet or start a request. `ImageModels` differs in that it saves the chosen image model
 * to the settings itself.
 */
import './models-pane.css';
import { useEffect, useMemo, useState } from 'react';
import { useTask } from '#renderer/commands';
import { translator, useTranslator } from '#renderer/foundation';
import { Button, EmptyState, PlusIcon, SettingsCard, SettingsRow } from '#renderer/kit';
import { ACCOUNT_SIGNED_OUT_EVENT, useAppStore } from '#renderer/store';
import {
  type ImageGenerationBinding,
  isImageGenerationModel,
  PLATFORM_VIDEO_MODEL,
  type ProviderRow,
  withPlatformImageModels,
} from '#shared/models';
import { CatalogStatus } from './catalog-status.tsx';
import { DefaultModelRow } from './default-model-row.tsx';
import { ImageModelRow } from './image-model-row.tsx';
import { PlatformAccountCard } from './platform-account-card.tsx';
import { ProviderSetupSheet } from './provider-sheet/provider-sheet.tsx';
import { editableProviders, isProviderReady, languageModelChoices } from './rules/choices.ts';
import { type CopyDraft, copyDraftFromProvider } from './rules/copies.ts';
import { ServiceList } from './service-list.tsx';
import { useDefaultModel } from './use-default-model.ts';
import { useProviderRequests } from './use-provider-requests.ts';

/** The subject of the sheet: a provider that is edited, one to copy, or neither for a new one. */
interface SheetTarget {
  provider?: ProviderRow;
  draft?: CopyDraft;
}

/** The service's providers, and the models that are used unless another is asked for. */
export function ModelConfigPane() {
  const { t } = useTranslator();
  const settings = useAppStore((state) => state.settings);
  const stored = useAppStore((state) => state.providers);
  const providers = useMemo(() => editableProviders(stored), [stored]);
  // An empty object opens the sheet for a new provider, since rendering only tests that a target
  // exists. Undefined is what closes it.
  const [sheet, setSheet] = useState<SheetTarget>();
  const requests = useProviderRequests();
  const defaultModel = useDefaultModel();
  /** Signing out closes whatever was open about the account. */
  const [signOuts, setSignOuts] = useState(0);
  // Subscribes once per mount. The empty dependency list holds because the handler reads no state:
  // it sets a constant and counts with an updater. The count is the `key` of `DefaultModelRow`, so
  // each sign-out remounts that row and drops its own open menu.
  useEffect(() => {
    const close = () => {
      setSheet(undefined);
      setSignOuts((count) => count + 1);
    };
    window.addEventListener(ACCOUNT_SIGNED_OUT_EVENT, close);
    return () => window.removeEventListener(ACCOUNT_SIGNED_OUT_EVENT, close);
  }, []);
  // Has to come after the hooks above, which React needs to run in the same order on each render.
  if (!settings) return null;

  // The merged image list feeds the readiness checks, the language choices and the sheet alike, so
  // they agree on which models make images.
  const images = withPlatformImageModels(settings, providers);
  const { imageGenerationModels: imageModels } = images;
  // A provider request takes precedence over a default model change; either one marks the provider
  // list as busy.
  const busyId = requests.busyId ?? defaultModel.busyId;
  const addButton = (variant: 'primary' | 'secondary') => (
    <Button variant={variant} onClick={() => setSheet({})}>
      <PlusIcon size={14} />
      {t('settings.addProvider')}
    </Button>
  );
  return (
    <>
      <PlatformAccountCard providers={providers} onConfigure={() => setSheet({})} />

      <SettingsCard titleKey="settings.defaultsTitle">
        <DefaultModelRow
          key={signOuts}
          settings={settings}
          providers={providers}
          imageModels={imageModels}
          busyId={busyId}
          onChoose={defaultModel.makeDefaultModel}
        />
        <ImageModels images={images} providers={providers} />
        {providers.length > 0 && (
          <SettingsRow
            titleKey="settings.platformVideoModel"
            description={t('settings.platformMediaDefaultsHint')}
            detail={<span className="model-id">{PLATFORM_VIDEO_MODEL}</span>}
          />
        )}
      </SettingsCard>

      <SettingsCard
        titleKey="settings.providers"
        count={providers.length}
        action={providers.length > 0 && addButton('secondary')}
      >
        {providers.length === 0 ? (
          <EmptyState title={t('settings.noProviders')} action={addButton('primary')}>
            {t('settings.noProvidersDesc')}
          </EmptyState>
        ) : (
          <ServiceList
            providers={providers}
            defaultProviderId={settings.defaultProviderId}
            isReady={(provider) => isProviderReady(provider, imageModels)}
            busy={busyId !== undefined || requests.testingId !== undefined || sheet !== undefined}
            busyId={busyId}
            testingId={requests.testingId}
            actions={{
              ...requests,
              edit: (provider) => setSheet({ provider }),
              copy: (provider) => {
                const name = t('settings.copyProviderName', { name: provider.name });
                setSheet({ draft: copyDraftFromProvider(provider, name) });
              },
              makeDefault: (provider) => {
                // The first language model of the provider becomes the default. A provider without
                // one is left alone, so nothing is saved for it.
                const [first] = languageModelChoices([provider], imageModels);
                if (first) void defaultModel.makeDefaultModel(first);
              },
            }}
          />
        )}
      </SettingsCard>
      <CatalogStatus />

      {sheet && (
        <ProviderSetupSheet
          {...sheet}
          providers={providers}
          imageModelIds={imageModels
            .filter(({ providerId }) => providerId === sheet.provider?.id)
            .map(({ modelId }) => modelId)}
          onClose={() => setSheet(undefined)}
        />
      )}
    </>
  );
}

interface ImageModelsProps {
  images: ReturnType<typeof withPlatformImageModels>;
  providers: readonly ProviderRow[];
}

function ImageModels({ images, providers }: ImageModelsProps) {
  const { isBusy, run } = useTask();
  // Runs as a task, whose `isBusy` is shown on the row while the choice is being saved.
  const selectImageModel = (binding: ImageGenerationBinding) =>
    run(async () => {
      const { saveSettings, showToast } = useAppStore.getState();
      // Set inside the updater and read after the save, so that the success toast appears only if
      // the binding was really written.
      let isOffered = false;
      await saveSettings((stored) => {
        // The list is worked out again from the settings at the time of saving, not from the
        // rendered `images`. A binding that is no longer offered by then yields an empty change.
        const { imageGenerationModels } = withPlatformImageModels(stored, providers);
        isOffered = isImageGenerationModel(
          imageGenerationModels,
          binding.providerId,
          binding.modelId,
        );
        return isOffered ? { imageGeneration: binding, imageGenerationModels } : {};
      });
      if (isOffered) showToast(translator.t('settings.imageModelSelected'), { variant: 'success' });
    });
  return (
    <ImageModelRow
      settings={images}
      providers={providers}
      busy={isBusy}
      onChange={selectImageModel}
    />
  );
}
