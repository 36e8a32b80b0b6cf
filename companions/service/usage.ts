import { type Route, sendJson } from './http.ts';

const QUOTA_PER_DOLLAR = 500_000;

const answer = (path: RegExp, data: object): Route => ({
  method: 'GET',
  path,
  handle: ({ response }) => sendJson(response, 200, { success: true, data }),
});

/** What all keys of the service have in common. */
export const statusRoutes = [answer(/^\/api\/status$/, { quota_per_unit: QUOTA_PER_DOLLAR })];

/** The development key costs nothing, so it never runs out. */
export const usageRoutes = [
  answer(/^\/api\/usage\/token$/, {
    total_granted: 0,
    total_used: 0,
    total_available: 0,
    unlimited_quota: true,
  }),
];
