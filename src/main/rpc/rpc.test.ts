import { once } from 'node:events';
import { MessageChannel, type MessagePort } from 'node:worker_threads';
import { createTRPCClient } from '@trpc/client';
import { expect, it, onTestFinished } from 'vitest';
import * as z from 'zod';
import {
  getChatIdentityScope,
  installLocalIdentitySource,
  requireChatIdentityScope,
} from '#main/auth/identity/scope.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { eventStream } from '#shared/async/event-stream.ts';
import { CodedError } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { Channel } from '#shared/rpc/channel.ts';
import { channelLink } from '#shared/rpc/channel-link.ts';
import { eventually } from '#test/eventually.ts';
import { testIdentityScope } from '#test/identity.ts';
import { serveRpc } from './serve.ts';
import { identityProcedure, publicProcedure, router } from './trpc.ts';

const news = new Emitter<string>();
const endedFor = new Emitter<string | undefined>();

const testRouter = router({
  double: publicProcedure.input(z.number()).query(({ input }) => input * 2),
  fail: publicProcedure.mutation(() => {
    const details = { kind: 'disk', free: '0' };
    throw new Error('No room', { cause: new CodedError('DISK_FULL', { details }) });
  }),
  owner: identityProcedure.query(() => getChatIdentityScope()?.identityKey),
  slow: identityProcedure.query(async () => {
    for await (const item of eventStream(news.on, undefined)) return item;
  }),
  news: identityProcedure.subscription(async function* ({ signal }) {
    for await (const item of eventStream(news.on, signal)) {
      yield `${item} for ${getChatIdentityScope()?.identityKey}`;
    }
  }),
  /** This subscription fails before it reads the events that it listens to. */
  unreadable: identityProcedure.subscription(async function* ({ signal }) {
    const items = eventStream(news.on, signal);
    yield await Promise.reject<string>(new Error('Unreadable'));
    yield* items;
  }),
  /** This subscription reads the identity's data for each item. */
  owners: identityProcedure.subscription(async function* ({ signal }) {
    const items = eventStream(news.on, signal);
    yield 'begun';
    for await (const _item of items) yield requireChatIdentityScope().identityKey;
  }),
  /** This subscription yields only after its subscriber has left. */
  late: identityProcedure.subscription(async function* ({ signal }) {
    await once(signal!, 'abort');
    try {
      yield 'late';
    } finally {
      endedFor.emit(getChatIdentityScope()?.identityKey);
    }
  }),
});

function channelOf(port: MessagePort): Channel {
  return {
    post: (message) => port.postMessage(message),
    listen(onMessage, onClose = () => {}) {
      port.on('message', onMessage).on('close', onClose);
      return () => port.off('message', onMessage).off('close', onClose);
    },
  };
}

function connect() {
  const { port1, port2 } = new MessageChannel();
  onTestFinished(() => port1.close());
  serveRpc(testRouter, async ({ expectedScope }) => ({ expectedScope }), channelOf(port1));
  const client = createTRPCClient<typeof testRouter>({ links: [channelLink(channelOf(port2))] });
  return { client, disconnect: () => port1.close() };
}

function signIn(scope: LocalIdentityScope): void {
  const signOut = installLocalIdentitySource({
    activeScope: scope,
    pausedScope: undefined,
    requireScope: () => scope,
    waitForScope: async () => {},
  });
  onTestFinished(signOut);
}

it('answers calls and tells why one failed, without a stack', async () => {
  const { client } = connect();
  expect(await client.double.query(21)).toBe(42);
  await expect(client.double.query('x' as never)).rejects.toMatchObject({
    data: { code: 'BAD_REQUEST' },
  });
  const failure = await client.fail.mutate().catch((error: unknown) => error);
  expect(failure).toMatchObject({
    message: 'No room',
    data: { code: 'INTERNAL_SERVER_ERROR', details: { kind: 'disk', free: '0' } },
  });
  expect(JSON.stringify(failure)).not.toContain('stack');
});

