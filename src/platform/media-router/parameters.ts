import { isRecord, parseJson } from '#shared/json.ts';
import { handleOf, type MediaEndpoint, type MediaParameter, type MediaValues } from './endpoint.ts';

/** The options of the command itself, which every endpoint accepts. */
const reservedOptions = ['extra', 'output-name', 'artifact-purpose'];

const typeRules: Record<
  MediaParameter['type'],
  [(value: unknown) => boolean, (got: string) => string]
> = {
  boolean: [(value) => typeof value === 'boolean', (got) => `expected true or false, got ${got}`],
  integer: [Number.isSafeInteger, (got) => `${got} is not a valid integer`],
  number: [Number.isFinite, (got) => `${got} is not a valid number`],
  array: [Array.isArray, (got) => `expected a JSON array, got ${got}`],
  object: [isRecord, (got) => `expected a JSON object, got ${got}`],
  string: [(value) => typeof value === 'string', (got) => `expected a string, got ${got}`],
};

export function toFlag(name: string): string {
  return name.replaceAll('_', '-');
}

/** Reads `--name value` and `--name=value`. A flag without a value is "true". */
export function parseFlags(words: readonly string[]): { flags: MediaValues; extra: MediaValues } {
  const flags = new Map<string, string>();
  const extra = new Map<string, unknown>();
  for (let index = 0; index < words.length; index++) {
    const [, name, attached] = /^--([\w-]+)(?:=(.*))?$/s.exec(words[index]!) ?? [];
    if (!name) throw new Error(`Unexpected argument '${words[index]}'. Flags begin with "--".`);
    const hasValue =
      attached === undefined && !/^--[\w-]+(?:=|$)/.test(words[index + 1] ?? '--end');
    const value = attached ?? (hasValue ? words[++index]! : 'true');
    const [, key, text = ''] = /^([^=]+)=(.*)$/s.exec(value) ?? [];
    if (name !== 'extra') flags.set(name, value);
    else if (key) extra.set(key, parseJson(text) ?? text);
    else throw new Error('--extra requires KEY=VALUE.');
  }
  return { flags: Object.fromEntries(flags), extra: Object.fromEntries(extra) };
}

/**
 * Returns the endpoint's values among the flags, or throws a message that tells the agent how to mend its call.
 * With `areTexts`, the flags come from a command line, and those of other types than text are parsed as JSON.
 */
export function readParameters(
  endpoint: MediaEndpoint,
  flags: MediaValues,
  areTexts = false,
): MediaValues {
  validateNoUnknownFlags(endpoint, Object.keys(flags));
  const values: MediaValues = {};
  for (const parameter of endpoint.parameters) {
    const { name, type } = parameter;
    const given = Object.hasOwn(flags, name) ? flags[name] : flags[toFlag(name)];
    if (given === undefined) continue;
    const parsed =
      areTexts && type !== 'string' && typeof given === 'string' ? parseJson(given) : undefined;
    values[name] = parsed === undefined ? given : parsed;
    validateParameterType(parameter, values[name], `--${toFlag(name)}`);
    validateStringLength(parameter, values[name], `--${toFlag(name)}`);
  }
  validateRequired(endpoint, values);
  const problem = endpoint.validateRequest?.(values);
  if (problem) throw new Error(problem);
  return values;
}

function validateNoUnknownFlags(endpoint: MediaEndpoint, flags: readonly string[]): void {
  const known = [
    ...reservedOptions,
    ...endpoint.parameters.flatMap(({ name }) => [name, toFlag(name)]),
  ];
  const unknown = flags.filter((flag) => !known.includes(flag));
  if (unknown.length === 0) return;
  throw new Error(
    `Unknown flag(s) for ${handleOf(endpoint)}: ${listFlags(unknown)}. ${paramsHint(endpoint)}, ` +
      'or pass extra request fields via --extra KEY=VALUE.',
  );
}

function validateRequired(endpoint: MediaEndpoint, values: MediaValues): void {
  const required = endpoint.parameters
    .filter((parameter) => parameter.required)
    .map(({ name }) => name);
  const missing = required.filter((name) => values[name] === undefined);
  if (missing.length > 0) {
    throw new Error(
      `Missing required parameter(s): ${listFlags(missing)}. ${paramsHint(endpoint)}.`,
    );
  }
  const empty = required.filter((name) => typeof values[name] === 'string' && !values[name].trim());
  if (empty.length === 0) return;
  throw new Error(
    `Empty value for required parameter(s): ${listFlags(empty)}. These parameters must not be empty.`,
  );
}

function validateParameterType(
  { type, nullable }: MediaParameter,
  value: unknown,
  label: string,
): void {
  const [accepts, explain] = typeRules[type];
  if (accepts(value) || (value === null && nullable)) return;
  throw new Error(`Invalid value for ${label}: ${explain(JSON.stringify(value).slice(0, 60))}.`);
}

function validateStringLength(parameter: MediaParameter, value: unknown, label: string): void {
  const { minLength = 0, maxLength = Infinity } = parameter;
  // Inline images are long and have no bounds, so they are not taken apart.
  if (typeof value !== 'string' || value === '' || (minLength === 0 && maxLength === Infinity))
    return;
  const { length } = Array.from(value);
  const start = `Invalid value for ${label}: ${length} characters`;
  if (length < minLength) throw new Error(`${start} is below the minimum of ${minLength}.`);
  if (length > maxLength) throw new Error(`${start} exceeds the maximum of ${maxLength}.`);
}

function listFlags(names: readonly string[]): string {
  return names.map((name) => `--${toFlag(name)}`).join(', ');
}

function paramsHint(endpoint: MediaEndpoint): string {
  return `Use 'nuvikwork-router params ${handleOf(endpoint)}' to see all parameters`;
}
