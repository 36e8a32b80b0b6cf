import { record } from '#shared/values';

/** A CSS custom property whose value the user or the plugin sets while the theme is active. */
export type PluginThemeVariable = { name: string } & (
  | { type: 'length'; unit: 'px'; min: number; max: number; default: number }
  | { type: 'number'; min?: number; max?: number; default: number }
  | { type: 'color'; default: string }
  | { type: 'select'; values: string[]; default: string }
);

/** By the name of the variable. */
export type PluginThemeValues = Record<string, string | number>;

const VARIABLE_NAME = /^--[a-z][a-z0-9-]{0,63}$/;
/** The application's own properties are not for plugins. */
const RESERVED_PREFIXES = ['--wexa-', '--ds-', '--font-', '--text-', '--motion-'];
const COLOR = /^#[0-9a-fA-F]{6}(?:[0-9a-fA-F]{2})?$/;
const SELECT = /^[a-zA-Z0-9._-]{1,64}$/;

export const isPluginThemeVariableName = (value: unknown) =>
  typeof value === 'string' &&
  VARIABLE_NAME.test(value) &&
  !RESERVED_PREFIXES.some((prefix) => value.startsWith(prefix));

/** Why a variable can not have the value; nothing when it can. */
function valueError(variable: PluginThemeVariable, value: unknown): string | undefined {
  const subject = `theme variable ${variable.name}`;
  switch (variable.type) {
    case 'color':
      return typeof value === 'string' && COLOR.test(value)
        ? undefined
        : `${subject} must be a #rrggbb or #rrggbbaa color`;
    case 'select':
      return variable.values.some((option) => option === value)
        ? undefined
        : `${subject} must be one declared fixed option`;
    default: {
      if (typeof value !== 'number' || !Number.isFinite(value)) {
        return `${subject} must be a finite number`;
      }
      const { min = -Infinity, max = Infinity } = variable;
      return value >= min && value <= max ? undefined : `${subject} is outside its declared range`;
    }
  }
}

/** Whether a manifest may declare the variable. */
export function validatePluginThemeVariableDeclaration(
  value: unknown,
): value is PluginThemeVariable {
  const fields = record(value);
  if (!isPluginThemeVariableName(fields?.name)) return false;
  const bounds = [fields?.min, fields?.max].filter((bound) => bound !== undefined);
  const isDeclared = {
    length: () => fields?.unit === 'px' && bounds.length === 2 && bounds.every(Number.isFinite),
    number: () => bounds.every(Number.isFinite),
    color: () => true,
    select: () =>
      Array.isArray(fields?.values) &&
      fields.values.every((option) => typeof option === 'string' && SELECT.test(option)),
  };
  const type = ['length', 'number', 'color', 'select'].find((known) => known === fields?.type);
  return (
    type !== undefined &&
    isDeclared[type as keyof typeof isDeclared]() &&
    valueError(value as PluginThemeVariable, fields?.default) === undefined
  );
}

type CheckedValues = { ok: true; values: PluginThemeValues } | { ok: false; error: string };

/** Takes all submitted values or none. */
export function validatePluginThemeVariables(
  variables: readonly PluginThemeVariable[],
  submitted: unknown,
): CheckedValues {
  const fields = record(submitted);
  if (!fields) return { ok: false, error: 'theme variables must be an object' };
  for (const [name, value] of Object.entries(fields)) {
    const variable = variables.find((declared) => declared.name === name);
    const error = variable ? valueError(variable, value) : `undeclared theme variable: ${name}`;
    if (error !== undefined) return { ok: false, error };
  }
  return { ok: true, values: fields as PluginThemeValues };
}

/** Adds the defaults to what was stored. One bad value makes all of it fail. */
export function normalizePluginThemeVariableValues(
  variables: readonly PluginThemeVariable[],
  stored: unknown,
): CheckedValues {
  const checked = validatePluginThemeVariables(variables, record(stored) ?? {});
  if (!checked.ok) return checked;
  const values = variables.map((variable) => [
    variable.name,
    checked.values[variable.name] ?? variable.default,
  ]);
  return { ok: true, values: Object.fromEntries(values) };
}

/** The rule that gives the variables their values as long as the theme is the active one. */
export function formatPluginThemeVariables(
  themeId: string,
  variables: readonly PluginThemeVariable[],
  values: PluginThemeValues,
): string {
  const declarations = variables.map((variable) => {
    const value = values[variable.name] ?? variable.default;
    return `${variable.name}: ${value}${variable.type === 'length' ? 'px' : ''};`;
  });
  return `:root[data-plugin-theme=${JSON.stringify(themeId)}] { ${declarations.join(' ')} }`;
}
