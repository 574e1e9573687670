import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import Database from 'better-sqlite3';
import { describe, expect, it } from 'vitest';
import { bindSourceRoots } from '#main/lib/system/identity-startup/bind-source-roots.ts';
import {
  readIdentityIsolationFlag,
  resolveIdentityIsolationStartup,
} from '#main/lib/system/identity-startup/isolation-flag.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { isClaimCancellation } from './claim-cancellation.ts';
import type { SelectiveEnvironmentState } from './environment-state.ts';
import { SelectiveEnvironmentStore, type OnCommitted } from './environment-store.ts';
import { resolveSelectiveEnvironmentStartup } from './selective-environment.ts';
import { StageRecorder, type NewStageObservation } from './stage-observations.ts';
import { captureMigrationEvents, recordMigrationInventory } from './telemetry/migration-facts.ts';
import { SelectiveMigrationTelemetryStore } from './telemetry/telemetry-store.ts';
import {
  shouldPreserveSelectiveMigrationExecutable,
  UpdateMigrationGuard,
} from './update-guard.ts';

const always = () => {};
const account = 'a'.repeat(64);

function deviceIn(home = temporaryDirectory()) {
  const source = { userData: path.join(home, 'data'), sdkRoot: path.join(home, '.agent') };
  bindSourceRoots(source);
  /** A store as the next launch would have it. */
  const launch = (onCommitted?: OnCommitted) =>
    new SelectiveEnvironmentStore({
      source,
      assertExclusive: always,
      onCommitted,
      startup: resolveIdentityIsolationStartup(source),
    });
  return { home, source, launch };
}

function accepted(store: SelectiveEnvironmentStore): string {
  return store.accept(always, account).jobId!;
}

function planFor({ sourceId }: SelectiveEnvironmentState, cutoverAt = 1) {
  const identityKey = 'v2:["nuvik","personal","u",null]';
  return {
    version: 2 as const,
    sourceId,
    accountRef: account,
    claimantIdentityKey: identityKey,
    targetDigest: account,
    targetIdentities: [identityKey],
    cutoverAt,
    chats: [{ id: 'chat', identityKey }],
    tasks: [],
  };
}

const kinds = (store: SelectiveEnvironmentStore) => store.read()?.outbox.map(({ kind }) => kind);

