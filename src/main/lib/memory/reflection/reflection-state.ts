import * as z from 'zod';
import { defineSetting } from '#main/lib/data/settings/define-setting.ts';
import { getSetting, updateSetting } from '#main/lib/data/settings/settings.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import type { MemoryTarget } from '#shared/memory/memory-records.ts';
import { joinEntries } from '../store/entry-text.ts';

const targetSchema = z.object({ reflectedAt: z.number(), digest: z.string() });

const stateSetting = defineSetting({
  key: 'internal:memoryReflection',
  schema: z.object({
    memory: targetSchema.optional(),
    user: targetSchema.optional(),
    /** True while a reflection changes the files. */
    isRunning: z.boolean(),
  }),
  default: { isRunning: false },
  scope: 'identity',
});

/** Returns when the target was last tidied, and whether it has changed since. */
export function readReflectionState(
  target: MemoryTarget,
  entries: readonly string[],
  now: number,
): { elapsedMs: number; hasChanged: boolean } {
  const last = getSetting(stateSetting)[target];
  if (last) {
    // While the computer's date was wrong, the last time may have been stored as one in the future.
    const elapsedMs = Math.abs(now - last.reflectedAt);
    return { elapsedMs, hasChanged: last.digest !== digest(entries) };
  }
  // The time counts from the first entry, or a new user's first memory would be tidied at once.
  if (entries.length > 0) saveReflection(target, [], now);
  return { elapsedMs: 0, hasChanged: false };
}

export function saveReflection(
  target: MemoryTarget,
  entries: readonly string[],
  now = Date.now(),
): void {
  updateSetting(stateSetting, (state) => ({
    ...state,
    [target]: { reflectedAt: now, digest: digest(entries) },
  }));
}

export function isReflectionMarkedRunning(): boolean {
  return getSetting(stateSetting).isRunning;
}

export function markReflectionRunning(isRunning: boolean): void {
  updateSetting(stateSetting, (state) => ({ ...state, isRunning }));
}

function digest(entries: readonly string[]): string {
  return sha256Hex(joinEntries(entries));
}
