import { expect, onTestFinished, test } from 'vitest';
import type { WatchDiagnostic } from '#shared/spaces/watch-diagnostic.ts';
import { eventually } from '#test/eventually.ts';
import type { CollaborationClientError } from './collaboration-client-error.ts';
import { CollaborationWatchClient, type WatchClientOptions } from './collaboration-watch-client.ts';
import type { ConversationState } from './conversation-messages.ts';
import type { ConversationWatchOptions } from './conversation-watch.ts';
import { ready, testMessage, TestTransport } from './test-transport.ts';

function open(options: Partial<WatchClientOptions> = {}) {
  const server = new TestTransport();
  server.messages = [1, 2, 3, 4].map((sequence) => testMessage(sequence, `Text ${sequence}`));
  const recovery = { retryMinMs: 1, retryMaxMs: 4 };
  const client = new CollaborationWatchClient({
    transport: server.transport,
    recovery,
    ...options,
  });
  onTestFinished(() => client.dispose());
  return { server, client };
}

/** Shows a conversation as a view does. */
function show(client: CollaborationWatchClient, options: Partial<ConversationWatchOptions> = {}) {
  const states: ConversationState[] = [];
  const errors: CollaborationClientError[] = [];
  const watch = client.watchMessageWindow({
    conversationId: 'c',
    scope: { kind: 'all' },
    limit: 2,
    onUpdate: (state) => states.push(state),
    onError: (error) => errors.push(error),
    ...options,
  });
  const texts = () => states.at(-1)?.messages.map(({ text }) => text);
  return { watch, states, errors, texts };
}

test('a view shows the newest messages, what changes, and older ones on demand', async () => {
  const { server, client } = open();
  const { watch, states, texts } = show(client);
  server.announce(ready);
  await eventually(texts).toEqual(['Text 3', 'Text 4']);
  const [, fourth] = states.at(-1)!.messages;

  server.messages.push(testMessage(5, 'New'));
  // What is older than the view comes when the user scrolls to it.
  server.messages[0] = testMessage(1, 'Edited', 6);
  server.invalidate();
  await eventually(texts).toEqual(['Text 3', 'Text 4', 'New']);
  expect(states.at(-1)!.messages[1]).toBe(fourth);
  await Promise.all([watch.loadOlder(), watch.loadOlder()]);
  expect(texts()).toEqual(['Edited', 'Text 2', 'Text 3', 'Text 4', 'New']);
  expect(server.requests.filter((name) => /list|before/.test(name))).toEqual([
    'list',
    'list after 4',
    'before 3',
  ]);

  // Another conversation concerns nobody here.
  server.invalidate({ conversationIds: ['other'] });
  // Another context may have another history.
  server.announce({ ...ready, contextId: 'y' });
  await eventually(() => states.at(-1)?.contextId).toBe('y');
  expect(server.requests.at(-1)).toBe('from 1');
});

test('a growing answer keeps the parts that have not changed', async () => {
  const { server, client } = open();
  const part = (partId: string, text: string) => ({ type: 'text' as const, partId, text });
  const answer = (revision: number, parts: ReturnType<typeof part>[], partIds: string[]) => ({
    ...testMessage(5, '', revision),
    answer: { partIds, parts },
  });
  server.messages = [answer(5, [part('a', 'One'), part('b', 'Tw')], ['a', 'b'])];
  const { states } = show(client);
  server.announce(ready);
  const partsOf = () => states.at(-1)?.messages[0]?.answer?.parts;
  await eventually(partsOf).toHaveLength(2);
  const [first] = partsOf()!;
  server.messages = [answer(6, [part('b', 'Two')], ['a', 'b'])];
  server.invalidate();
  await eventually(() => partsOf()?.at(-1)).toEqual(part('b', 'Two'));
  expect(partsOf()![0]).toBe(first);

  // If the page lacks a part, it reads everything.
  server.messages = [answer(7, [part('d', 'New')], ['a', 'b', 'c', 'd'])];
  server.invalidate();
  await eventually(() => server.requests.at(-1)).toMatch(/^from/);
});

test('views recover from failures, and one that is refused does not disturb the others', async () => {
  const { server, client } = open();
  const { errors, texts } = show(client);
  server.failures.push(new Error('busy'), new Error('busy'));
  server.announce(ready);
  await eventually(texts).toEqual(['Text 3', 'Text 4']);
  expect(errors.map(({ code }) => code)).toContain('REQUEST_FAILED');

  const refusal = { data: { details: { httpStatus: '404', spaceCode: 'not_found' } } };
  server.failures.push(refusal);
  const refused = show(client);
  await eventually(() => refused.errors.length).toBe(1);
  server.messages.push(testMessage(5, 'New'));
  server.invalidate({ conversationIds: ['c'] });
  await eventually(texts).toContain('New');
  await eventually(refused.texts).toContain('New');

  // The main process has ended the subscription.
  for (const observer of server.contexts) observer.complete?.();
  expect(errors.at(-1)?.code).toBe('SUBSCRIPTION_CLOSED');
  const late = show(client);
  expect(late.errors.map(({ code }) => code)).toEqual(['SUBSCRIPTION_CLOSED']);
  await eventually(late.texts).toContain('New');
});

