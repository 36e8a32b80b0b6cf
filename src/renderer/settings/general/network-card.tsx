/*
 * Lets the user pick how the application reaches the network, enter a proxy of their own, try it,
 * and switch between the strict and the relaxed policy. The card reads the stored proxy and passes
 * it down with its save function. The custom rows lay unsaved typing over it, check it, and store
 * it once a field is left. The test row gets the same typed values, so a proxy can be tried before
 * it is stored.
 */
import { useState } from 'react';
import { api, useTranslator } from '#renderer/foundation';
import {
  Button,
  Input,
  SegmentedControl,
  SettingsCard,
  SettingsRow,
  SettingsToggle,
  useSavedWhenLeft,
} from '#renderer/kit';
import { messageOf } from '#shared/errors';
import {
  DEFAULT_NETWORK_PROXY_BYPASS,
  isRelaxedNetworkPolicy,
  type NetworkProxySettings,
  validateNetworkProxy,
} from '#shared/network';
import { optionsOf } from '../rows.tsx';
import { useSetting } from '../use-setting.ts';

const MODES = {
  system: 'settings.proxySystem',
  direct: 'settings.proxyDirect',
  custom: 'settings.proxyCustom',
} as const;

/** The address proposed for a proxy of the user's own, until one is typed. */
const LOCAL_PROXY = 'socks5://127.0.0.1:1080';

const DEFAULT: NetworkProxySettings = { mode: 'system' };

/** Tries the proxy as the fields have it, kept or not. */
function ProxyTestRow({ proxy }: { proxy: NetworkProxySettings }) {
  const { t } = useTranslator();
  const [isTesting, setTesting] = useState(false);
  /** Belongs to what was tested: anything typed since makes it void. */
  const [outcome, setOutcome] = useState<{ of: string; error?: string }>();
  // The proxy object is built anew at each drawing, so results are matched by content and not by
  // identity.
  const tested = JSON.stringify(proxy);
  const test = async () => {
    setTesting(true);
    // Cleared first, or a second test of the same values would show the old result while it runs.
    setOutcome(undefined);
    // A rejected call becomes an answer of the same form as a failed test, so the button is always
    // released below and the message has one way to the row.
    const answer = await api
      .testNetworkProxy(proxy)
      .catch((error: unknown) => ({ ok: false as const, error: messageOf(error) }));
    // `tested` is the text from the moment of the click. If port 1080 is changed to 1081 while the
    // test runs, the answer still belongs to 1080 and stays out of sight until that value is typed
    // again.
    setOutcome({ of: tested, ...(!answer.ok && { error: answer.error }) });
    setTesting(false);
  };
  const shown = outcome?.of === tested ? outcome : undefined;
  return (
    <SettingsRow
      titleKey="settings.proxyTest"
      problem={shown?.error && t('settings.proxyTestFail', { message: shown.error })}
    >
      <span role="status">{shown && !shown.error && t('settings.proxyTestOk')}</span>
      <Button disabled={isTesting} onClick={test}>
        {t(isTesting ? 'settings.proxyTesting' : 'settings.proxyTest')}
      </Button>
    </SettingsRow>
  );
}

