import { defineGate } from '#main/lib/config/gates/gate.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';

/** Returns whether the gate's value, a boolean or `{enabled}`, switches it on. Anything else switches it off. */
export function readDriveFirstPayload(payload: unknown, log: CategoryLogger): boolean {
  const disable = (problem: string): false => {
    log.warn(`Tamblo drive-first gate ${problem}, treating as disabled`);
    return false;
  };
  const value = typeof payload === 'string' ? parseJson(payload) : payload;
  if (value === undefined) return disable('payload is not valid JSON');
  if (typeof value === 'boolean') return value;
  if (!isRecord(value)) return disable('payload is not a valid object');
  if (typeof value.enabled !== 'boolean') return disable('enabled field is not boolean');
  return value.enabled;
}

/** Decides whether files go to the conversation's Drive instead of into messages. */
export const driveFirstGate = defineGate({
  key: 'tamblo.driveFirst',
  defaultValue: false,
  rule: (payload) => readDriveFirstPayload(payload, createCategoryLogger('Tamblo')),
});
