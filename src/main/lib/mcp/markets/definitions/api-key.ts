import * as z from 'zod';
import { parseJson } from '#shared/json.ts';
import type { MarketParameter } from '#shared/mcp/market.ts';
import type { StoredServerConfig } from '#shared/mcp/server-config.ts';
import { isHttpUrl } from '#shared/profile/urls.ts';
import type { ServerDescription } from '#shared/skill-hub/connector-records.ts';
import { MarketError } from './market-error.ts';

const fieldSchema = z.object({
  field_key: z.string().regex(/^[^{}]+$/),
  label: z.string(),
  required: z.boolean().default(false),
  help_text: z.string().nullish(),
  placeholder: z.string().nullish(),
});

const ruleSchema = z.object({
  header_name: z.string().regex(/^[\w!#$%&'*+.^`|~-]+$/),
  value_template: z.string(),
  prefix: z.string().nullish(),
  encoding: z.string().nullish(),
});

const definitionSchema = z.object({
  fields: z
    .array(fieldSchema)
    .min(1)
    .refine((fields) => new Set(fields.map((field) => field.field_key)).size === fields.length),
  rules: z.array(ruleSchema).min(1),
});

type ApiKeyDefinition = z.infer<typeof definitionSchema>;
type ApiKeyEntry = Pick<
  StoredServerConfig,
  | 'type'
  | 'command'
  | 'url'
  | 'cli'
  | '_parameters'
  | '_marketCredentialSchema'
  | '_marketCredentialMapping'
>;

export const controlCharacter = /\p{Cc}/u;
const beyondLatin1 = /[^\0-\u00ff]/;
const placeholder = /\{([^{}]*)\}/g;

/** Throws `MCP_MARKET_KEY_INVALID_DEFINITION`. Both values are lists, or JSON text of lists. */
export function parseMarketApiKeyDefinition(schema: unknown, mapping: unknown): ApiKeyDefinition {
  const [fields, rules] = [schema, mapping].map((value) =>
    typeof value === 'string' ? parseJson(value) : value,
  );
  const { data, error } = definitionSchema.safeParse({ fields, rules });
  if (error) throw new MarketError('MCP_MARKET_KEY_INVALID_DEFINITION', { cause: error });
  return data;
}

/** Returns the fields of a connector's form, or none if the definition is invalid. */
export function apiKeyParameters(
  server: Pick<ServerDescription, 'credential_schema' | 'credential_mapping'>,
): MarketParameter[] {
  try {
    const { credential_schema: schema, credential_mapping: mapping } = server;
    return parseMarketApiKeyDefinition(schema, mapping).fields.map((field) => ({
      key: field.field_key,
      label: field.label,
      required: field.required,
      sensitive: true,
      ...(field.help_text && { description: field.help_text }),
      ...(field.placeholder && { placeholder: field.placeholder }),
    }));
  } catch {
    return [];
  }
}

/** Returns whether the installed connector sends API keys that the user supplies. */
export function isMarketApiKeyEntry(entry: ApiKeyEntry): boolean {
  return entry._marketCredentialSchema !== undefined;
}

/** Returns the usable values. Throws if one is invalid or a required one is missing. */
export function validateMarketApiKeyParameters(
  entry: ApiKeyEntry,
  values: Readonly<Record<string, unknown>>,
): Record<string, string> {
  const accepted = new Map<string, string>();
  for (const { field_key: key, required } of readDefinition(entry).fields) {
    const value = Object.hasOwn(values, key) ? values[key] : undefined;
    if (value !== undefined && (typeof value !== 'string' || controlCharacter.test(value))) {
      throw new MarketError('MCP_MARKET_KEY_INVALID_VALUE');
    }
    if (value?.trim()) accepted.set(key, value);
    else if (required) throw new MarketError('MCP_MARKET_KEY_REQUIRED');
  }
  return Object.fromEntries(accepted);
}

/** Returns the headers that carry the user's keys. A header is left out if an optional value in it is missing. */
export function buildMarketApiKeyHeaders(
  entry: ApiKeyEntry,
  values: Readonly<Record<string, unknown>> = entry._parameters ?? {},
): Record<string, string> {
  const accepted = new Map(Object.entries(validateMarketApiKeyParameters(entry, values)));
  const headers = new Map<string, string>();
  for (const { header_name: name, value_template: template, ...rule } of readDefinition(entry)
    .rules) {
    const keys = Array.from(template.matchAll(placeholder), (match) => match[1]!);
    if (!keys.every((key) => accepted.has(key))) continue;
    const filled = template.replaceAll(placeholder, (_match, key: string) => accepted.get(key)!);
    const content =
      rule.encoding === 'base64' ? Buffer.from(filled, 'utf8').toString('base64') : filled;
    const value = (rule.prefix ?? '') + content;
    if (controlCharacter.test(value) || beyondLatin1.test(value)) {
      throw new MarketError('MCP_MARKET_KEY_INVALID_VALUE');
    }
    headers.set(name, value);
  }
  return Object.fromEntries(headers);
}

function readDefinition(entry: ApiKeyEntry): ApiKeyDefinition {
  const { type, command, cli, url } = entry;
  const isUsable =
    isMarketApiKeyEntry(entry) &&
    type === 'http' &&
    command === undefined &&
    cli === undefined &&
    isHttpUrl(url ?? '');
  if (!isUsable) throw new MarketError('MCP_MARKET_KEY_INVALID_DEFINITION');
  return parseMarketApiKeyDefinition(entry._marketCredentialSchema, entry._marketCredentialMapping);
}
