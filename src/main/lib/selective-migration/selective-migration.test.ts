import { randomUUID } from 'node:crypto';
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import Database from '#platform/system/sqlite.ts';
import { describe, expect, it } from 'vitest';
import { bindSourceRoots } from '#main/lib/system/identity-startup/bind-source-roots.ts';
import { createSelectiveDurability } from '#main/lib/system/identity-startup/durability.ts';
import {
  readIdentityIsolationFlag,
  resolveIdentityIsolationStartup,
} from '#main/lib/system/identity-startup/isolation-flag.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import {
  selectiveCandidateDiagnosticFailure,
  selectiveCandidateFailure,
} from './candidate-failure.ts';
import { isClaimCancellation } from './claim-cancellation.ts';
import type { SelectiveEnvironmentState } from './environment-state.ts';
import { SelectiveEnvironmentStore, type OnCommitted } from './environment-store.ts';
import { resolveSelectiveEnvironmentStartup } from './selective-environment.ts';
import { StageRecorder, type NewStageObservation } from './stage-observations.ts';
import { captureMigrationEvents, recordMigrationInventory } from './telemetry/migration-facts.ts';
import {
  configureMigrationOccurrenceContext,
  installMigrationOccurrenceContext,
  migrationOccurrenceContext,
} from './telemetry/occurrence-context.ts';
import { SelectiveMigrationTelemetryStore } from './telemetry/telemetry-store.ts';
import {
  shouldPreserveSelectiveMigrationExecutable,
  UpdateMigrationGuard,
} from './update-guard.ts';

const always = () => {};
const durability = createSelectiveDurability(always);
const account = 'a'.repeat(64);