it('works only for the identity that the page showed', async () => {
  const { client } = connect();
  await expect(client.owner.query()).rejects.toMatchObject({
    message: 'IDENTITY_REQUIRED',
    data: { code: 'UNAUTHORIZED' },
  });
  const [ann, bob] = [testIdentityScope('ann'), testIdentityScope('bob')];
  signIn(ann);
  const forAnn = { context: { expectedScope: ann } };
  expect(await client.owner.query(undefined, forAnn)).toBe(ann.identityKey);

  const heard: string[] = [];
  const end = new Promise((resolve) => {
    const onData = (item: string): void => void heard.push(item);
    client.news.subscribe(undefined, { ...forAnn, onData, onError: resolve });
  });
  await eventually(() => news.hasListeners).toBe(true);
  news.emit('first');
  await eventually(() => heard).toEqual([`first for ${ann.identityKey}`]);

  signIn(bob);
  news.emit('second');
  const stale = { message: 'IDENTITY_SCOPE_STALE', data: { code: 'CONFLICT' } };
  expect(await end).toMatchObject(stale);
  expect(heard).toHaveLength(1);
  expect(news.hasListeners).toBe(false);
  await expect(client.owner.query(undefined, forAnn)).rejects.toMatchObject(stale);
});

it('continues subscriptions after a pause of the identity', async () => {
  const ann = testIdentityScope('ann');
  signIn(ann);
  const heard: string[] = [];
  const onData = (item: string): void => void heard.push(item);
  const { client } = connect();
  client.news.subscribe(undefined, { onData });
  await eventually(() => news.hasListeners).toBe(true);
  client.owners.subscribe(undefined, { onData });
  await eventually(() => heard).toEqual(['begun']);

  let resume = (): void => {};
  const resumed = new Promise<void>((resolve) => (resume = resolve));
  let waiting = 0;
  const endPause = installLocalIdentitySource({
    activeScope: undefined,
    pausedScope: ann,
    requireScope: () => ann,
    waitForScope() {
      waiting += 1;
      return resumed;
    },
  });
  news.emit('news');
  await eventually(() => waiting).toBe(2);
  expect(heard).toEqual(['begun']);
  endPause();
  resume();
  await eventually(() => heard.toSorted()).toEqual([
    'begun',
    'begun',
    `news for ${ann.identityKey}`,
  ]);
});

it('ends what nobody listens to any more, for whom it was begun', async () => {
  const ann = testIdentityScope();
  signIn(ann);
  const { client, disconnect } = connect();
  const subscription = client.news.subscribe(undefined, { onData() {} });
  await eventually(() => news.hasListeners).toBe(true);
  subscription.unsubscribe();
  await eventually(() => news.hasListeners).toBe(false);

  await new Promise((onError) => client.unreadable.subscribe(undefined, { onError }));
  expect(news.hasListeners).toBe(false);

  const ended = new Promise((resolve) => endedFor.on(resolve));
  const late = client.late.subscribe(undefined, { onData() {} });
  await client.double.query(1);
  late.unsubscribe();
  expect(await ended).toBe(ann.identityKey);

  const failed = new Promise((onError) => client.news.subscribe(undefined, { onError }));
  await eventually(() => news.hasListeners).toBe(true);
  disconnect();
  expect(await failed).toMatchObject({ message: 'RPC_CHANNEL_CLOSED' });
  expect(news.hasListeners).toBe(false);
  await expect(client.double.query(1)).rejects.toThrow('RPC_CHANNEL_CLOSED');
});

it('withholds the result of a call when the account changes while it runs', async () => {
  signIn(testIdentityScope('ann'));
  const result = connect().client.slow.query();
  await eventually(() => news.hasListeners).toBe(true);
  signIn(testIdentityScope('bob'));
  news.emit('private to ann');
  await expect(result).rejects.toMatchObject({ message: 'IDENTITY_SCOPE_STALE' });
});
