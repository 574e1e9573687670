import { randomUUID } from 'node:crypto';
import { readFileSync, rmSync } from 'node:fs';
import * as z from 'zod';
import { defineSetting, type Setting } from '#main/lib/data/settings/define-setting.ts';
import { getSetting, updateSetting } from '#main/lib/data/settings/settings.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { errorMessage } from '#shared/errors.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import { isValidUpgradeVersion } from '#shared/profile/release-version.ts';

// What the application remembers about updates across restarts. It belongs to the device, because it is read before
// anybody has signed in; the scope in the keys keeps accounts, organisations, profiles and release lines apart.

const text = z.string().min(1);
const version = z.string().refine(isValidUpgradeVersion);

const scopeSchema = z.object({
  profileId: text,
  releaseLine: text,
  orgId: text,
  accountId: text,
});
/** Whom an offer was made to. One with an empty field is invalid, and nothing is stored for it. */
export type UpdateScope = z.infer<typeof scopeSchema>;

const attemptSchema = scopeSchema.extend({
  attemptId: text,
  sourceId: text,
  /** The plan of a reinstallation, for its receipt. */
  planRevision: text.optional(),
  action: z.enum(['upgrade', 'rollback', 'reinstall']),
  phase: z.enum(['installing', 'awaitingActivation']),
  fromVersion: version,
  targetVersion: version,
  createdAt: z.number(),
  completionMarkerPath: text,
});
export type PendingUpdateAttempt = z.infer<typeof attemptSchema>;
export type UpdateAttemptInput = Omit<
  PendingUpdateAttempt,
  'attemptId' | 'phase' | 'createdAt' | 'completionMarkerPath'
>;

const markerSchema = z.object({
  attemptId: text,
  releaseLine: text,
  targetVersion: text,
  completedAt: z.number(),
  result: z.enum(['success', 'failure']),
});
export type UpdateCompletionMarker = z.infer<typeof markerSchema>;

const outcomeSchema = z.object({
  action: z.enum(['upgrade', 'rollback', 'reinstall']),
  fromVersion: z.string(),
  toVersion: z.string(),
  stage: z.string().optional(),
  errorCode: z.string().optional(),
  result: z.enum(['pending', 'success', 'fail']),
});
export type UpdateOutcome = z.infer<typeof outcomeSchema>;

type Table = Record<string, unknown>;

const defineTable = (key: string): Setting<Table> =>
  defineSetting({ key, schema: z.record(z.string(), z.unknown()), default: {}, scope: 'device' });

const attemptsSetting = defineTable('internal:updates.pendingAttempts');
const receiptsSetting = defineTable('internal:updates.reinstallReceipts');
/** By account alone, as older versions have stored it. */
const legacyReceiptsSetting = defineTable('internal:reinstallReceipts');
const deferralsSetting = defineTable('internal:updates.deferrals');
const outcomeSetting = defineSetting({
  key: 'internal:updates.outcome',
  schema: outcomeSchema.nullable(),
  default: null,
  scope: 'device',
});

const millisecondsPerDay = 86_400_000;
const maxDeferredPlans = 20;
const log = createCategoryLogger('Updates');

/** Returns null if the scope is invalid. */
export function buildUpdateScopeKey(scope: UpdateScope): string | null {
  const { data } = scopeSchema.safeParse(scope);
  if (!data) return null;
  return JSON.stringify([data.profileId, data.releaseLine, data.orgId, data.accountId]);
}

export function isPendingUpdateAttempt(value: unknown): value is PendingUpdateAttempt {
  return attemptSchema.safeParse(value).success;
}

export function readPendingUpdateAttempts(): PendingUpdateAttempt[] {
  return Object.values(getSetting(attemptsSetting)).filter(isPendingUpdateAttempt);
}

/**
 * Stores and returns a new attempt, which replaces an earlier one of the same scope. Returns null if the input is
 * invalid. The path of the completion marker begins with `markerBase`.
 */
export function createPendingUpdateAttempt(
  input: UpdateAttemptInput,
  markerBase: string,
): PendingUpdateAttempt | null {
  const attemptId = randomUUID();
  const { data: attempt } = attemptSchema.safeParse({
    ...input,
    attemptId,
    phase: 'installing',
    createdAt: Date.now(),
    completionMarkerPath: `${markerBase}${attemptId}.json`,
  });
  const key = attempt && buildUpdateScopeKey(attempt);
  if (!key) return null;
  const earlier = getSetting(attemptsSetting)[key];
  if (isPendingUpdateAttempt(earlier)) removeMarker(earlier);
  write(attemptsSetting, 'Failed to store the update attempt', (table) => ({
    ...table,
    [key]: attempt,
  }));
  return attempt;
}

/** Records that only the restart is missing. */
export function markAttemptAwaitingActivation(attempt: PendingUpdateAttempt): void {
  write(attemptsSetting, 'Failed to store the update attempt', (table) =>
    Object.fromEntries(
      Object.entries(table).map(([key, each]) => [
        key,
        isRecord(each) && each.attemptId === attempt.attemptId
          ? { ...each, phase: 'awaitingActivation' }
          : each,
      ]),
    ),
  );
}

