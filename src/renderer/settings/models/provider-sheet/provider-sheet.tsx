/*
 * Shows the dialog in which a provider is made, copied or edited, and holds all its values until
 * they are saved. The key, the request format and the headers drive the discovery of models, which
 * feeds the editor below and, for a new provider that is not a copy, may also pick models by
 * itself. Saving stores the provider first, then the settings that refer to it, and then closes
 * the dialog. If a step fails, the dialog stays open with the message and the values entered.
 */
import './provider-sheet.css';
import { useRef, useState } from 'react';
import { errorText } from '#renderer/commands';
import { api, translator, useTranslator } from '#renderer/foundation';
import {
  Button,
  Dialog,
  Field,
  HelpIcon,
  Input,
  pairsToRecord,
  recordToPairs,
  StatusMark,
} from '#renderer/kit';
import { useAppStore } from '#renderer/store';
import {
  type ModelBinding,
  modelIdsEqual,
  PLATFORM_IMAGE_MODELS,
  type ProviderRow,
  platformMediaKind,
  platformMediaModelBindings,
  TESSARY_BASE_URL,
  TESSARY_NAME,
  TESSARY_PROVIDER,
  TESSARY_VENDOR_KEY,
} from '#shared/models';
import { type CopyDraft, serviceApiStyle } from '../rules/copies.ts';
import { type SavedProvider, settingsAfterSave } from '../rules/saving.ts';
import { settledBinding } from '../rules/selection.ts';
import { useAutoPickedModels, useModelDiscovery } from '../use-model-discovery.ts';
import { testConnection } from '../use-provider-requests.ts';
import { ServiceCredentialFields } from './credential-fields.tsx';
import { HeadersEditor } from './headers-editor.tsx';
import { ProviderModelsEditor } from './models-editor.tsx';

export interface ProviderSetupSheetProps {
  /** The one to edit; without it, a new one is made. */
  provider?: ProviderRow | undefined;
  /** The copy that a new provider begins with. */
  draft?: CopyDraft | undefined;
  /** All providers, and those models of the edited one that make images. */
  providers: readonly ProviderRow[];
  imageModelIds: readonly string[];
  onClose(): void;
}

