/*
 * Puts two panes side by side, the models on offer and the models chosen, and keeps them in step.
 * The caller owns the chosen list, and changes go back to it as whole lists. The rows for both
 * panes are merged from the discovered models, the chosen ones and facts looked up in the public
 * catalogue. Lookups run in the background, and their answers reach the rows through state. A
 * model typed by hand is thus added at once and filled in when its facts arrive.
 */
import './models-editor.css';
import { type FormEvent, useEffect, useEffectEvent, useId, useRef, useState } from 'react';
import { api, useTranslator } from '#renderer/foundation';
import { Button, Input } from '#renderer/kit';
import {
  bindingForCatalogModelId,
  findProviderModel,
  type ModelBinding,
  type ModelInfo,
  modelIdsEqual,
  platformLanguageBinding,
  platformMediaKind,
  TESSARY_BASE_URL,
  TESSARY_VENDOR_KEY,
} from '#shared/models';
import { mentions } from '#shared/search';
import type { TextKey } from '#shared/texts';
import { bindingForRow, modelKey, modelRows, type PublishedModels } from '../rules/selection.ts';
import type { ModelDiscovery } from '../use-model-discovery.ts';
import { ChosenModels } from './chosen-models.tsx';
import { FoundModels } from './found-models.tsx';

export interface ProviderModelsEditorProps {
  discovery: ModelDiscovery;
  onReload: (() => void) | undefined;
  chosen: readonly ModelBinding[];
  onChange(chosen: ModelBinding[]): void;
  isAutoPicked: boolean;
  apiStyle: string;
  providerId: string | undefined;
  imageModelIds: readonly string[];
  onImageModel(modelId: string, isOn: boolean): void;
  busy: boolean;
}

/** At the left what the service has, at the right what the provider offers, and how. */
export function ProviderModelsEditor(props: ProviderModelsEditorProps) {
  const { discovery, chosen, onChange, busy } = props;
  const { t } = useTranslator();
  const { published, lookUp } = usePublishedModels(props);
  const rows = modelRows(discovery.models, chosen, published);
  const [query, setQuery] = useState('');
  /** The one whose settings are open. */
  const [openId, setOpenId] = useState<string>();
  // Holds the list of the latest render. addCustom waits for a lookup, and the chosen in its
  // closure is by then the list from before the wait.
  const latest = useRef(chosen);
  latest.current = chosen;

  const names = new Map(rows.map(({ id, displayName }) => [modelKey(id), displayName]));
  // Finds a model by its id, its alias or the display name of its row.
  const matches = ({ id, alias = '' }: ModelBinding) => {
    return mentions([id, alias, names.get(modelKey(id))], query);
  };
  // Counts on next beginning with the old list: with 3 chosen and 5 in next, only those at index 3
  // and 4 are checked against the search.
  const add = (next: ModelBinding[]) => {
    // Added models stand at the end, and must be in sight.
    if (!next.slice(chosen.length).every(matches)) setQuery('');
    onChange(next);
  };

  const addCustom = async (id: string) => {
    // If a row already has facts about this id, they go into the binding straight away and no
    // lookup follows.
    const info = rows.find((row) => modelIdsEqual(row.id, id))?.info;
    const binding = platformLanguageBinding(bindingForRow({ id, ...(info && { info }) }));
    add([...chosen, binding]);
    // Opens the settings of the new model, so that the user can adjust it while the lookup is
    // still running.
    setOpenId(binding.id);
    if (info) return;
    const known = await lookUp(id);
    // Compared by content. If the user gave the model an alias during the wait, its JSON differs
    // and the late answer is dropped instead of overwriting the edit; a model removed meanwhile
    // isn't found either.
    const isUntouched = (other: ModelBinding) => JSON.stringify(other) === JSON.stringify(binding);
    if (!known || !latest.current.some(isUntouched)) return;
    // Starts from the latest list, not from chosen, or changes made to other models during the
    // wait would be undone.
    onChange(
      latest.current.map((other) =>
        isUntouched(other) ? bindingForCatalogModelId(id, known) : other,
      ),
    );
  };
  return (
    <div className="provider-models">
      <FoundModels
        discovery={discovery}
        onReload={props.onReload}
        rows={rows}
        chosen={chosen}
        onAdd={add}
        onRemove={onChange}
        busy={busy}
      />
      <section className="provider-models-pane" aria-label={t('settings.modelConfigurations')}>
        <ChosenModels
          {...props}
          rows={rows}
          shown={chosen.filter(matches)}
          query={query}
          onQuery={setQuery}
          openId={openId}
          onOpen={setOpenId}
        />
        <CustomModel chosen={chosen} onAdd={(id) => void addCustom(id)} busy={busy} />
      </section>
    </div>
  );
}