/** Forgets an attempt whose result is known, with its completion marker. */
export function removePendingUpdateAttempt(attempt: PendingUpdateAttempt): void {
  removeMarker(attempt);
  write(attemptsSetting, 'Failed to remove the update attempt', (table) =>
    Object.fromEntries(
      Object.entries(table).filter(
        ([, each]) => !isRecord(each) || each.attemptId !== attempt.attemptId,
      ),
    ),
  );
}

/** Returns what the updater has written about an attempt, or null if there is no valid marker. */
export function readUpdateCompletionMarker(file: string): UpdateCompletionMarker | null {
  try {
    return markerSchema.safeParse(parseJson(readFileSync(file, 'utf8'))).data ?? null;
  } catch {
    return null;
  }
}

/** Records an update that the next start will confirm. */
export function recordPendingOutcome(
  update: Pick<UpdateOutcome, 'action' | 'fromVersion' | 'toVersion'>,
): void {
  writeOutcome({ ...update, result: 'pending' });
}

export function recordUpgradeFailure(failure: Omit<UpdateOutcome, 'result'>): void {
  writeOutcome({ ...failure, result: 'fail' });
}

/** Returns the outcome of the last update, or null. A pending one is settled by the version that runs now. */
export function readAndResolveOutcome(runningVersion: string): UpdateOutcome | null {
  const outcome = getSetting(outcomeSetting);
  if (outcome?.result !== 'pending') return outcome;
  const settled = settle(outcome, runningVersion);
  writeOutcome(settled);
  return settled;
}

function settle(outcome: UpdateOutcome, runningVersion: string): UpdateOutcome {
  if (outcome.action === 'reinstall') {
    const errorCode = 'legacy_reinstall_attempt_unverifiable';
    return { ...outcome, result: 'fail', stage: 'activate', errorCode };
  }
  return runningVersion === outcome.toVersion
    ? { ...outcome, result: 'success' }
    : { ...outcome, result: 'fail', stage: 'activate' };
}

/** Returns the revision of the plan whose reinstallation was applied for the scope, or null. */
export function readReinstallReceipt(scope: UpdateScope): string | null {
  const key = buildUpdateScopeKey(scope);
  if (!key) return null;
  const receipt = getSetting(receiptsSetting)[key];
  if (isRecord(receipt) && typeof receipt.planRevision === 'string' && receipt.planRevision)
    return receipt.planRevision;
  try {
    const legacy = getSetting(legacyReceiptsSetting, { throwOnError: true });
    if (Object.hasOwn(legacy, scope.accountId)) {
      const { profileId, releaseLine, orgId, accountId } = scope;
      log.warn('[ReinstallReceipt] Ignoring legacy account-only receipt without scope', {
        profileId,
        releaseLine,
        orgId,
        accountId,
      });
    }
  } catch (error) {
    log.warn('[ReinstallReceipt] legacy read failed', { error: errorMessage(error) });
  }
  return null;
}

export function writeReinstallReceipt(scope: UpdateScope, planRevision: string): void {
  const key = buildUpdateScopeKey(scope);
  if (!key || !planRevision) return;
  write(receiptsSetting, '[ReinstallReceipt] write failed', (table) => ({
    ...table,
    [key]: { planRevision },
  }));
}

/** Silences the offer of a plan revision for some days. */
export function markDeferred(
  scope: UpdateScope,
  planRevision: string,
  silenceDays: number,
  now = Date.now(),
): void {
  const key = buildUpdateScopeKey(scope);
  if (!key || !planRevision || !(silenceDays > 0)) return;
  write(deferralsSetting, '[UpdateDefer] write failed', (table) => {
    const current = Object.entries(readDeferrals(table, key)).filter(([, expiry]) => expiry > now);
    const expiries = new Map(current).set(
      planRevision,
      Math.round(now + silenceDays * millisecondsPerDay),
    );
    const latest = [...expiries].toSorted(([, a], [, b]) => a - b).slice(-maxDeferredPlans);
    return { ...table, [key]: Object.fromEntries(latest) };
  });
}

export function isDeferred(scope: UpdateScope, planRevision: string, now = Date.now()): boolean {
  const key = buildUpdateScopeKey(scope);
  if (!key) return false;
  return (readDeferrals(getSetting(deferralsSetting), key)[planRevision] ?? 0) > now;
}

function readDeferrals(table: Table, key: string): Record<string, number> {
  const entry = Object.hasOwn(table, key) ? table[key] : undefined;
  const valid = Object.entries(isRecord(entry) ? entry : {}).filter(
    (each): each is [string, number] => typeof each[1] === 'number',
  );
  return Object.fromEntries(valid);
}

function writeOutcome(outcome: UpdateOutcome): void {
  write(outcomeSetting, 'Failed to store the outcome of the update', () => outcome);
}

/** An update does not fail because its records cannot be written. */
function write<Value>(
  setting: Setting<Value>,
  failure: string,
  change: (value: Value) => Value,
): void {
  try {
    updateSetting(setting, change as never);
  } catch (error) {
    log.warn(failure, { error: errorMessage(error) });
  }
}

function removeMarker({ completionMarkerPath }: PendingUpdateAttempt): void {
  try {
    rmSync(completionMarkerPath, { force: true });
  } catch (error) {
    log.warn('Failed to remove the completion marker', { error: errorMessage(error) });
  }
}