/** Sets up a provider: its key, the format of its requests, and the models that it offers. */
export function ProviderSetupSheet(props: ProviderSetupSheetProps) {
  const { provider, draft, onClose } = props;
  const { t } = useTranslator();
  // The draft goes before the provider, and the provider before the default. These are starting
  // values only: other props given to an open dialog don't reset what the user has entered.
  const [name, setName] = useState(draft?.name ?? provider?.name ?? TESSARY_NAME);
  // Starts empty even if a key is stored. Left empty, it means that the stored key stays.
  const [apiKey, setApiKey] = useState('');
  const [apiStyle, setApiStyle] = useState(draft?.apiStyle ?? serviceApiStyle(provider?.apiStyle));
  const [headerPairs, setHeaderPairs] = useState(() => recordToPairs(provider?.headers));
  const [models, keepModels] = useState(() =>
    platformMediaModelBindings(draft?.models ?? provider?.models),
  );
  const [imageModelIds, setImageModelIds] = useState(props.imageModelIds);
  const [isAdvanced, setAdvanced] = useState(false);
  const [isTesting, setTesting] = useState(false);
  const [testResult, setTestResult] = useState<{ problem?: string | undefined }>();
  const saving = useSaving(props);

  // The first list, each later change and the list to save all pass through
  // platformMediaModelBindings, so the platform's media models are treated alike throughout.
  const setModels = (next: ModelBinding[]) => keepModels(platformMediaModelBindings(next));
  // A stored key is enough, so an edited provider can load its models and be saved without typing
  // the key again.
  const hasKey = apiKey.trim() !== '' || provider?.hasSecret === true;
  const headers = pairsToRecord(headerPairs);
  const { discovery, canReload, reload } = useModelDiscovery({
    isActive: hasKey,
    apiKey,
    apiStyle,
    headers,
    provider,
  });
  // The hook writes with setModels, while the editor below is given picked.setModels. Changes by
  // the user thus go through the hook, which needs to tell them from its own picks.
  const picked = useAutoPickedModels({
    isEnabled: !provider && !draft,
    serviceKey: apiStyle,
    discovery,
    setModels,
  });

  // Disables the button and is checked again in save.
  const canSave = !saving.isSaving && hasKey && name.trim() !== '';
  const save = () => {
    if (!canSave) return;
    // Settled first and then completed with the platform's media models, because the image ids
    // below are checked against this final list.
    const bindings = platformMediaModelBindings(models.map(settledBinding));
    const isOffered = (id: string) => bindings.some((binding) => modelIdsEqual(binding.id, id));
    // The image models are those the user marked plus the platform's own, without repeats, and
    // only as far as they are among the models being saved. With a and b marked, p from the
    // platform, and a and p in bindings, the result is a and p.
    void saving.save({
      name: name.trim(),
      apiStyle,
      headers,
      models: bindings,
      apiKey: apiKey.trim(),
      imageModelIds: [...new Set([...imageModelIds, ...PLATFORM_IMAGE_MODELS])].filter(isOffered),
    });
  };
  // Tests the provider as it is stored, by its id; changes in the dialog that are not saved yet
  // have no part in it. A new provider has no id, so there is nothing to test.
  const test = async () => {
    if (!provider) return;
    setTesting(true);
    // Takes the old result away, so that it isn't mistaken for the new one during the wait.
    setTestResult(undefined);
    // A rejected request is turned into the problem text, so the line after it still runs and the
    // button is released.
    setTestResult({ problem: await testConnection(provider.id).catch(errorText) });
    setTesting(false);
  };

  const title = provider ? 'settings.editProviderTitle' : 'settings.addProviderTitle';
  return (
    <Dialog
      size="form"
      className="provider-setup"
      busy={saving.isSaving}
      onClose={onClose}
      title={
        draft ? (
          <>
            {t('settings.copyProviderTitle')} <HelpIcon label={t('settings.copyProviderHint')} />
          </>
        ) : (
          t(title)
        )
      }
      headerActions={
        <>
          <Button variant="ghost" disabled={saving.isSaving} onClick={() => setAdvanced(true)}>
            {t('settings.advancedSettings')}
          </Button>
          {provider && (
            <Button
              variant="ghost"
              disabled={isTesting || saving.isSaving}
              onClick={() => void test()}
            >
              {t(isTesting ? 'settings.testing' : 'settings.testConnection')}
            </Button>
          )}
          <Button variant="ghost" disabled={saving.isSaving} onClick={onClose}>
            {t('settings.cancel')}
          </Button>
          <Button variant="primary" disabled={!canSave} onClick={save}>
            {t(saving.isSaving ? 'settings.saving' : 'settings.saveProvider')}
          </Button>
        </>
      }
    >
      {saving.problem && (
        <p className="provider-setup-error" role="alert">
          <StatusMark status="failed" label={t('chat.toolFailed')} />
          {saving.problem}
        </p>
      )}
      <ServiceCredentialFields
        isEdited={provider !== undefined}
        apiKey={apiKey}
        onApiKey={setApiKey}
        apiStyle={apiStyle}
        onApiStyle={setApiStyle}
        disabled={saving.isSaving}
        discovery={hasKey ? discovery : undefined}
        testResult={testResult}
      />
      <ProviderModelsEditor
        discovery={discovery}
        onReload={canReload ? reload : undefined}
        chosen={models}
        onChange={picked.setModels}
        isAutoPicked={picked.isAutoPicked}
        apiStyle={apiStyle}
        providerId={provider?.id}
        imageModelIds={imageModelIds}
        onImageModel={(id, isOn) =>
          setImageModelIds((ids) => [
            ...ids.filter((other) => !modelIdsEqual(other, id)),
            ...(isOn ? [id] : []),
          ])
        }
        busy={saving.isSaving}
      />
      {isAdvanced && (
        <Dialog
          className="provider-advanced"
          title={t('settings.advancedSettings')}
          onClose={() => setAdvanced(false)}
        >
          <Field label={t('settings.name')}>
            <Input value={name} onChange={(event) => setName(event.target.value)} />
          </Field>
          <HeadersEditor pairs={headerPairs} onChange={setHeaderPairs} />
        </Dialog>
      )}
    </Dialog>
  );
}

