/*
 * Shows one market plugin in a sheet and lets the user pick a version to install. The plugin's id
 * leads to a request for its detail; the answer and the user's pick together decide one version,
 * which the lead, the permissions and the version list then share. Pressing a row in the list only
 * changes that pick, and the rest follows on the next render. Installing is handed to queueInstall
 * with the target version and its permissions, so no package is fetched here.
 */
import { useState } from 'react';
import { openLink } from '#renderer/commands';
import { api, formatBytes, useTranslator } from '#renderer/foundation';
import { Button, CheckIcon, ShieldIcon, WarningIcon } from '#renderer/kit';
import { MarketSheet, SheetFacts, SheetSection, useAnswer } from '#renderer/market';
import { Markdown } from '#renderer/transcript';
import type { MarketPluginDetail, MarketPluginVersion } from '#shared/host';
import type { PluginRecord } from '#shared/ipc';
import { legible, legibleName } from '#shared/legible';
import { permissionRisk } from '#shared/plugins';
import { formatMarketDate, shortHash } from './formats.ts';
import { useInstalls } from './install-job.ts';
import { InstalledMark } from './installed-mark.tsx';
import { queueInstall } from './offers.ts';
import { RISK_LABELS, sortPermissions, usePermissionWords } from './permissions.tsx';

/**
 * Unwraps the plugin from the answer. Being defined outside the component, it is the same function
 * on every render when it is handed to useAnswer.
 */
const readDetail = async (id: string) => (await api.marketGetDetail(id)).plugin;

/**
 * A version can be installed when it has both an address and a checksum and is not withdrawn.
 * Blank text counts as missing: a shasum of '  ' trims to '' and makes the result false.
 */
const isInstallableVersion = ({ url, shasum, yanked }: MarketPluginVersion) =>
  Boolean(url?.trim() && shasum?.trim() && !yanked);

