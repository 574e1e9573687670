import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { isRecord, parseJson } from '#shared/json.ts';

const log = createCategoryLogger('EmbeddedApps');

const ENV_VAR_MAX_ENTRIES = 50;
const ENV_VAR_KEY_MAX_LENGTH = 128;
const ENV_VAR_VALUE_MAX_LENGTH = 4096;
const UNSAFE_ENV_VAR_KEYS: ReadonlySet<string> = new Set(['__proto__', 'constructor', 'prototype']);

/** Returns the variables of a record, of a list of `{ key, value }` or of their JSON text, without the bad ones. */
export function normalizeEnvVars(raw: unknown, route: string): Record<string, string> {
  const variables: Record<string, string> = {};
  for (const entry of readEntries(raw, route)) {
    if (Object.keys(variables).length >= ENV_VAR_MAX_ENTRIES) {
      log.warn('Dynamic embedded app envVars truncated', { route, limit: ENV_VAR_MAX_ENTRIES });
      break;
    }
    if (isRecord(entry)) putEnvVar(variables, entry.key, entry.value, route);
    else log.warn('Dynamic embedded app env var discarded: entry is not an object', { route });
  }
  return variables;
}

function readEntries(raw: unknown, route: string): unknown[] {
  if (raw === undefined || raw === null) return [];
  const parsed = typeof raw === 'string' ? parseJson(raw) : raw;
  if (Array.isArray(parsed)) return parsed;
  if (isRecord(parsed)) return Object.entries(parsed).map(([key, value]) => ({ key, value }));
  const problem = parsed === undefined ? 'malformed JSON string' : 'unsupported shape';
  log.warn(`Dynamic embedded app envVars discarded: ${problem}`, { route });
  return [];
}

function putEnvVar(
  target: Record<string, string>,
  rawKey: unknown,
  value: unknown,
  route: string,
): void {
  const key = typeof rawKey === 'string' ? rawKey.trim() : '';
  const discard = (problem: string): void =>
    log.warn(`Dynamic embedded app env var discarded: ${problem}`, { route, ...(key && { key }) });
  if (!key) return discard('key missing');
  if (UNSAFE_ENV_VAR_KEYS.has(key)) return discard('reserved key');
  if (key.length > ENV_VAR_KEY_MAX_LENGTH) return discard('key too long');
  if (typeof value !== 'string' && typeof value !== 'number' && typeof value !== 'boolean') {
    return discard('value not scalar');
  }
  if (String(value).length > ENV_VAR_VALUE_MAX_LENGTH) return discard('value too long');
  target[key] = String(value);
}