function deviceIn(home = temporaryDirectory()) {
  const source = { userData: path.join(home, 'data'), sdkRoot: path.join(home, '.agent') };
  bindSourceRoots(source);
  /** Creates the store as a new launch would. */
  const launch = (onCommitted?: OnCommitted) =>
    new SelectiveEnvironmentStore(
      source,
      durability,
      onCommitted,
      resolveIdentityIsolationStartup(source),
    );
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

describe('a selective migration', () => {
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
    store.recordAttemptFailure(second, 'DISK_FULL', 'copy');
    expect(store.read()).toMatchObject({ status: 'failed', attemptFailureReason: 'DISK_FULL' });

    const third = accepted(store);
    expect([first, second, third]).toEqual(['1', '2', '3']);
    expect(() => store.completeCopy(third)).toThrow('SELECTIVE_ATTEMPT_NOT_READY');
    store.recordDatabaseCommit(third);
    expect(() => store.cancelAttempt(third)).toThrow('SELECTIVE_ALREADY_ACTIVATED');
    store.recordAttemptFailure(third, 'DISK_FULL', 'activate');
    expect(store.currentStatus()).toBe('preparing');
    // The rows are in their accounts, so another attempt would double them.
    expect(() => accepted(store)).toThrow('SELECTIVE_DATABASE_ALREADY_PUBLISHED');

    const next = launch();
    const fourth = accepted(next);
    next.recordAttemptFailure(fourth, 'BROKEN', 'copy', false);
    expect(next.currentStatus()).toBe('preparing');
    expect(() => accepted(next)).toThrow('SELECTIVE_ATTEMPT_IN_PROGRESS');
  });

  it('starts only after a synchronous authorization', () => {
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

  it('remembers a deferral and reports the account status once a day', () => {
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

  it('refuses a shared database file that is not SQLite', () => {
    const { home, source } = deviceIn();
    const { assertExclusive } = durability;
    const resolve = () => resolveSelectiveEnvironmentStartup({ source, home, assertExclusive });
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
    for (const other of ['/other', path.join(source.sdkRoot, 'below')]) {
      expect(() =>
        resolveSelectiveEnvironmentStartup({ source, home: other, assertExclusive }),
      ).toThrow('SELECTIVE_SDK_ROOT_INVALID');
    }
  });
});

it('keeps facts of every attempt over restarts', () => {
  const { source, launch } = deviceIn();
  const facts = () => new SelectiveMigrationTelemetryStore(source.userData).events();
  const store = launch(captureMigrationEvents);
  const first = accepted(store);
  store.begin(first);
  store.recordAttemptFailure(first, 'DISK_FULL', 'copy', true, 'u1');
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

it('records the latest valid stage', () => {
  const recorder = new StageRecorder();
  recorder.record({ stage: 'settings-voice-prepare', phase: 'started', jobId: '1' });
  const unknown = [
    { stage: 'lunch', phase: 'started' },
    { stage: 'backup', phase: 'failed', reason: 'disk 1' },
  ];
  for (const observation of unknown) recorder.record(observation as NewStageObservation);
  expect(recorder.readLatest()).toMatchObject({ stage: 'settings-voice-prepare', seq: 1 });
});

it('hands out copies of its state', () => {
  const store = deviceIn().launch();
  store.initialize();
  store.requireState().status = 'isolated';
  expect(store.currentStatus()).toBe('pending');
});

it('records, lists and marks facts asynchronously', async () => {
  const telemetry = new SelectiveMigrationTelemetryStore(temporaryDirectory());
  const list = async () => {
    const facts = [];
    for await (const fact of telemetry.eventsAsync()) facts.push(fact);
    return facts;
  };
  expect([await list(), await telemetry.directoryRevision()]).toEqual([[], null]);

  const id = randomUUID();
  const fact = { migration_event_id: id, outcome: 'first' };
  const rival = { ...fact, outcome: 'second' };
  const recordings = [telemetry.recordAsync(fact), telemetry.recordAsync(rival)];
  expect(telemetry.record(rival)).toBeNull();
  expect(await Promise.all(recordings)).toEqual([fact, null]);
  expect(await telemetry.recordAsync(rival)).toEqual(fact);

  expect(await telemetry.markSubmittedAsync(id, false, 7)).toBe(true);
  expect(await telemetry.markSubmittedAsync('../outside', false, 7)).toBe(false);
  expect([
    await telemetry.submittedAsync(id, false),
    await telemetry.submittedAsync(id, true),
  ]).toEqual([7, null]);
  writeFileSync(telemetry.path(randomUUID()), JSON.stringify(fact));
  expect(await list()).toEqual([fact]);
  expect(await telemetry.directoryRevision()).toMatch(/^\d+(?::\d+){3}$/);
});

it('reports the version as unknown when it cannot be read', () => {
  configureMigrationOccurrenceContext(() => expect.unreachable());
  expect(migrationOccurrenceContext()).toMatchObject({
    client_version: 'unknown',
    version_context: 'unknown',
  });
  installMigrationOccurrenceContext();
  expect(migrationOccurrenceContext()).toMatchObject({
    app_version: expect.any(String),
    version_context: 'occurrence',
  });
});

const failure = (message: string, code?: string) => Object.assign(new Error(message), { code });
const diskFull = failure('No space left', 'ENOSPC');
const wrapped = (depth: number): Error =>
  depth === 0 ? diskFull : new Error('Outer', { cause: wrapped(depth - 1) });

it.each([
  ['an aggregate', new AggregateError([new Error('Other'), diskFull]), 'DISK_FULL', 'DISK_FULL'],
  ['the 16th cause', wrapped(15), 'DISK_FULL', 'DISK_FULL'],
  ['a deeper cause', wrapped(16), 'UNEXPECTED_ERROR', 'UNEXPECTED_ERROR'],
  [
    'a stalled stat',
    failure('CLAIM_FILE_STAT_TIMEOUT', 'ETIMEDOUT'),
    'TIMEOUT',
    'FILESYSTEM_STAT_TIMEOUT',
  ],
  [
    'a broken link',
    failure('CLAIM_SOURCE_UNSAFE', 'CLAIM_SOURCE_LINK_BROKEN'),
    'SOURCE_UNSAFE',
    'SOURCE_LINK_BROKEN',
  ],
  ['a conflict', failure('SELECTIVE_PLAN_CONFLICT'), 'DATA_CONFLICT', 'PLAN_CONFLICT'],
])('classifies %s', (_what, error, reason, diagnostic) => {
  expect(selectiveCandidateFailure(error)).toBe(reason);
  expect(selectiveCandidateDiagnosticFailure(error)).toBe(diagnostic);
});