function Link({ address }: { address: string }) {
  return (
    <button type="button" className="sheet-link" onClick={() => openLink(address)}>
      {legibleName(address.replace(/^https?:\/\//, ''))}
    </button>
  );
}

/**
 * Without an address the result is falsy instead of a button with no text, so a row of facts can
 * be given a value that is not there.
 */
const linkTo = (address?: string) => address && <Link address={address} />;

/**
 * The version is passed beside the detail, as it is chosen once in the sheet; deriving it again in
 * each part could let them disagree.
 */
interface VersionProps {
  detail: MarketPluginDetail;
  /** Absent while the catalogue lists none. */
  version: MarketPluginVersion | undefined;
}

/** Says what the chosen version is, and installs it. */
function Lead(props: VersionProps & { installed: PluginRecord | undefined }) {
  // The installed record plays two parts: it tells whether the target is already there, and it
  // goes along to queueInstall as the second argument.
  const { detail, version, installed } = props;
  const { t, language } = useTranslator();
  // Looks for this plugin's id alone, so an installation of another plugin does not disable the
  // button here.
  const isBusy = useInstalls(({ underWay }) => underWay.includes(detail.id));
  // With no version listed, the latest version named by the detail stands in, and the detail's own
  // installable flag then decides readiness instead of the package fields.
  const target = version?.version ?? detail.latestVersion;
  const isReady = version ? isInstallableVersion(version) : detail.installable;
  // This is about the version the user has, not the chosen one. With 1.0.0 installed and
  // withdrawn, the hint can appear while a sound 1.1.0 is chosen. Nothing installed gives
  // undefined, which matches no listed version.
  const isWithdrawn = detail.versions.some(
    ({ version: one, yanked }) => yanked && one === installed?.version,
  );
  // A missing date or size, or a size of 0, leaves a falsy entry, which the filter below drops
  // before joining, so no stray dot is shown.
  const facts = [
    version?.publishedAt && formatMarketDate(version.publishedAt, language),
    version?.sizeBytes && formatBytes(version.sizeBytes),
  ];
  // The first reason that applies wins. Withdrawn must be asked before readiness, since a
  // withdrawn version is never ready either and would otherwise be called pending. The plain facts
  // are shown when nothing needs a hint.
  const state =
    (version?.yanked && t('plugins.withdrawnHint', { version: target })) ||
    (!isReady && t('plugins.packagePendingHint', { version: target })) ||
    (isWithdrawn && t('plugins.installedWithdrawn')) ||
    facts.filter(Boolean).join(' · ');
  // The same order as for the state, so that label and hint agree. Being busy comes after the two
  // lasting obstacles, because the button stays disabled for those once the installation ends.
  const label =
    (version?.yanked && t('plugins.withdrawn')) ||
    (!isReady && t('plugins.packagePending')) ||
    (isBusy && t('plugins.installing')) ||
    (installed ? t('plugins.updateNow') : t('plugins.installVersion', { version: target }));
  // Falls back to the plugin's list only when the version has none at all. An empty list is an
  // answer of its own, that this version asks for nothing, and must not be replaced.
  const permissions = version?.permissions ?? detail.permissions;
  return (
    <>
      <b>v{legibleName(target)}</b>
      <span>{state}</span>
      {installed?.version === target ? (
        <InstalledMark />
      ) : (
        <Button
          variant="primary"
          disabled={isBusy || !isReady}
          onClick={() =>
            queueInstall(
              { id: detail.id, name: detail.name, version: target, permissions },
              installed,
            )
          }
        >
          {label}
        </Button>
      )}
    </>
  );
}

/**
 * Lists what the chosen version asks for, by the same fallback as the lead, so what is read here
 * is what the install button passes on. Choosing another version changes this list as well.
 */
function Permissions({ detail, version }: VersionProps) {
  const { t } = useTranslator();
  const wordsOf = usePermissionWords();
  const permissions = sortPermissions(version?.permissions ?? detail.permissions);
  return (
    <SheetSection title={t('plugins.permissionsTitle')}>
      {permissions.length === 0 && <p>{t('plugins.noPermissions')}</p>}
      <ul>
        {permissions.map((permission) => {
          // The words and the risk come from separate lookups for the same permission. The risk
          // drives the class, the icon and the label; 'high' gets the warning sign, and other
          // risks get the shield.
          const { label, help } = wordsOf(permission);
          const risk = permissionRisk(permission);
          return (
            <li key={permission} className={`sheet-permission risk-${risk}`}>
              <span className="market-mark">
                {risk === 'high' ? <WarningIcon size={15} /> : <ShieldIcon size={15} />}
              </span>
              <b>{label}</b>
              <span>{t(RISK_LABELS[risk])}</span>
              <p>{help}</p>
            </li>
          );
        })}
      </ul>
    </SheetSection>
  );
}

/**
 * Each row is a toggle that reports its version text; the sheet holds the choice and passes the
 * matching entry back as the chosen version.
 */
function Versions(props: VersionProps & { onChoose(version: string): void }) {
  const { detail, version: chosen, onChoose } = props;
  const { t, language } = useTranslator();
  return (
    <SheetSection title={t('plugins.versions')}>
      {detail.versions.map((one) => {
        const { version, publishedAt, sizeBytes, shasum, yanked, yankedReason, changelog } = one;
        // The checksum is shortened for the row, while the title of its cell keeps it whole. These
        // facts appear only if the version is neither withdrawn nor without a package.
        const facts = [sizeBytes && formatBytes(sizeBytes), shasum && shortHash(shasum)];
        // A withdrawn version shows its reason, or no note if none was given; its changelog is
        // left out either way.
        const note = yanked
          ? yankedReason && t('plugins.withdrawnReason', { reason: yankedReason })
          : changelog;
        // The chosen row is found by comparing objects, not texts. That works because the sheet
        // takes its version out of this very array; a copy of the entry would leave no row marked.
        return (
          <button
            key={version}
            type="button"
            className="sheet-version"
            data-withdrawn={yanked}
            aria-pressed={one === chosen}
            onClick={() => onChoose(version)}
          >
            {one === chosen && (
              <span className="market-mark">
                <CheckIcon size={15} />
              </span>
            )}
            <b>v{legibleName(version)}</b>
            <span>{publishedAt && formatMarketDate(publishedAt, language)}</span>
            <span title={shasum}>
              {(yanked && t('plugins.withdrawn')) ||
                (!isInstallableVersion(one) && t('plugins.packagePending')) ||
                facts.filter(Boolean).join(' · ')}
            </span>
            {note && <p>{legible(note)}</p>}
          </button>
        );
      })}
    </SheetSection>
  );
}

/** All that the market knows of a plugin, and its versions to choose from. */
export function PluginDetailSheet(props: {
  id: string | undefined;
  installed: PluginRecord | undefined;
  onClose(): void;
}) {
  // An undefined id means that the sheet is closed. The component can stay mounted then, with its
  // hooks running in the same order.
  const { id, installed, onClose } = props;
  const { t } = useTranslator();
  const { value: detail, error, isLoading, retry } = useAnswer(id, readDetail);
  // The plugin's id is kept with the choice, so a choice made for one plugin is ignored for the
  // next without any reset. After choosing 1.0.0 of 'a', opening 'b' begins with b's latest
  // version, and returning to 'a' while this stays mounted finds 1.0.0 again.
  const [chosen, setChosen] = useState<{ id: string; version: string }>();
  const versions = detail?.versions ?? [];
  // To begin with, the version that the list offers: a newer one may still be without a package.
  const wanted = chosen?.id === id ? chosen?.version : detail?.latestVersion;
  // The wanted version may not be among those listed. If 2.0.0 is wanted and the list holds 1.9.0
  // and 1.8.0, the first entry, 1.9.0, is taken. An empty list gives undefined, which the parts
  // above handle through the detail.
  const version = versions.find((one) => one.version === wanted) ?? versions[0];
  // The empty object keeps this from throwing when there is no version or no provenance. The
  // section on the source is then left out, as it depends on sourceRepository.
  const { sourceRepository, sourceCommit, builder } = version?.provenance ?? {};
  return (
    <MarketSheet
      open={id !== undefined}
      name={detail?.name ?? id ?? ''}
      verifiedLabel={detail?.verified && t('plugins.verified')}
      facts={[id, detail?.author]}
      loadingLabel={isLoading && t('plugins.detailLoading')}
      problem={error === undefined ? undefined : t('plugins.detailFailed')}
      onRetry={retry}
      closeLabel={t('plugins.closeDetail')}
      onClose={onClose}
      lead={detail && <Lead detail={detail} version={version} installed={installed} />}
    >
      {detail && (
        <>
          <SheetSection title={t('plugins.aboutTitle')}>
            <p>{legible(detail.description)}</p>
            <SheetFacts
              facts={[
                [t('plugins.repository'), linkTo(detail.repository)],
                [t('plugins.homepage'), linkTo(detail.homepage)],
              ]}
            />
          </SheetSection>
          {sourceRepository && (
            <SheetSection title={t('plugins.sourceTitle')}>
              <SheetFacts
                facts={[
                  [t('plugins.repository'), linkTo(sourceRepository)],
                  [
                    t('plugins.sourceCommit'),
                    sourceCommit && (
                      <code title={sourceCommit}>{legibleName(shortHash(sourceCommit))}</code>
                    ),
                  ],
                  [t('plugins.sourceBuiltBy'), builder && legibleName(builder)],
                ]}
              />
            </SheetSection>
          )}
          {detail.safetyNotes && (
            <SheetSection title={t('plugins.safetyNotes')} mark={<WarningIcon size={15} />}>
              <p>{legible(detail.safetyNotes)}</p>
            </SheetSection>
          )}
          <Permissions detail={detail} version={version} />
          {id !== undefined && versions.length > 0 && (
            <Versions
              detail={detail}
              version={version}
              onChoose={(next) => setChosen({ id, version: next })}
            />
          )}
          <SheetSection title={t('plugins.readme')}>
            {detail.readmeMarkdown ? (
              <Markdown source={detail.readmeMarkdown} />
            ) : (
              <p>{t('plugins.readmeEmpty')}</p>
            )}
          </SheetSection>
        </>
      )}
    </MarketSheet>
  );
}
