import { isGateOpen } from '#shared/feature-gate.ts';
import { isRecord, parseJson } from '#shared/json.ts';

/** Maps a remote value to the state of a gate. Returning undefined leaves the state as it is. */
export type ValueRule<State> = (value: unknown) => State | undefined;

/** Parses JSON text, in which form the service may store an object. Invalid text gives undefined. */
export function parseIfText(value: unknown): unknown {
  return typeof value === 'string' ? parseJson(value) : value;
}

export function exactlyTrue(value: unknown): boolean {
  return isGateOpen(value);
}

export function absentOrTrue(value: unknown): boolean {
  return isGateOpen(value ?? true);
}

/** Accepts `{ enabled: true }` and its JSON text. */
export function enabledObject(value: unknown): boolean {
  const parsed = parseIfText(value);
  return isRecord(parsed) && isGateOpen(parsed.enabled);
}

export function enabledObjectOrNull(value: unknown): boolean {
  return value === null || enabledObject(value);
}

/** Accepts both forms of a switch: `true` and `{ enabled: true }`. */
export function parseEnabled(value: unknown): boolean {
  return exactlyTrue(value) || enabledObject(value);
}

/** Treats null as on and ignores everything that is not a boolean. */
export function nullOrBoolean(value: unknown): boolean | undefined {
  if (value === null) return true;
  return typeof value === 'boolean' ? value : undefined;
}
