import { CodedError } from '#shared/errors';

/** Namespaces of the protocol; a method of theirs may come with a later version. */
const NAMESPACES: ReadonlySet<string> = new Set([
  'agents',
  'app',
  'commandShells',
  'configSync',
  'keyboard',
  'market',
  'mcp',
  'notification',
  'permissions',
  'plans',
  'plugin',
  'plugins',
  'project',
  'projects',
  'providers',
  'review',
  'scheduled',
  'search',
  'secrets',
  'session',
  'settings',
  'skills',
  'stats',
  'tools',
  'workspace',
]);

/** The answer to a method that nothing handles. */
export function missingMethod(method: string): CodedError {
  const [namespace = ''] = method.split('.');
  if (NAMESPACES.has(namespace) && method !== namespace) {
    return new CodedError('UNSUPPORTED', `${method} is not available yet`);
  }
  const error = new CodedError('METHOD_NOT_FOUND', `unknown method: ${method}`);
  error.code = -32601;
  return error;
}
