import { expect, onTestFinished, test } from 'vitest';
import type { Page, Sender, ShellWindow } from '#platform/shell/api.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { ASR_SDK_DEV_IPC } from '#shared/voice/asr-sdk-dev.ts';
import { openTestDatabase } from '#test/database.ts';
import { installTestIdentity, runWithTestIdentity, testIdentityScope } from '#test/identity.ts';
import { TaskAbortController } from '#shared/voice/task-abort.ts';
import { listVoiceInputHistory } from '../words/history.ts';
import { addVoiceInputHotword } from '../words/hotwords.ts';
import { captureAsrDevDocument } from './asr-documents.ts';
import { registerAsrSdkDevIpc } from './asr-sdk-handlers.ts';
import { normalize, validateAsrDevSyncRequest } from './sync-requests.ts';
import { prepareTaskText } from './task-text.ts';
import { readVoiceIdentity } from './voice-identity.ts';

const target = { source: 'composer', identityScope: testIdentityScope() };
const openId = 'a3d0f0cf-5d2c-4c5e-9a57-0a3d6a3a6f61';

test('only the main page in a window of its own may use recognition tasks', () => {
  const page = { id: 1 } as Page;
  const window = { role: 'workspace', isClosed: false, page };
  const from = { page, address: '/index.html?x#/tasks', isCurrent: true };
  const capture = (
    sender: Partial<Pick<Sender, 'address' | 'isCurrent'>> = {},
    shown: Partial<Pick<ShellWindow, 'role' | 'page' | 'isClosed'>> | undefined = {},
  ) => {
    const found = shown && ({ ...window, ...shown } as typeof window);
    return captureAsrDevDocument({ ...from, ...sender }, '/index.html', () => found);
  };
  expect(capture()()).toBe(true);
  expect(capture({}, { role: 'pop' })()).toBe(true);
  const refused = [
    () => capture({ address: '/preview.html' }),
    () => capture({ isCurrent: false }),
    () => capture({}, { role: 'preview' }),
    () => capture({}, { isClosed: true }),
    () => capture({}, { page: { id: 1 } as Page }),
    () => captureAsrDevDocument(from, '/index.html', () => undefined),
    () => captureAsrDevDocument(from, undefined, () => window),
  ];
  for (const attempt of refused) expect(attempt).toThrow('ASR_DEV_FORBIDDEN');
  const isStillTrusted = captureAsrDevDocument(from, '/index.html', () => window);
  from.isCurrent = false;
  expect(isStillTrusted()).toBe(false);
});

test('without a speech server, no task opens, and texts go only to the identity that the page shows', async () => {
  const handlers = new Map<string, (from: Sender, ...args: unknown[]) => unknown>();
  const dispose = registerAsrSdkDevIpc({
    ipc: {
      handle(channel, _schema, handler) {
        handlers.set(channel, handler as never);
        return () => void handlers.delete(channel);
      },
    },
    getBridge: () => {
      throw new Error('Nothing may connect');
    },
    getVoiceSync: () => ({ isAvailable: () => true }),
    followVoiceSync: () => () => {},
    captureDocument: ({ isCurrent }) => {
      if (!isCurrent) throw new Error('Forbidden');
      return () => true;
    },
    isEnabled: () => true,
    hasSpeechServer: async () => false,
    isNativeCaptureEnabled: async () => true,
    prepareText: () => {
      throw new Error('Nothing may be prepared');
    },
  });
  const call = (channel: string, isCurrent: boolean, ...args: unknown[]): unknown =>
    handlers.get(channel)!({ isCurrent, page: { onUnloaded: new Emitter().on } } as never, ...args);
  expect(call(ASR_SDK_DEV_IPC.enabled, true)).toBe(true);
  expect(call(ASR_SDK_DEV_IPC.enabled, false)).toBe(false);
  expect(await call(ASR_SDK_DEV_IPC.nativeCaptureEnabled, true)).toBe(true);
  const open = (id: string) => call(ASR_SDK_DEV_IPC.open, true, id, target);
  await expect(open(openId)).rejects.toThrow('SPEECH_SERVER_MISSING');
  await expect(open('1')).rejects.toThrow('ASR_DEV_INVALID_REQUEST');
  await runWithTestIdentity(async () => {
    const drain = () => call(ASR_SDK_DEV_IPC.sync, true, 'drain', {}, target.identityScope);
    expect(drain).toThrow('IDENTITY_SCOPE_STALE');
  }, 'another');
  dispose();
  expect(handlers.size).toBe(0);
});