function CustomProxyRows(props: {
  proxy: NetworkProxySettings;
  problem: string | undefined;
  save(proxy: NetworkProxySettings): Promise<boolean>;
}) {
  const { proxy, problem, save } = props;
  const { t } = useTranslator();
  /** The typed values that are not saved yet. */
  const [draft, setDraft] = useState<{ url?: string; bypass?: string }>({});
  // The defaults apply to undefined only, so a field that was emptied stays '' and doesn't jump
  // back to the stored value.
  const { url = proxy.url ?? '', bypass = proxy.bypass ?? DEFAULT_NETWORK_PROXY_BYPASS } = draft;
  const typed = { mode: 'custom' as const, url, bypass: bypass.trim() };
  const checked = validateNetworkProxy(typed);
  // The check runs at each drawing, but its verdict is shown only after an attempt to save, not in
  // the middle of typing.
  const [isRefused, setRefused] = useState(false);

  const commit = async () => {
    // A field that is left untouched saves nothing. An emptied one holds '' and does go on to the
    // check.
    if (draft.url === undefined && draft.bypass === undefined) return;
    setRefused(!checked.ok);
    if (!checked.ok) return;
    // A bypass of nothing but spaces is trimmed to '' and stored as the default list.
    const next = { ...checked.value, bypass: typed.bypass || DEFAULT_NETWORK_PROXY_BYPASS };
    // A stored proxy without a bypass counts as having the default one, so typing the same values
    // again only drops the draft.
    const isSame =
      next.url === proxy.url && next.bypass === (proxy.bypass ?? DEFAULT_NETWORK_PROXY_BYPASS);
    // Each change makes a new draft object. If one was typed while the save was under way,
    // `latest` is no longer `draft` and is kept; so is the draft when the save answers false.
    if (isSame || (await save(next))) setDraft((latest) => (latest === draft ? {} : latest));
  };
  const leaving = useSavedWhenLeft(commit);
  const change = (changes: typeof draft) => {
    // Typing takes back the refusal until the next attempt to save.
    setRefused(false);
    setDraft({ ...draft, ...changes });
  };
  // With an empty address field the test falls back to the stored address.
  return (
    <>
      <SettingsRow
        titleKey="settings.proxyUrl"
        problem={isRefused ? t('settings.proxyInvalid') : problem}
      >
        <Input
          className="settings-address"
          aria-label={t('settings.proxyUrl')}
          aria-invalid={isRefused}
          placeholder={t('settings.proxyUrlPlaceholder')}
          spellCheck={false}
          autoComplete="off"
          value={url}
          onChange={({ target }) => change({ url: target.value })}
          {...leaving}
        />
      </SettingsRow>
      <SettingsRow titleKey="settings.proxyBypass" description={t('settings.proxyBypassDesc')}>
        <Input
          className="settings-address"
          aria-label={t('settings.proxyBypass')}
          spellCheck={false}
          autoComplete="off"
          value={bypass}
          onChange={({ target }) => change({ bypass: target.value })}
          {...leaving}
        />
      </SettingsRow>
      <ProxyTestRow proxy={{ ...typed, url: url.trim() || (proxy.url ?? '') }} />
    </>
  );
}

function RelaxedModeRow() {
  const { t } = useTranslator();
  const { value, problem, change } = useSetting('networkPolicy');
  const isRelaxed = isRelaxedNetworkPolicy({ networkPolicy: value });
  // The policy is put together anew at each switch, so an acknowledgement already given has to be
  // carried over here.
  return (
    <SettingsRow
      titleKey="settings.networkRelaxedMode"
      description={t(
        isRelaxed ? 'settings.networkRelaxedModeDesc' : 'settings.networkRelaxedModeStrictDesc',
      )}
      problem={problem}
    >
      <SettingsToggle
        label={t('settings.networkRelaxedMode')}
        checked={isRelaxed}
        onChange={() =>
          change({
            mode: isRelaxed ? 'strict' : 'relaxed',
            ...(value?.insecureNoticeAcknowledged && { insecureNoticeAcknowledged: true }),
          })
        }
      />
    </SettingsRow>
  );
}

/** The way out into the network, and how far it may lead. */
export function NetworkSettingsCard() {
  const { t } = useTranslator();
  const {
    value: proxy = DEFAULT,
    problem,
    change,
  } = useSetting('networkProxy', () => t('settings.proxySaveError'));
  const isCustom = proxy.mode === 'custom';
  const choose = (mode: NetworkProxySettings['mode']) => {
    // Without this, choosing custom again would replace the user's own address with LOCAL_PROXY.
    if (mode === proxy.mode) return;
    const custom = { url: LOCAL_PROXY, bypass: DEFAULT_NETWORK_PROXY_BYPASS };
    // The other modes are passed on without address and bypass, and a return to custom starts from
    // LOCAL_PROXY again.
    void change(mode === 'custom' ? { mode, ...custom } : { mode });
  };
  // A problem with saving shows in one place: at the modes, or at the address field while that is
  // there. Leaving custom removes those rows and their unsaved draft.
  return (
    <SettingsCard titleKey="settings.network">
      <SettingsRow
        titleKey="settings.proxy"
        description={t('settings.proxyDesc')}
        problem={isCustom ? undefined : problem}
      >
        <SegmentedControl
          label={t('settings.proxy')}
          value={proxy.mode}
          options={optionsOf(MODES, t)}
          onChange={choose}
        />
      </SettingsRow>
      <RelaxedModeRow />
      {isCustom && <CustomProxyRows proxy={proxy} problem={problem} save={change} />}
    </SettingsCard>
  );
}
