/*
 * Answers three GET routes with text under `data`. The two legal texts are constants, while the
 * announcement is read from disk on each request, so a changed file shows without a restart. A
 * file that cannot be read gives an empty announcement and not an error.
 */
import { readFile } from 'node:fs/promises';
import type { Route } from '../http.ts';
import { accountRoute } from './envelope.ts';

const AGREEMENT = `# User agreement

This is the agreement of the development service. It runs on your own machine, and its subscriptions cost nothing.

1. Use it to try the application.
2. Do not pay real money to anybody for it.
`;

const PRIVACY = `# Privacy policy

The development service keeps accounts, orders and keys in a file on this machine. It sends nothing anywhere, unless you have set up a model elsewhere.
`;

/**
 * Counted in characters of the decoded text, so the file is read whole before it is cut.
 */
const MAX_NOTICE_LENGTH = 100_000;

/** Legal texts, and the announcement that stands in a file as long as there is one. */
export const textRoutes = (noticeFile: string): Route[] => [
  accountRoute('GET', /^\/api\/user-agreement$/, () => ({ data: AGREEMENT })),
  accountRoute('GET', /^\/api\/privacy-policy$/, () => ({ data: PRIVACY })),
  accountRoute('GET', /^\/api\/notice$/, async () => ({
    data: (await readFile(noticeFile, 'utf8').catch(() => '')).slice(0, MAX_NOTICE_LENGTH),
  })),
];