interface SetUp extends Pick<SavedProvider, 'imageModelIds'> {
  name: string;
  apiStyle: string;
  headers: Record<string, string>;
  models: ModelBinding[];
  /** Empty to leave the stored one as it is. */
  apiKey: string;
}

/** Stores the provider, and then what follows from it in the settings. */
function useSaving({ provider, draft, providers, onClose }: ProviderSetupSheetProps) {
  const [isSaving, setSaving] = useState(false);
  const [problem, setProblem] = useState<string>();
  // State changes only with the next render, so two quick presses could both see isSaving as
  // false. The ref changes at once and stops the second.
  const isUnderWay = useRef(false);
  /** Made by a save that failed later on: the next one goes on with it. */
  const created = useRef<ProviderRow>(undefined);

  // The image model ids are taken out here, because they belong to the settings and not to the
  // provider.
  const store = async ({ apiKey, imageModelIds: _, ...fields }: SetUp): Promise<ProviderRow> => {
    // The default is the first model that isn't a media model, or undefined if there is none. The
    // secret is sent only when a key was typed; otherwise the field is missing from the input
    // altogether.
    const input = {
      ...fields,
      vendorKey: TESSARY_VENDOR_KEY,
      baseUrl: TESSARY_BASE_URL,
      defaultModelId: fields.models.find(({ id }) => !platformMediaKind(id))?.id,
      ...(apiKey && { secretValue: apiKey }),
    };
    // If the provider was created but the settings then failed, the next press updates that
    // provider instead of making a second one.
    const known = provider ?? created.current;
    // Should the answer carry no provider, the row known before stands in for it.
    if (known) return (await api.updateProvider({ id: known.id, ...input })).provider ?? known;
    // The input is spread last, so what the user entered wins over the preset fields.
    const made = await api.createProvider({ ...TESSARY_PROVIDER, ...input });
    // Remembered before anything else can fail.
    created.current = made.provider;
    return made.provider;
  };

  const save = async (setUp: SetUp) => {
    if (isUnderWay.current) return;
    isUnderWay.current = true;
    setSaving(true);
    setProblem(undefined);
    const { saveSettings, refreshProviders, showToast } = useAppStore.getState();
    try {
      // Has to come before the settings, which are worked out from the stored row. A copy does not
      // count as new here, just like an edited provider.
      const saved = {
        provider: await store(setUp),
        models: setUp.models,
        imageModelIds: setUp.imageModelIds,
        isNew: !provider && !draft,
      };
      // Given as a function, so the change is worked out from the settings handed to it and not
      // from a copy held by this dialog.
      await saveSettings((stored) => settingsAfterSave(stored, saved, providers));
      const done = provider ? 'settings.providerUpdated' : 'settings.providerSaved';
      showToast(translator.t(done), { variant: 'success' });
      // Reached only when both the provider and the settings are stored.
      onClose();
    } catch (error) {
      // This message is the one to show; an error of the refresh that follows is dropped so as not
      // to hide it.
      setProblem(errorText(error));
      // A provider that was made is there, whatever failed after it.
      if (created.current) refreshProviders().catch(() => {});
    }
    // Runs after success and failure alike, since the catch block lets nothing through; a failed
    // save can then be tried again.
    isUnderWay.current = false;
    setSaving(false);
  };
  return { isSaving, problem, save };
}
