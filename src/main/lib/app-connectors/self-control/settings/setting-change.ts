import { type CapabilityResult, succeed } from '#main/lib/capabilities/capability.ts';
import { isRecord } from '#shared/json.ts';

type SettingChange = { key: string; value: unknown } | { error: string };

/** Reads the one setting that an update changes, written as {key, value} or as {name: value}. */
export function readChange(params: unknown, keys: readonly string[]): SettingChange {
  const given = isRecord(params) ? params : {};
  if (typeof given.key === 'string' && 'value' in given) {
    const { key, value } = given;
    if (keys.includes(key)) return { key, value };
    return { error: `Invalid key: "${key}". Valid keys: ${keys.join(', ')}` };
  }
  const [named, ...others] = Object.entries(given).filter(([key]) => keys.includes(key));
  if (named && others.length === 0) return { key: named[0], value: named[1] };
  return {
    error: `Missing required params: "key" (${keys.join(' | ')}) and "value". Change one setting per call.`,
  };
}

/** Tells the agent and the result view what has changed. */
export function reportChange(field: string, before: unknown, after: unknown): CapabilityResult {
  const message = `Changed ${field} from ${JSON.stringify(before)} to ${JSON.stringify(after)}`;
  return succeed(message, { changedFields: [{ field, before, after }] });
}
