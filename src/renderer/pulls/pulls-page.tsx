/*
 * Lists the pull requests of the open project under three filters and hands one or all of them to
 * the agent for review. usePullRequests supplies the list and its loading state, and the filter is
 * applied here on each render. The page holds a single review function, which its own button and
 * all rows share, so one review being started blocks the others until its prompt is sent or fails.
 */
import './pulls.css';
import { GitPullRequest, GitPullRequestDraft } from 'lucide-react';
import { useRef, useState } from 'react';
import { showErrorToast } from '#renderer/commands';
import { api, useTranslator } from '#renderer/foundation';
import {
  Button,
  EmptyState,
  ExternalIcon,
  ListPage,
  Skeleton,
  scaledIcon,
  TabBar,
  TooltipButton,
} from '#renderer/kit';
import { useAppStore } from '#renderer/store';
import type { PullRequestSummary } from '#shared/ipc';
import { legible, legibleName } from '#shared/legible';
import { REVIEW_ALL, reviewOf } from './review-prompt.ts';
import { usePullRequests } from './use-pull-requests.ts';

const OpenMark = scaledIcon(GitPullRequest);
const DraftMark = scaledIcon(GitPullRequestDraft);

/** Has the agent look at something in a task of its own. A second press starts no second one. */
function useReview() {
  // A ref changes at once, while state would change only with the next render and let a quick
  // second press through.
  const isUnderWay = useRef(false);
  return async (prompt: string) => {
    if (isUnderWay.current) return;
    isUnderWay.current = true;
    const { newSession, setPage, sendPrompt } = useAppStore.getState();
    try {
      // The order matters: the prompt has to go to the new session. If that session can't be made,
      // the page stays and nothing is sent; if only the sending fails, the chat is already open
      // when the error appears.
      await newSession();
      setPage('chat');
      await sendPrompt(prompt);
    } catch (error) {
      showErrorToast(error);
    } finally {
      // Also runs after an error, so that the next press works again.
      isUnderWay.current = false;
    }
  };
}

/**
 * The title is wrapped in bdi, so that right-to-left text in it can't move the number beside it.
 */
function PullRequestRow({ pull, onReview }: { pull: PullRequestSummary; onReview(): void }) {
  const { t } = useTranslator();
  const { number, title, url, author, headRefName, baseRefName, isDraft } = pull;
  const Mark = isDraft ? DraftMark : OpenMark;
  // Needs both names, or the part is dropped below. Author ada with tides and main reads 'ada ·
  // tides → main'; without a base branch only 'ada' is left.
  const branches = headRefName && baseRefName && `${headRefName} → ${baseRefName}`;
  return (
    <li className="list-page-row pull-request" data-draft={isDraft}>
      <span className="list-page-mark">
        <Mark size={15} />
      </span>
      <div className="list-page-head">
        <h3 className="truncate">
          <bdi>{legibleName(title)}</bdi> <span className="pull-request-number">#{number}</span>
        </h3>
        <span className="list-page-state">{t(isDraft ? 'pulls.draft' : 'pulls.open')}</span>
        <span className="list-page-actions">
          <TooltipButton
            className="icon-btn"
            tooltip={t('pulls.openPage')}
            onClick={() => api.browserOpenExternal(url).catch(showErrorToast)}
          >
            <ExternalIcon size={15} />
          </TooltipButton>
          <Button size="sm" onClick={onReview}>
            {t('pulls.review')}
          </Button>
        </span>
      </div>
      <p className="list-page-details truncate">
        {legibleName([author, branches].filter(Boolean).join(' · '))}
      </p>
    </li>
  );
}

type Filter = 'open' | 'draft' | 'all';

/**
 * The order of the tabs. TabBar reports an id that is looked up here again to get a Filter, and an
 * unknown one falls back to 'open'.
 */
const FILTERS = [
  { id: 'open', labelKey: 'pulls.filterOpen' },
  { id: 'draft', labelKey: 'pulls.filterDraft' },
  { id: 'all', labelKey: 'pulls.filterAll' },
] as const;

/**
 * 'open' leaves drafts out: for a draft it compares true with false. Only 'all' lists both kinds.
 */
const isListed = ({ isDraft }: PullRequestSummary, filter: Filter) =>
  filter === 'all' || isDraft === (filter === 'draft');

/** The open pull requests of the project. */
export function PullRequestsPage() {
  const { t } = useTranslator();
  const project = useAppStore((state) => state.workspace?.path);
  const { pulls, error, isLoading, isWaiting, load } = usePullRequests(project);
  const [filter, setFilter] = useState<Filter>('open');
  const review = useReview();
  // The counts on the tabs are taken from `pulls` instead, so they don't change with the chosen
  // filter.
  const listed = pulls.filter((pull) => isListed(pull, filter));

  // Has to come after the hooks above, which React needs in the same order on every render.
  if (!project) {
    return (
      <ListPage title={t('pulls.title')}>
        <EmptyState
          title={t('pulls.emptyTitle')}
          action={
            <Button variant="primary" onClick={() => useAppStore.getState().openProject()}>
              {t('project.open')}
            </Button>
          }
        />
      </ListPage>
    );
  }
  // A refresh keeps the rows on screen, as the skeleton needs isWaiting. An error is shown only
  // when no row is listed.
  return (
    <ListPage
      title={t('pulls.title')}
      actions={
        <>
          <Button disabled={isLoading} onClick={load}>
            {isLoading ? '…' : t('pulls.refresh')}
          </Button>
          <Button variant="primary" onClick={() => review(REVIEW_ALL)}>
            {t('pulls.review')}
          </Button>
        </>
      }
      tabs={
        <TabBar
          label={t('pulls.filters')}
          tabs={FILTERS.map(({ id, labelKey }) => ({
            id,
            label: t(labelKey),
            count: pulls.filter((pull) => isListed(pull, id)).length,
          }))}
          active={filter}
          onSelect={(id) => setFilter(FILTERS.find((known) => known.id === id)?.id ?? 'open')}
        />
      }
    >
      {isWaiting && <Skeleton lines={4} label={t('app.loadingView')} />}
      {!isWaiting && listed.length === 0 && (
        <EmptyState title={t('pulls.emptyTitle')}>
          {error && <span className="pulls-error">{legible(error)}</span>}
        </EmptyState>
      )}
      <ul>
        {listed.map((pull) => (
          <PullRequestRow key={pull.number} pull={pull} onReview={() => review(reviewOf(pull))} />
        ))}
      </ul>
    </ListPage>
  );
}