describe('moving the shared data of a device', () => {
  it('ends with a launch in the new environment', () => {
    const { source, launch } = deviceIn();
    const store = launch();
    const jobId = accepted(store);
    store.begin(jobId);
    const plan = planFor(store.read()!);
    const digest = store.confirmPlan(plan);
    expect(store.confirmPlan({ ...plan })).toBe(digest);
    expect(() => store.confirmPlan(planFor(store.read()!, 2))).toThrow('SELECTIVE_PLAN_CONFLICT');
    expect(shouldPreserveSelectiveMigrationExecutable(store.read())).toBe(true);
    expect(() => accepted(store)).toThrow('SELECTIVE_ATTEMPT_IN_PROGRESS');
    store.activateDirect(jobId);
    expect(readIdentityIsolationFlag(source.userData)).toBe(jobId);
    expect(store.resolve().mode).toBe('shared');
    expect(() => store.cancelAttempt(jobId)).toThrow('SELECTIVE_ATTEMPT_STALE');
    expect(kinds(store)).toEqual([
      'pending_detected',
      'attempt_accepted',
      'attempt_started',
      'isolated_activated',
    ]);

    const next = launch();
    expect(next.resolve()).toMatchObject({ mode: 'isolated', roots: next.candidate() });
    expect(shouldPreserveSelectiveMigrationExecutable(next.read())).toBe(true);
    next.confirmIsolatedReady(jobId);
    next.confirmIsolatedReady(jobId);
    expect(kinds(next)).toEqual(['isolated_ready']);
    expect(shouldPreserveSelectiveMigrationExecutable(next.read())).toBe(false);
    expect(() => accepted(next)).toThrow('SELECTIVE_DATABASE_ALREADY_PUBLISHED');
    expect(() => next.deferForAccount(account)).toThrow('SELECTIVE_ATTEMPT_IN_PROGRESS');
    expect(() => next.assertSharedReaderCompatible()).toThrow(
      'SELECTIVE_COMPATIBLE_READER_REQUIRED',
    );
  });

  it('can be cancelled until the database is converted', () => {
    const { launch } = deviceIn();
    const store = launch();
    const first = accepted(store);
    store.cancelAttempt(first);
    store.cancelAttempt(first);
    expect(() => store.begin(first)).toThrow('SELECTIVE_USER_CANCELLED');
    expect(store.isMigrationAllowed()).toBe(false);
    store.finishCancelledAttempt(first);

    const second = accepted(store);
    expect(() => store.begin(first)).toThrow('SELECTIVE_ATTEMPT_STALE');
    const { sourceId } = store.read()!;
    store.recordDatabaseCommit(second);
    expect(() => store.cancelAttempt(second)).toThrow('SELECTIVE_ALREADY_ACTIVATED');
    store.recordAttemptFailure(second, 'DISK_FULL', 'copy');
    expect(store.read()).toMatchObject({ status: 'failed', attemptFailureReason: 'DISK_FULL' });

    const third = accepted(store);
    expect([first, second, third]).toEqual(['1', '2', '3']);
    expect(store.read()!.sourceId).not.toBe(sourceId);
    store.recordAttemptFailure(third, 'BROKEN', 'copy', { retryable: false });
    expect(store.currentStatus()).toBe('preparing');
    expect(() => accepted(store)).toThrow('SELECTIVE_ATTEMPT_IN_PROGRESS');
  });

  it('begins only when its authorisation agrees at once', () => {
    const { source, launch } = deviceIn();
    const store = launch();
    const refuse = () => {
      throw new Error('no');
    };
    expect(() => store.accept(refuse)).toThrow('no');
    expect(() => store.accept(async () => {})).toThrow('SELECTIVE_ASYNC_VERIFICATION_NOT_ALLOWED');
    expect(() => store.accept(always, account.toUpperCase())).toThrow('Invalid');
    expect(store.currentStatus()).toBe('pending');
    expect(readdirSync(source.sdkRoot)).toEqual([]);
  });

  it('asks an account later, and says once a day where it stands', () => {
    const { source, launch } = deviceIn();
    const store = launch();
    store.initialize();
    store.deferForAccount('me');
    expect([store.isDeferredForAccount('me'), store.isDeferredForAccount('you')]).toEqual([
      true,
      false,
    ]);
    const directory = path.join(source.userData, 'migration-reminders');
    const [file = ''] = readdirSync(directory);
    writeFileSync(path.join(directory, file), '{"deferredAt":1,"more":1}');
    expect(store.isDeferredForAccount('me')).toBe(false);

    const day = 86_400_000;
    const start = 1_000_000;
    for (const [who, at] of [
      ['me', start],
      ['me', start + day - 1],
      ['me', start + day],
      ['you', start + day],
    ] as const) {
      store.observeAccount(who, at);
    }
    expect(kinds(store)?.filter((kind) => kind === 'status_observed')).toHaveLength(3);
  });

  it('refuses shared data that is no database', () => {
    const { home, source } = deviceIn();
    const resolve = () =>
      resolveSelectiveEnvironmentStartup({ source, home, assertExclusive: always });
    expect(resolve()?.snapshot).toEqual({
      version: 2,
      mode: 'shared',
      sdkDirName: '.agent',
      deviceSdkDirName: '.agent',
    });
    const file = path.join(source.userData, 'data/agents.db');
    mkdirSync(path.dirname(file));
    for (const content of ['', 'x'.repeat(200)]) {
      writeFileSync(file, content);
      expect(resolve).toThrow('SELECTIVE_SOURCE_DATABASE_INVALID');
    }
    writeFileSync(file, '');
    new Database(file).exec('CREATE TABLE a (b)').close();
    expect(resolve()).not.toBeNull();
    expect(() =>
      resolveSelectiveEnvironmentStartup({ source, home: '/other', assertExclusive: always }),
    ).toThrow('SELECTIVE_SDK_ROOT_INVALID');
  });
});