test('nothing is asked for in the background', async () => {
  const { server, client } = open();
  const { texts } = show(client);
  server.announce(ready);
  await eventually(texts).toBeDefined();
  client.setForeground(false);
  for (const observer of server.contexts) observer.error(new Error('lost'));
  const before = server.requests.length;
  await client.stopMessage({
    contextId: 'x',
    conversationId: 'c',
    messageId: 'm4',
    commandId: 'stop',
  });
  expect(server.requests.length).toBe(before);
  server.messages.push(testMessage(5, 'New'));
  client.setForeground(true);
  await eventually(texts).toContain('New');
});

test('a removed message changes at once in every view of its conversation', async () => {
  const { server, client } = open();
  const { states } = show(client);
  server.announce(ready);
  await eventually(() => states.length).toBe(1);
  const removal = { contextId: 'x', conversationId: 'c', messageId: 'm4', commandId: 'r-1' };
  await client.removeMessage('removeMessage', removal);
  await eventually(() => states.at(-1)?.messages.at(-1)?.visibility).toBe('removed');
  for (const wrong of [{ commandId: 'r 1' }, { messageId: ' ' }, { note: 'x' }]) {
    const refused = client.removeMessage('removeMessage', { ...removal, ...wrong });
    await expect(refused).rejects.toThrow('INVALID_INPUT');
  }
  const edit = { ...removal, expectedRevision: 4, text: '' };
  await expect(client.editMessage(edit)).rejects.toThrow('MESSAGE_MUTATION_UNSUPPORTED');
});

test('watches have limits, and exclude the raw stream', () => {
  const { client } = open();
  const observer = { next() {}, error() {} };
  const watches = Array.from({ length: 16 }, () => show(client).watch);
  expect(() => show(client)).toThrow('BACKPRESSURE');
  expect(() => client.onStateChanged({ contextId: 'x' }, observer)).toThrow('BACKPRESSURE');
  for (const watch of watches) watch.dispose();
  const raw = client.onStateChanged({ contextId: 'x' }, observer);
  expect(() => show(client)).toThrow('BACKPRESSURE');
  raw.unsubscribe();
  for (const limit of [0, 101, 2.5]) expect(() => show(client, { limit })).toThrow('INVALID_INPUT');
  expect(() => show(client, { conversationId: '  ' })).toThrow('INVALID_INPUT');
  expect(() => open({ onDiagnostic: 'log' as never })).toThrow('INVALID_CONFIG');
  show(client, { limit: 100 });
  client.dispose();
  expect(() => show(client)).toThrow('CLIENT_DISPOSED');
});

test('a reading ends with its signal or its time', async () => {
  const { client } = open({ recovery: { requestTimeoutMs: 1 } });
  const never = () => new Promise<never>(() => {});
  await expect(client.bounded(never, new AbortController().signal)).rejects.toThrow(
    'REQUEST_TIMEOUT',
  );
  let wasCalled = false;
  const read = async () => void (wasCalled = true);
  await expect(client.bounded(read, AbortSignal.abort())).rejects.toThrow('STALE_CONTEXT');
  expect(wasCalled).toBe(false);
});

test('the log tells how long the first reading has taken', async () => {
  const events: WatchDiagnostic[] = [];
  const { server, client } = open({ onDiagnostic: (event) => events.push(event) });
  client.watchAttention({ onUpdate() {} });
  server.announce(ready);
  await eventually(() => events.map(({ event }) => event.replace('client.watch.', ''))).toEqual([
    'registered',
    'read.started',
    'reconcile.started',
    'reconcile.completed',
    'read.completed',
    'validate.completed',
    'apply.completed',
  ]);
  expect(events[0]?.fields).toMatchObject({
    kind: 'attention',
    watchState: 'first_read',
    reconcileRequired: true,
    outcome: 'completed',
  });
  server.failures.push(Object.assign(new Error('no'), { code: 'BUSY' }));
  server.invalidate({ scopes: ['attention'] });
  await eventually(() => events.find(({ event }) => event === 'client.watch.group.failed')).toEqual(
    {
      contextId: 'x',
      event: 'client.watch.group.failed',
      fields: expect.objectContaining({ code: 'BUSY', stage: 'read', failureStage: 'transport' }),
    },
  );
});