test('a request of a page has exactly the fields of its method', () => {
  expect(validateAsrDevSyncRequest('drain', {})).toEqual({ method: 'drain' });
  const accepted = { deliveryId: openId, accepted: false };
  expect(validateAsrDevSyncRequest('accepted', accepted)).toEqual({
    method: 'accepted',
    ...accepted,
  });
  for (const [method, body] of [
    ['drain', { all: true }],
    ['drain', []],
    ['accepted', {}],
    ['accepted', { ...accepted, accepted: 'true' }],
    ['accepted', { ...accepted, more: 1 }],
    ['accepted', { ...accepted, deliveryId: '' }],
    ['open', {}],
  ] as const)
    expect(() => validateAsrDevSyncRequest(method, body)).toThrow('ASR_DEV_INVALID_REQUEST');
});

test('passes on only answers of a reasonable size', () => {
  const headers = (count: number, length = 1) =>
    Object.fromEntries(Array.from({ length: count }, (_, at) => [`x${at}`, 'x'.repeat(length)]));
  const answer = { status: 200, payload: new Uint8Array(262_144), headers: headers(64, 4096) };
  const normalized = normalize(answer);
  expect(normalized).toMatchObject({ status: 200, headers: answer.headers });
  expect(normalized.payload).toHaveLength(262_144);
  expect(normalized.payload === answer.payload).toBe(false);
  for (const change of [
    { status: 99 },
    { status: 200.5 },
    { payload: new Uint8Array(262_145) },
    { payload: 'text' },
    { headers: headers(65) },
    { headers: headers(1, 4097) },
  ])
    expect(() => normalize({ ...answer, ...change })).toThrow('SYNC_INVALID_RESPONSE');
});

test('each change of the account or of the deployment makes another voice identity', () => {
  const signOut = installTestIdentity();
  const read = (change: object = {}, environment = 'production', isReady = true) =>
    readVoiceIdentity(
      {
        accounts: {
          getAuthRealm: () => 'standard',
          getAuthSessionGeneration: () => 1,
          getIdentityVersion: () => 1,
          getUser: () => ({ id: 'u' }) as never,
          isAuthenticated: () => true,
          isBusinessCredentialBlocked: () => false,
          isIdentityCalibrated: () => true,
          ...change,
        },
        getEnvironment: () => environment,
      },
      isReady,
    )?.key;
  const keys = [
    read(),
    read({ getAuthSessionGeneration: () => 2 }),
    read({ getIdentityVersion: () => 2 }),
    read({ getUser: () => ({ id: 'u', orgId: 'o' }) }),
    read({}, 'test'),
  ];
  expect(new Set(keys).size).toBe(5);
  expect(keys).not.toContain(undefined);
  expect(read({ getUser: () => ({ id: '' }) })).toBeUndefined();
  expect(read({ getIdentityVersion: () => null })).toBeUndefined();
  const isBlocked = { isBusinessCredentialBlocked: () => true };
  expect([read(isBlocked), read(isBlocked, 'production', false)]).toEqual([undefined, keys[0]]);
  signOut();
  onTestFinished(installTestIdentity('other'));
  expect(keys).not.toContain(read());
});

test('the words of the user go with a task, and its text into the history', async () => {
  openTestDatabase();
  const openAsAnother = () => runWithTestIdentity(() => prepareTaskText(openId, target), 'another');
  expect(openAsAnother).toThrow('IDENTITY_SCOPE_STALE');
  await runWithTestIdentity(async () => {
    addVoiceInputHotword('Offizz');
    const text = prepareTaskText(openId, target);
    expect(text).toMatchObject({ request: { language: 'en', hotwords: ['Offizz'] } });
    const payload = {
      lastSequence: 1,
      finalText: 'Hello Offizz',
      finalTextSource: 'asr',
      tidyStatus: 'not_requested',
    } as const;
    expect(await text.complete(payload, new TaskAbortController().signal)).toEqual(payload);
    // The connection was lost right after that.
    text.recover('Hello Offizz');
    prepareTaskText(openId, target).abandon('Hello');
    prepareTaskText(openId, target).recover('Good morning');
    expect(listVoiceInputHistory()).toMatchObject([
      { finalText: 'Good morning', insertStatus: 'inserted' },
      { finalText: 'Hello', insertStatus: 'failed' },
      { finalText: 'Hello Offizz', insertStatus: 'inserted' },
    ]);
  });
});