it('keeps facts of every attempt over restarts', () => {
  const { source, launch } = deviceIn();
  const facts = () => new SelectiveMigrationTelemetryStore(source.userData).events();
  const store = launch(captureMigrationEvents);
  const first = accepted(store);
  store.begin(first);
  store.recordAttemptFailure(first, 'DISK_FULL', 'copy', { initiatorUid: 'u1' });
  const second = accepted(store);
  const inventory = { chats: [1, 2], tasks: [], targetIdentities: [1] };
  recordMigrationInventory(source.userData, store.read()!, inventory, [{ bytes: 5 }, { bytes: 7 }]);
  store.activateDirect(second);
  launch(captureMigrationEvents).confirmIsolatedReady(second);

  const find = (outcome: string, job: string) =>
    facts().find((fact) => fact.outcome === outcome && fact.job_id === job);
  expect(find('attempt_started', first)).toMatchObject({ attempt_no: 1, retry_count: 0 });
  expect(find('attempt_failed', first)).toMatchObject({ user_id: 'u1', failure_stage: 'copy' });
  expect(find('attempt_accepted', second)).toMatchObject({ attempt_no: 2, telemetry_schema: 4 });
  expect(find('isolated_ready', second)).toMatchObject({
    attempt_no: 2,
    migration_account_ref: account,
    chat_count: 2,
    source_bytes: 12,
    ready_duration_ms: expect.any(Number),
    activation_to_ready_ms: expect.any(Number),
  });

  const telemetry = new SelectiveMigrationTelemetryStore(source.userData);
  const id = String(facts()[0]!.migration_event_id);
  telemetry.markSubmitted(id, true, 5);
  expect([telemetry.submitted(id, true), telemetry.submitted(id, false)]).toEqual([5, null]);
  expect(telemetry.record({ reason: 'x'.repeat(257) })).toBeNull();
  expect(telemetry.record({ outcome: 'isolated_ready', user_id: 'u', chat: 'text' })).toEqual({
    migration_event_id: expect.any(String),
    outcome: 'isolated_ready',
  });
  const directory = path.join(source.userData, 'diagnostics/migration-telemetry');
  const text = readFileSync(path.join(directory, `${id}.json`), 'utf8');
  writeFileSync(path.join(directory, `${id}.json`), text.replace('{', '{"path":"/home",'));
  expect(telemetry.read(id)).toBeNull();
});

it('never updates the application and migrates its data at the same time', async () => {
  const guard = new UpdateMigrationGuard();
  const release = guard.acquireMigrationPreparation();
  expect(guard.runUpdate(() => 'done', 'skipped')).toBe('skipped');
  release();
  guard.bindAutomaticMigrationState(() => {
    throw new Error('unknown');
  });
  expect(guard.runUpdate(() => 'done', 'skipped', true)).toBe('skipped');
  const update = guard.runUpdate(async () => Promise.reject(new Error('failed')), undefined);
  expect(() => guard.acceptMigration(always)).toThrow('SELECTIVE_UPDATE_IN_PROGRESS');
  await expect(update).rejects.toThrow('failed');
  guard.acceptMigration(always);
  guard.markRestartCommitted();
  expect(() => guard.acquireMigrationPreparation()).toThrow('SELECTIVE_UPDATE_IN_PROGRESS');
});

it('tells a cancellation from a failure', () => {
  const abort = new DOMException('stopped', 'AbortError');
  const stopped = new Error('SELECTIVE_USER_CANCELLED', { cause: abort });
  const cases: [unknown, boolean][] = [
    [stopped, true],
    [new AggregateError([abort, stopped]), true],
    [new AggregateError([abort, new Error('ENOSPC')]), false],
    [new AggregateError([]), false],
    [new Error('SELECTIVE_IO_DRAIN_UNCONFIRMED', { cause: abort }), false],
    ['CLAIM_INTERRUPTED', false],
  ];
  for (const [error, expected] of cases) expect(isClaimCancellation(error)).toBe(expected);
});

it('remembers the last stage that makes sense', () => {
  const recorder = new StageRecorder();
  recorder.record({ stage: 'settings-voice-prepare', phase: 'started', jobId: '1' });
  const unknown = [
    { stage: 'lunch', phase: 'started' },
    { stage: 'backup', phase: 'failed', reason: 'disk 1' },
  ];
  for (const observation of unknown) recorder.record(observation as NewStageObservation);
  expect(recorder.readLatest()).toMatchObject({ stage: 'settings-voice-prepare', seq: 1 });
});
