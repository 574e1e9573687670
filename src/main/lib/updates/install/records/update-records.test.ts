import { existsSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { beforeEach, describe, expect, it } from 'vitest';
import { openTestDatabase } from '#test/database.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import {
  createPendingUpdateAttempt,
  isDeferred,
  markAttemptAwaitingActivation,
  markDeferred,
  readAndResolveOutcome,
  readPendingUpdateAttempts,
  readReinstallReceipt,
  readUpdateCompletionMarker,
  recordPendingOutcome,
  recordUpgradeFailure,
  removePendingUpdateAttempt,
  writeReinstallReceipt,
} from './update-records.ts';

const scope = { profileId: 'default', releaseLine: 'public', orgId: 'org', accountId: 'me' };
const other = { ...scope, accountId: 'other' };
const day = 86_400_000;

beforeEach(() => void openTestDatabase());

describe('a pending attempt', () => {
  const input = {
    ...scope,
    sourceId: 'clientupgrade',
    action: 'upgrade',
    fromVersion: '1.0.0',
    targetVersion: '1.0.1',
  } as const;

  it('replaces the one of its scope together with its marker', () => {
    const base = path.join(temporaryDirectory(), 'marker-');
    const first = createPendingUpdateAttempt(input, base)!;
    writeFileSync(first.completionMarkerPath, '{}');
    createPendingUpdateAttempt({ ...input, ...other }, base);
    const second = createPendingUpdateAttempt({ ...input, targetVersion: '1.0.2' }, base)!;
    expect(existsSync(first.completionMarkerPath)).toBe(false);
    expect(readPendingUpdateAttempts().map(({ targetVersion }) => targetVersion)).toEqual(
      expect.arrayContaining(['1.0.1', '1.0.2']),
    );
    markAttemptAwaitingActivation(second);
    expect(readPendingUpdateAttempts()).toContainEqual({ ...second, phase: 'awaitingActivation' });
    removePendingUpdateAttempt(second);
    expect(readPendingUpdateAttempts()).toMatchObject([other]);
  });

  it.each([{ sourceId: '' }, { targetVersion: '' }, { orgId: '' }])(
    'is not created with %o',
    (change) => {
      expect(createPendingUpdateAttempt({ ...input, ...change }, '/x')).toBeNull();
      expect(readPendingUpdateAttempts()).toEqual([]);
    },
  );

  it('is answered only by a valid marker', () => {
    const file = path.join(temporaryDirectory(), 'marker.json');
    const marker = {
      attemptId: 'a',
      releaseLine: 'public',
      targetVersion: '1.0.1',
      completedAt: 1,
      result: 'success',
    };
    expect(readUpdateCompletionMarker(file)).toBeNull();
    writeFileSync(file, JSON.stringify(marker));
    expect(readUpdateCompletionMarker(file)).toEqual(marker);
    writeFileSync(file, JSON.stringify({ ...marker, result: 'ok' }));
    expect(readUpdateCompletionMarker(file)).toBeNull();
  });
});

it.each([
  ['upgrade', '1.0.1', { result: 'success' }],
  ['upgrade', '1.0.0', { result: 'fail', stage: 'activate' }],
  ['reinstall', '1.0.1', { result: 'fail', errorCode: 'legacy_reinstall_attempt_unverifiable' }],
] as const)('an %s is settled by the running version %s', (action, running, outcome) => {
  expect(readAndResolveOutcome(running)).toBeNull();
  recordPendingOutcome({ action, fromVersion: '1.0.0', toVersion: '1.0.1' });
  expect(readAndResolveOutcome(running)).toMatchObject(outcome);
  // It is settled once, whatever runs later.
  expect(readAndResolveOutcome('2.0.0')).toMatchObject(outcome);
  const failure = { action, fromVersion: '1', toVersion: '2', stage: 'install', errorCode: 'x' };
  recordUpgradeFailure(failure);
  expect(readAndResolveOutcome('2')).toEqual({ ...failure, result: 'fail' });
});

it('keeps receipts apart by scope', () => {
  writeReinstallReceipt(scope, 'plan-1');
  expect([scope, other, { ...scope, orgId: '' }].map(readReinstallReceipt)).toEqual([
    'plan-1',
    null,
    null,
  ]);
});

it('defers an offer for some days, and remembers twenty of them', () => {
  markDeferred(scope, 'zero', 0, 0);
  markDeferred(scope, 'soon', 1, 0);
  expect(isDeferred(scope, 'zero', 0)).toBe(false);
  expect([day - 1, day].map((now) => isDeferred(scope, 'soon', now))).toEqual([true, false]);
  expect(isDeferred(other, 'soon', 0)).toBe(false);
  for (let plan = 2; plan <= 21; plan += 1) markDeferred(scope, `plan-${plan}`, plan, 0);
  expect(['soon', 'plan-2', 'plan-21'].map((plan) => isDeferred(scope, plan, 0))).toEqual([
    false,
    true,
    true,
  ]);
});