/** Facts of the public catalogue about chosen models that the service doesn't list. */
function usePublishedModels({ chosen, discovery, providerId }: ProviderModelsEditorProps) {
  const [published, setPublished] = useState<PublishedModels>(new Map());
  // Keeps the promise and not just the answer, so a second question about the same model shares a
  // request that is still running. An answer without facts is kept as well and is not asked for
  // again while the editor is open.
  const asked = useRef(new Map<string, Promise<ModelInfo | undefined>>());
  const ask = async (modelId: string) => {
    const vendor = { vendorKey: TESSARY_VENDOR_KEY, baseUrl: TESSARY_BASE_URL };
    // A failed request becomes undefined, so lookUp doesn't reject and can be called without
    // waiting for it.
    const answer = await api
      .lookupProviderModel({ modelId, ...(providerId && { providerId }), ...vendor })
      .catch(() => undefined);
    const info = answer?.info ?? undefined;
    // Answers may arrive in any order; building on the known map keeps the earlier ones, and a new
    // Map makes React draw again.
    if (info) setPublished((known) => new Map(known).set(modelKey(modelId), info));
    return info;
  };
  const lookUp = (modelId: string) => {
    const key = modelKey(modelId);
    const answer = asked.current.get(key) ?? ask(modelId);
    asked.current.set(key, answer);
    return answer;
  };
  const { status, models } = discovery;
  const lookUpOthers = useEffectEvent(() => {
    // Until the list is there, it isn't clear which models are missing from it. After an error the
    // lookups do go ahead.
    if (status === 'idle' || status === 'loading') return;
    const listed = new Set(models.map(({ modelId }) => modelKey(modelId)));
    // With a, b and c chosen and a and b listed, only c is looked up. Platform media models are
    // passed over.
    const others = chosen.filter(({ id }) => !platformMediaKind(id) && !listed.has(modelKey(id)));
    // This runs again at each change of the selection, but the kept promises stop repeated
    // requests.
    for (const { id } of others) void lookUp(id);
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: the list may have come, or a model been added
  useEffect(() => lookUpOthers(), [chosen, discovery]);
  return { published, lookUp };
}

interface CustomModelProps {
  chosen: readonly ModelBinding[];
  onAdd(id: string): void;
  busy: boolean;
}

/** Adds a model that no list names. */
function CustomModel({ chosen, onAdd, busy }: CustomModelProps) {
  const { t } = useTranslator();
  const hint = useId();
  const [id, setId] = useState('');
  const [problem, setProblem] = useState<TextKey>();
  const add = (event: FormEvent) => {
    // Keeps the browser from sending the form itself, which would load the page anew.
    event.preventDefault();
    const modelId = id.trim();
    if (modelId === '') return setProblem('settings.customModelRequired');
    // Checked against the chosen models only. An id that the provider lists but nobody has ticked
    // may be typed here as well.
    if (findProviderModel({ models: [...chosen] }, modelId)) {
      return setProblem('settings.modelAlreadyAdded');
    }
    // The field is emptied only on success; a refused id stays there to be corrected.
    setId('');
    onAdd(modelId);
  };
  return (
    <form className="custom-model" onSubmit={add}>
      <Input
        className="is-code"
        aria-label={t('settings.customModel')}
        aria-describedby={hint}
        aria-invalid={problem !== undefined}
        placeholder={t('settings.customModelPlaceholder')}
        disabled={busy}
        value={id}
        onChange={(event) => {
          setId(event.target.value);
          setProblem(undefined);
        }}
      />
      <Button type="submit" disabled={busy}>
        {t('settings.addCustomModel')}
      </Button>
      <p id={hint} role="status" className={problem ? 'settings-note is-error' : 'sr-only'}>
        {t(problem ?? 'settings.customModelHint')}
      </p>
    </form>
  );
}
