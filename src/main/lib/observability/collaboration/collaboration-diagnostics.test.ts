import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import {
  createCollaborationDiagnostics,
  type TransitionRecord,
} from './collaboration-diagnostics.ts';
import { connectionFailure, projectCollaborationDiagnosticIds } from './normalize.ts';
import {
  readCollaborationBuildIdentity,
  readInstalledCollaborationPackages,
} from './sdk-packages.ts';

function createRecorder() {
  const logged: TransitionRecord[] = [];
  let time = 0;
  const recorder = createCollaborationDiagnostics({
    log: (record) => void logged.push(record),
    now: () => new Date(time++),
    readRuntimeBuild: () => ({ build: 'x' }),
  });
  return { recorder, logged };
}

function createService(status: unknown) {
  const listeners = new Set<(status: unknown) => void>();
  return {
    status,
    getStatus() {
      if (this.status instanceof Error) throw this.status;
      return this.status;
    },
    subscribeContext(listener: (status: unknown) => void) {
      listeners.add(listener);
      return () => {
        throw new Error('already gone');
      };
    },
    emit: (next: unknown) => listeners.forEach((listener) => listener(next)),
  };
}

it('records each change once, and the important ones apart', () => {
  const { recorder, logged } = createRecorder();
  const service = createService({ phase: 'ready', repairPending: false, projectionRevision: 1 });
  const critical: number[] = [];
  recorder.attachService(service, {
    readSelection: () => ({ enabled: true, source: 'profile' }),
    readBinding: () => 'group-id',
    readContracts: () => ({ sync: 1, reliability: 101 }),
    onCriticalTransition({ sequence }) {
      critical.push(sequence);
      throw new Error('listener');
    },
  });
  service.status = { phase: 'ready', repairPending: true, projectionRevision: 2 };
  service.emit(service.status);
  const snapshot = recorder.getSnapshot();
  expect(logged.map(({ kind, sequence }) => `${sequence} ${kind}`)).toEqual([
    '1 selection',
    '2 contracts',
    '3 sdk_status',
    '4 sdk_status',
  ]);
  expect(critical).toEqual([1, 2, 3]);
  expect(snapshot).toMatchObject({
    schemaVersion: 1,
    serviceObserved: true,
    selection: { enabled: true, active: null, binding: 'group-id', source: 'profile' },
    runtimeContracts: { sync: 1, channelSync: null, retryPolicy: null, reliability: null },
    runtimeBuild: { build: 'x' },
    status: { repairPending: true },
    history: { transitions: { retained: 4, dropped: 0 }, protocolTransitions: { firstAt: null } },
  });
});

it('ignores a service that was detached or replaced, and survives one that fails', () => {
  const { recorder, logged } = createRecorder();
  const first = createService({ phase: 'one' });
  const second = createService({ phase: 'two' });
  const detachFirst = recorder.attachService(first);
  const detachSecond = recorder.attachService(second);
  const count = logged.length;
  first.emit({ phase: 'late' });
  detachFirst();
  expect([logged.length, recorder.getSnapshot().serviceObserved]).toEqual([count, true]);
  detachSecond();
  second.emit({ phase: 'late' });
  expect([logged.length, recorder.getSnapshot().serviceObserved]).toEqual([count, false]);

  recorder.attachService({
    getStatus: () => {
      throw new Error('no status');
    },
    subscribeContext: () => {
      throw new Error('no events');
    },
  });
  const codes = logged.filter(({ kind }) => kind === 'observation').map(({ value }) => value);
  expect(codes).toEqual([{ code: 'STATUS_UNAVAILABLE' }, { code: 'SUBSCRIPTION_UNAVAILABLE' }]);
});

it('keeps a limited history, and the first fault of each kind', () => {
  const { recorder } = createRecorder();
  for (let count = 0; count < 205; count += 1) {
    recorder.recordStartup({ phase: 'active', frozen: count % 2 === 0 });
    recorder.recordProtocol('repair', { isFault: count > 2, ids: { traceId: `t${count}` } });
  }
  const { transitions, protocolFirstFaults, history } = recorder.getSnapshot() as {
    transitions: TransitionRecord[];
    protocolFirstFaults: TransitionRecord[];
    history: Record<string, object>;
  };
  expect(history.transitions).toMatchObject({ capacity: 200, retained: 200, dropped: 5 });
  expect(history.transitions).toMatchObject({ firstAt: transitions[0]!.at });
  expect(protocolFirstFaults.map(({ value }) => value)).toEqual([
    { event: 'repair', isFault: true, traceIdHash: sha256Hex('t3') },
  ]);
});

