import { beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { installLocalIdentitySource } from '#main/auth/identity/scope.ts';
import { chats } from '#main/lib/data/chats/schema.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { createTestConversation } from '#test/conversation.ts';
import { openTestDatabase } from '#test/database.ts';
import { installTestIdentity, runWithTestIdentity, testIdentityScope } from '#test/identity.ts';
import {
  type AcpConsumerDescriptor,
  registerAcpConsumer,
  unregisterAcpConsumer,
} from './acp-consumers.ts';
import { AcpHost } from './acp-host.ts';
import {
  createAcpHostRuntime,
  createRealSessionSdk,
  peekRealSessionSdk,
} from './acp-host-runtime.ts';
import type { SessionHost } from './api.ts';
import { INITIAL_EVENT_STREAM_ID } from './event-streams.ts';
import type { SessionSdkProviders } from './session-sdk.ts';

const consumer: AcpConsumerDescriptor = {
  id: 'phone',
  access: 'gateway',
  runtimeMethods: ['listSessions', 'dispatchAcp'],
  acpMethods: ['session/prompt'],
  maxActiveWritersPerSession: 1,
  maxActiveSessions: 4,
};

test.each<[Partial<AcpConsumerDescriptor>, string]>([
  [{ id: ' ' }, 'consumer descriptor: id must not be empty'],
  [
    { runtimeMethods: ['publishSessionEvent' as never] },
    'unknown runtime method publishSessionEvent',
  ],
  [{ acpMethods: ['fs/read_text_file' as never] }, 'acp method fs/read_text_file is not cloud-'],
  [{ maxActiveWritersPerSession: 2 }, 'phone: maxActiveWritersPerSession must be 1'],
  [{ maxActiveSessions: 0.5 }, 'phone: maxActiveSessions must be a positive integer'],
])('refuses a consumer with %o', (change, message) => {
  expect(() => registerAcpConsumer({ ...consumer, ...change })).toThrow(message);
});

describe('the host', () => {
  let isEnabled: boolean;
  let host: AcpHost;
  let disposed: string[];

  beforeEach(() => {
    isEnabled = true;
    disposed = [];
    host = new AcpHost({
      isEnabled: () => isEnabled,
      setConnectionScope: () => {},
      log: createCategoryLogger('Test'),
    });
  });

  const assemble = (runtimeId: string, ready?: Promise<void>) => async () => {
    await ready;
    return { runtimeId, dispose: () => void disposed.push(runtimeId) };
  };

  test('starts once for several callers, and again after a failure', () =>
    runWithTestIdentity(async () => {
      const fail = () => Promise.reject(new Error('NO_GATEWAY'));
      expect(await host.start(fail)).toBeUndefined();
      expect(host.failureCode).toBe('NO_GATEWAY');
      const [first, second] = await Promise.all(['a', 'b'].map((id) => host.start(assemble(id))));
      expect(first).toMatchObject({ runtimeId: 'a' });
      expect(second).toBe(first);
      expect(host.runtime).toBe(first);
      expect(host.failureCode).toBeUndefined();
    }));

  test('tries again by itself until it has started or is stopped', () =>
    runWithTestIdentity(async () => {
      vi.useFakeTimers();
      onTestFinished(() => void vi.useRealTimers());
      let attempts = 0;
      const startThird = async () => {
        attempts += 1;
        if (attempts % 3 !== 0) throw new Error('NO_GATEWAY');
        return assemble('a')();
      };
      expect(await host.start(startThird)).toBeUndefined();
      await vi.advanceTimersByTimeAsync(3_600_000);
      expect(host.runtime).toMatchObject({ runtimeId: 'a' });
      expect(attempts).toBe(3);
      await host.stop();
      await host.start(startThird);
      await host.stop();
      await vi.advanceTimersByTimeAsync(3_600_000);
      expect(attempts).toBe(4);
    }));

  test('discards a start during which it was stopped, and can start again', () =>
    runWithTestIdentity(async () => {
      const { ready, resolve } = createGate();
      const starting = host.start(assemble('a', ready));
      void host.stop();
      const restarted = host.start(assemble('b'));
      resolve();
      expect(await starting).toBeUndefined();
      expect(await restarted).toMatchObject({ runtimeId: 'b' });
      expect(disposed).toEqual(['a']);
    }));

  test.each<[string, () => void, string | undefined]>([
    ['it was switched off', () => (isEnabled = false), undefined],
    ['the user left', () => onTestFinished(installTestIdentity('other')), 'IDENTITY_SCOPE_STALE'],
  ])('discards a start during which %s', (_name, change, failureCode) =>
    runWithTestIdentity(async () => {
      const { ready, resolve } = createGate();
      const starting = host.start(assemble('a', ready));
      change();
      resolve();
      expect(await starting).toBeUndefined();
      expect(disposed).toEqual(['a']);
      expect(host.runtime).toBeUndefined();
      expect(host.failureCode).toBe(failureCode);
    }),
  );
});

function createGate(): { ready: Promise<void>; resolve: () => void } {
  let resolve = (): void => {};
  const ready = new Promise<void>((settle) => (resolve = settle));
  return { ready, resolve };
}

test('other devices can do what a registered kind of device may do', () =>
  runWithTestIdentity(async () => {
    openTestDatabase();
    registerAcpConsumer(consumer);
    onTestFinished(() => unregisterAcpConsumer(consumer.id));
    expect(() => registerAcpConsumer(consumer)).toThrow('ACP consumer already registered: phone');

    let serve: (method: string, params: unknown) => Promise<unknown> = () => Promise.reject();
    const sessionHost = { listSessions: async () => ({ sessions: [] }) } as unknown as SessionHost;
    const runtime = createAcpHostRuntime({
      runtimeId: 'computer',
      providers: { sessionHost },
      serveRequests: (next) => {
        serve = next;
        return () => (serve = () => Promise.reject(new Error('not served')));
      },
    });
    const request = { context: { requestId: 'r', runtimeId: 'computer' } };
    await expect(serve('listSessions', request)).resolves.toEqual({ sessions: [] });
    const unsupported = { code: 'UNIMPLEMENTED' };
    const readFile = {
      ...request,
      jsonRpcMessage: { jsonrpc: '2.0', method: 'fs/read_text_file' },
    };
    for (const method of ['archiveSession', 'publishSessionEvent', 'constructor']) {
      await expect(serve(method, request)).rejects.toMatchObject(unsupported);
    }
    await expect(serve('dispatchAcp', readFile)).rejects.toMatchObject(unsupported);
    await expect(serve('listSessions', null)).rejects.toMatchObject({ code: 'INVALID_ARGUMENT' });

    const { sdk } = peekRealSessionSdk()!;
    await runtime.dispose();
    expect(peekRealSessionSdk()).toBeUndefined();
    await expect(sdk.listSessions(request)).rejects.toMatchObject({ code: 'UNAVAILABLE' });
    await expect(serve('listSessions', request)).rejects.toThrow('not served');
  }));

test('events wait while the credential of the account recovers, and end with the account', () =>
  runWithTestIdentity(async () => {
    openTestDatabase();
    const { chatId: sessionId } = createTestConversation();
    const { sdk, outboundEvents } = createRealSessionSdk('computer', {} as SessionSdkProviders);
    const eventStreamId = INITIAL_EVENT_STREAM_ID;
    const event = { sessionId, eventStreamId, seq: 1, eventId: 'event' };
    sdk.publishSessionEvent({
      ...event,
      runtimeId: 'computer',
      sourceEventId: 'event',
      jsonRpcMessage: { jsonrpc: '2.0', method: 'session/update' },
      occurredAt: '2026-01-02T03:04:05.000Z',
    });

    const recovered = createGate();
    const scope = testIdentityScope();
    const resume = installLocalIdentitySource({
      activeScope: undefined,
      pausedScope: scope,
      requireScope: () => scope,
      waitForScope: () => recovered.ready,
    });
    const subscription = outboundEvents.subscribe({ runtimeId: 'computer', subscriberEpoch: '1' });
    const results = Promise.all([
      subscription.next(),
      outboundEvents.isCurrent(event),
      outboundEvents.acknowledge('computer', [event]),
    ]);
    resume();
    recovered.resolve();
    expect(await results).toMatchObject([{ value: event }, true, undefined]);

    getDatabase().delete(chats).run();
    await outboundEvents.acknowledge('computer', [event]);
    expect(await outboundEvents.isCurrent(event)).toBe(false);
    onTestFinished(installTestIdentity('other'));
    await outboundEvents.acknowledge('computer', [event]);
    expect(await outboundEvents.isCurrent(event)).toBe(false);
  }));
