export interface PluginDiagnostic {
  code: string;
  message: string;
}

/** Something that the check of a plugin has to say. Errors keep it from being packed. */
export interface Finding {
  kind: 'error' | 'warning';
  diagnostic: PluginDiagnostic;
}

const finding =
  (kind: Finding['kind']) =>
  (code: string, message: string): Finding => ({ kind, diagnostic: { code, message } });

export const error = finding('error');
export const warning = finding('warning');

const listed = (kind: Finding['kind'], diagnostics: readonly PluginDiagnostic[]) =>
  diagnostics.length > 0
    ? [
        `${diagnostics.length} ${kind}(s):`,
        ...diagnostics.map(({ code, message }) => `- [${code}] ${message}`),
      ]
    : [];

/** The findings of a check as a text for agents and terminals; empty when there are none. */
export const formatCheck = (found: { errors: PluginDiagnostic[]; warnings: PluginDiagnostic[] }) =>
  [...listed('error', found.errors), ...listed('warning', found.warnings)].join('\n');