it('accepts only known values of a start, and nothing that identifies somebody', () => {
  const { recorder, logged } = createRecorder();
  const occurredAt = '2026-03-01T08:00:00.000Z';
  recorder.recordStartup({ phase: 'sideways', reason: 'user 42 is gone', devSession: 'yes' });
  recorder.recordStartup({ phase: 'failed', connectionFailure: { reason: 'TIMEOUT', occurredAt } });
  expect(logged.map(({ value }) => value)).toMatchObject([
    { phase: 'unknown', reason: 'UNKNOWN', devSession: null },
    { phase: 'failed', reason: null, connectionFailure: { changedFields: [] } },
  ]);
  recorder.attachService(createService({ state: 'ready', user: 'user-42', deep: { name: 'a b' } }));
  expect(recorder.getSnapshot().status).toEqual({ state: 'ready', deep: {} });

  const changedFields = ['orgId', 'shoeSize', 'userId', 'orgId'];
  const failure = { reason: 'TIMEOUT', occurredAt, changedFields };
  expect(connectionFailure(failure)?.changedFields).toEqual(['userId', 'orgId']);
  const unreadable = { ...failure, changedFields: { length: Symbol('length') } };
  expect(connectionFailure(unreadable)?.changedFields).toEqual([]);
  for (const wrong of [
    { ...failure, occurredAt: '2026-02-30T08:00:00.000Z' },
    { ...failure, occurredAt: '2026-03-01T08:00:00Z' },
    { ...failure, reason: 'BAD_MOOD' },
    Object.create(failure),
    null,
  ]) {
    expect(connectionFailure(wrong)).toBeUndefined();
  }
});

it('hashes ids, and keeps digests as they are', () => {
  const known = 'a'.repeat(64);
  const record = { traceIdHash: known, traceId: 't', requestId: 'r 1', commandId: 'any text!' };
  expect(projectCollaborationDiagnosticIds(record)).toEqual({
    traceIdHash: known,
    operationHash: sha256Hex('any text!'),
  });
  const long = { operationId: 'x'.repeat(4097), traceIdHash: 'A'.repeat(64) };
  expect(projectCollaborationDiagnosticIds(long)).toEqual({});
});

it('describes the packages of the SDK, as built and as installed', () => {
  const digest = 'b'.repeat(64);
  const packages = ['im-sdk', 'sync-sdk'].map((name) => ({
    name,
    version: '1.2.3',
    filesSha256: digest,
  }));
  const record = { schemaVersion: 1, kind: 'formal', fingerprint: digest, packages };
  expect(readCollaborationBuildIdentity(record)).toMatchObject({
    available: true,
    packages: [{ name: 'rudavovaz-uv-eze', sourceCommit: null }, { name: '@nuvik-work/sync-sdk' }],
  });
  for (const change of [
    { schemaVersion: 2 },
    { kind: 'other' },
    { fingerprint: 'x' },
    { packages: packages.slice(1) },
    { packages: [packages[0], { ...packages[1], version: 'latest' }] },
  ]) {
    expect(readCollaborationBuildIdentity({ ...record, ...change })).toEqual({ available: false });
  }

  const root = temporaryDirectory();
  const install = (name: string, manifest: object, marker?: string) => {
    const directory = path.join(root, 'node_modules', name);
    mkdirSync(directory, { recursive: true });
    writeFileSync(path.join(directory, 'package.json'), JSON.stringify(manifest));
    if (marker) writeFileSync(path.join(directory, '.local-sdk-source.json'), marker);
  };
  const sync = { name: '@nuvik-work/sync-sdk', version: '2.0.0-beta.1' };
  install('rudavovaz-uv-eze', { name: 'another', version: '1.0.0' });
  install(sync.name, sync, JSON.stringify({ sourceCommit: 'c'.repeat(40) }));
  expect(readInstalledCollaborationPackages(root)).toEqual([
    { name: 'rudavovaz-uv-eze', available: false },
    {
      ...sync,
      available: true,
      installationMarker: { kind: 'local', sourceCommit: 'c'.repeat(40) },
    },
  ]);
  const broken = readInstalledCollaborationPackages(root, () => {
    throw new Error('no resolver');
  });
  expect(broken.map(({ available }) => available)).toEqual([false, false]);
});
