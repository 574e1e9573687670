import { eq } from 'drizzle-orm';
import { expect, onTestFinished, test } from 'vitest';
import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import { runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { archiveChatsBatch } from '#main/lib/data/chats/archive-chats.ts';
import { forkLineage } from '#main/lib/data/chats/fork-lineage.ts';
import { chats, subChats } from '#main/lib/data/chats/schema.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import type { RunProgram } from '#main/lib/system/run-program.ts';
import { OneShot } from '#shared/async/one-shot.ts';
import { silentLogger } from '#shared/logger.ts';
import { createTestConversation } from '#test/conversation.ts';
import { openTestDatabase } from '#test/database.ts';
import { followTestIdentity, runWithTestIdentity, testIdentityScope } from '#test/identity.ts';
import type { LocalInferenceProductService, RuntimeSnapshot } from '../workflow/types.ts';
import { acceptLocalModelContinuationResult } from './continuation.ts';
import { LocalModelRuntime } from './local-model-runtime.ts';
import { LocalModelSessions } from './local-model-sessions.ts';
import { isWindowsLocalModelRegistryEnabled } from './preview-switch.ts';
import { writeContinuation } from './session-records.ts';

function createDevice() {
  openTestDatabase();
  const device = {
    now: Date.now(),
    modelId: 'model-1',
    phase: 'stopped' as RuntimeSnapshot['phase'],
    stops: [] as string[],
    stop: async (): Promise<void> => {},
    restore: async (_check: () => void): Promise<void> => void (device.phase = 'ready'),
    isRegistered: true,
  };
  const product: LocalInferenceProductService = {
    getModelId: () => device.modelId,
    getRuntimeSnapshot: () => ({ phase: device.phase }),
    getState: () => ({ phase: 'idle', selected: true, updatedAt: 0 }),
    async restoreInstalledRuntime(check) {
      await device.restore(check);
      return { phase: device.phase };
    },
    dispose: async () => {},
  };
  const getProduct = () => (device.isRegistered ? product : undefined);
  const model = { displayName: 'Newest', manifestVersion: '1', isReasoning: false };
  const limits = { contextWindow: 1000, maxOutputTokens: 100 };
  const sessions = new LocalModelSessions({
    getProduct,
    getModelBridge: () => ({
      getModelDescriptor: () => ({
        ...model,
        ...limits,
        modelId: device.modelId,
        enabled: true,
        ready: true,
      }),
    }),
    getStopSession: () =>
      getProduct() &&
      (async (subChatId) => {
        device.stops.push(subChatId);
        await device.stop();
      }),
    now: () => device.now,
    log: silentLogger,
  });
  return { device, sessions, runtime: new LocalModelRuntime({ getProduct, sessions }) };
}

function createLocalConversation(options: Parameters<typeof createTestConversation>[0] = {}) {
  const conversation = createTestConversation(options);
  const route = {
    version: 2,
    modeKey: 'local-inference',
    harness: 'opencode',
    modelId: 'model-1',
    apiProtocol: 'openai',
    limits: {},
    catalogVersion: '1',
    catalogScopeId: 'scope',
    routeSource: 'server',
    catalogSource: 'local-inference',
    resolvedAt: new Date().toISOString(),
  };
  writeExt(conversation.subChatId, { modelExecutionRouteV2: route, mine: 1 });
  return conversation;
}

const writeExt = (id: string, ext: object) =>
  getDatabase()
    .update(subChats)
    .set({ ext: JSON.stringify({ ...readExt(id), ...ext }) })
    .where(eq(subChats.id, id))
    .run();

function readExt(id: string): Record<string, unknown> {
  const row = getDatabase().select().from(subChats).where(eq(subChats.id, id)).get();
  return JSON.parse(row?.ext ?? '{}');
}

test('one conversation holds the model until its session has ended', async () => {
  const { device, sessions } = createDevice();
  const first = createLocalConversation({ name: 'First' });
  const second = createLocalConversation();
  const cloud = createTestConversation();
  await runWithTestIdentity(async () => {
    expect(sessions.claimLocalModelSession(cloud.subChatId)).toBe(false);
    expect(sessions.claimLocalModelSession(first.subChatId)).toBe(true);
    const claimed = readExt(first.subChatId);
    expect(claimed).toMatchObject({
      mine: 1,
      localModelSession: { phase: 'active', startedAt: new Date(device.now).toISOString() },
    });
    device.now += 1000;
    sessions.claimLocalModelSession(first.subChatId);
    expect(readExt(first.subChatId)).toEqual(claimed);
    expect(() => sessions.claimLocalModelSession(second.subChatId)).toThrow(
      'LOCAL_MODEL_SESSION_OCCUPIED',
    );
    expect(sessions.readSnapshot(second.subChatId)).toMatchObject({
      local: true,
      state: null,
      owner: { ...first, name: 'First' },
    });
    expect(sessions.readSnapshot(cloud.subChatId, { localOnly: true })).toMatchObject({
      local: false,
      owner: null,
      occupancyChecked: false,
    });

    // A running turn is stopped, and waited for.
    let release = (): void => {};
    const stopped = new Promise<void>((resolve) => {
      release = sessions.trackLocalModelSessionExecution(first.subChatId, resolve);
    });
    const endings = [1, 2].map(() => sessions.endLocalModelSession(first.subChatId));
    await stopped;
    expect(readExt(first.subChatId)).toMatchObject({ localModelSession: { phase: 'ending' } });
    release();
    await Promise.all(endings);
    await sessions.endLocalModelSession(first.subChatId);
    expect(device.stops).toEqual([first.subChatId]);
    expect(() => sessions.claimLocalModelSession(first.subChatId)).toThrow(
      'LOCAL_MODEL_SESSION_ENDED',
    );
    expect(sessions.claimLocalModelSession(second.subChatId)).toBe(true);
  });
  runWithTestIdentity(() => {
    const snapshot = { occupiedByOtherIdentity: true, owner: null };
    expect(sessions.readSnapshot()).toMatchObject(snapshot);
  }, 'stranger');
});

test('a session whose server does not stop stays occupied, and can be ended again', async () => {
  const { device, sessions } = createDevice();
  const { chatId, subChatId } = createLocalConversation();
  const other = createLocalConversation();
  await runWithTestIdentity(async () => {
    sessions.claimLocalModelSession(subChatId);
    device.stop = () => Promise.reject(new Error('It hangs'));
    archiveChatsBatch([chatId]);
    expect(await sessions.settleLocalModelChatSessions(chatId)).toEqual([subChatId]);
    device.now += 29_000;
    expect(sessions.readSnapshot(subChatId).endingOverdue).toBe(false);
    device.now += 1000;
    expect(sessions.readSnapshot(subChatId).endingOverdue).toBe(true);
    expect(() => sessions.claimLocalModelSession(other.subChatId)).toThrow(
      'LOCAL_MODEL_SESSION_OCCUPIED',
    );
    device.stop = async () => {};
    expect(await sessions.settleLocalModelChatSessions(chatId)).toEqual([]);
    // It has never had the model, so nothing stops the server that another conversation uses.
    sessions.claimLocalModelSession(other.subChatId);
    const unused = createLocalConversation();
    await sessions.endLocalModelSession(unused.subChatId);
    expect(device.stops).toEqual([subChatId, subChatId]);
  });
});

test('a session ends even if its user signs out meanwhile', async () => {
  const { device, sessions } = createDevice();
  const { subChatId } = createLocalConversation();
  const serverStopped = new OneShot();
  device.stop = () => serverStopped.promise;
  let scope = testIdentityScope('owner');
  onTestFinished(followTestIdentity(() => scope));
  const ending = runWithChatIdentityScope(scope, () => {
    sessions.claimLocalModelSession(subChatId);
    return sessions.endLocalModelSession(subChatId);
  });
  scope = testIdentityScope('next');
  serverStopped.resolve();
  await ending;
  runWithChatIdentityScope(scope, () =>
    expect(sessions.readSnapshot().occupiedByOtherIdentity).toBe(false),
  );
});

test('a session that was ending when the application ended is over', () => {
  const { sessions } = createDevice();
  const { subChatId } = createLocalConversation();
  const other = createLocalConversation();
  const endingStartedAt = new Date(performance.timeOrigin - 1000).toISOString();
  writeExt(subChatId, { localModelSession: { phase: 'ending', endingStartedAt } });
  runWithTestIdentity(() => {
    expect(sessions.readSnapshot(subChatId)).toMatchObject({ state: { phase: 'ended' } });
    expect(sessions.claimLocalModelSession(other.subChatId)).toBe(true);
  });
});

test('a session whose task was put away before a crash is over', () => {
  const { sessions } = createDevice();
  const { chatId, subChatId } = createLocalConversation();
  const other = createLocalConversation();
  const putAway = (archivedAt: Date | null) =>
    getDatabase().update(chats).set({ archivedAt }).where(eq(chats.id, chatId)).run();
  runWithTestIdentity(() => {
    sessions.claimLocalModelSession(subChatId);
    // The server still runs until the session of a task that was archived just now has ended.
    putAway(new Date(performance.timeOrigin + 60_000));
    expect(sessions.readSnapshot(other.subChatId)).toMatchObject({ owner: { subChatId } });
    putAway(new Date(performance.timeOrigin - 2000));
    expect(sessions.claimLocalModelSession(other.subChatId)).toBe(true);
    putAway(null);
    expect(sessions.readSnapshot(subChatId)).toMatchObject({
      state: { phase: 'ended' },
      owner: { subChatId: other.subChatId },
    });
  });
});

test('a turn waits for the server, and never goes on without it', async () => {
  const { device, runtime } = createDevice();
  const { subChatId } = createLocalConversation();
  const wait = (signal = new AbortController().signal) =>
    runWithTestIdentity(() => runtime.waitForLocalModelSessionRuntime(subChatId, signal));
  const unavailable = { code: 'MODEL_CONNECTION_UNAVAILABLE' };
  await expect(wait()).resolves.toBeUndefined();
  expect(readExt(subChatId)).toMatchObject({ localModelSession: { phase: 'active' } });

  device.restore = async () => void (device.phase = 'failed');
  await expect(wait()).rejects.toMatchObject(unavailable);
  device.modelId = 'model-2';
  const cause = 'LOCAL_MODEL_SESSION_MODEL_MISMATCH';
  await expect(wait()).rejects.toMatchObject({ ...unavailable, cause });
  device.isRegistered = false;
  await expect(wait()).rejects.toMatchObject({
    ...unavailable,
    cause: 'LOCAL_RUNTIME_UNAVAILABLE',
  });

  Object.assign(device, { modelId: 'model-1', isRegistered: true, phase: 'stopped' });
  const stop = new AbortController();
  device.restore = () => new Promise(() => stop.abort(new Error('Stopped')));
  await expect(wait(stop.signal)).rejects.toThrow('Stopped');
});

test('the start for a new task goes on while its first message takes the model', async () => {
  const { device, sessions, runtime } = createDevice();
  const { subChatId } = createLocalConversation();
  await runWithTestIdentity(async () => {
    device.restore = async (check) => {
      sessions.claimLocalModelSession(subChatId);
      check();
      device.phase = 'ready';
    };
    expect(await runtime.ensureLocalModelHomeRuntime()).toEqual({ phase: 'ready' });
    expect(await runtime.ensureLocalModelHomeRuntime()).toEqual({
      phase: 'unavailable',
      errorCode: 'LOCAL_MODEL_SESSION_OCCUPIED',
    });
  });
});

test('a start that another identity has left behind is tried once more', async () => {
  const { device, runtime } = createDevice();
  const { subChatId } = createLocalConversation();
  const ensure = () =>
    runWithTestIdentity(() =>
      runtime.ensureLocalModelSessionRuntime(subChatId, { allowRetry: false }),
    );
  let failures = 1;
  device.restore = async () => {
    if (failures-- > 0) throw new LocalIdentityError('IDENTITY_SCOPE_STALE');
    device.phase = 'ready';
  };
  expect(await ensure()).toEqual({ phase: 'ready' });
  Object.assign(device, { phase: 'stopped' });
  failures = 2;
  expect(await ensure()).toEqual({
    phase: 'unavailable',
    errorCode: 'LOCAL_RUNTIME_START_FAILED',
  });
});

test('a conversation continues on a newer model only after it was accepted', () => {
  const { device, sessions } = createDevice();
  const source = createLocalConversation();
  const fork = {
    depth: 1,
    rootChatId: source.chatId,
    sourceChatId: source.chatId,
    sourceChatName: null,
    sourceSubChatId: source.subChatId,
    sourceMessageId: 'answer',
  };
  const { chatId, subChatId } = createLocalConversation({ ext: JSON.stringify({ fork }) });
  const request = { chatId, subChatId, sourceSubChatId: source.subChatId };
  const accept = (targetModelId = 'model-1') =>
    acceptLocalModelContinuationResult({ ...request, targetModelId });
  runWithTestIdentity(() => {
    expect(forkLineage.read({ ext: JSON.stringify({ fork }) })).toEqual(fork);
    expect(() => accept()).toThrow('LOCAL_MODEL_CONTINUATION_NOT_ACCEPTED');
    const record = { sourceSubChatId: source.subChatId, targetModelId: 'model-1' };
    writeContinuation(subChatId, { ...record, accepted: false });
    expect(() => sessions.claimLocalModelSession(subChatId)).toThrow(
      'LOCAL_MODEL_CONTINUATION_NOT_ACCEPTED',
    );
    expect(() => accept('model-2')).toThrow('LOCAL_MODEL_CONTINUATION_RECEIPT_CONFLICT');
    accept();
    expect(readExt(subChatId)).toMatchObject({
      mine: 1,
      localModelContinuation: { ...record, accepted: true },
    });
    expect(sessions.claimLocalModelSession(subChatId)).toBe(true);

    device.modelId = 'model-2';
    expect(sessions.withContinuation(sessions.readSnapshot(subChatId)).continuation).toEqual({
      sourceModelId: 'model-1',
      targetModelId: 'model-2',
      targetDisplayName: 'Newest',
    });
  });
});

test.each([
  ['    enable    REG_SZ    1 \r\n', true],
  ['\tENABLE\treg_sz\t1\r\n', true],
  ['    enable    REG_SZ    0\r\n', false],
  ['    enable    REG_SZ    true\r\n', false],
  ['    enable    REG_DWORD    0x1\r\n', false],
  ['', false],
])('the preview switch reads %j as %s', async (line, isOn) => {
  const run: RunProgram = async (file, args) => {
    expect([file, ...args]).toEqual([
      String.raw`C:\Windows\System32\reg.exe`,
      'query',
      expect.any(String),
      '/v',
      'enable',
      '/reg:64',
    ]);
    const stdout = `\r\nHKEY_LOCAL_MACHINE\\SOFTWARE\r\n${line}`;
    return { exitCode: 0, stdout, stderr: '', timedOut: false, truncated: false };
  };
  const environment = { SystemRoot: String.raw`C:\Windows` };
  const deps = { environment, runProgram: run, log: silentLogger };
  expect(await isWindowsLocalModelRegistryEnabled({ ...deps, platform: 'win32' })).toBe(isOn);
  expect(await isWindowsLocalModelRegistryEnabled({ ...deps, platform: 'linux' })).toBe(false);
});
