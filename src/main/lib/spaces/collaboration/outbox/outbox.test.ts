import { expect, onTestFinished, test } from 'vitest';
import type { SpaceCommandResult } from '#shared/spaces/conversation.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { openTestDatabase } from '#test/database.ts';
import { eventually } from '#test/eventually.ts';
import { Outbox } from './outbox.ts';
import { OutboxStore } from './outbox-store.ts';

const address = { spaceId: 's', conversationId: 'c' };
const command = (commandId: string) => ({
  kind: 'send' as const,
  commandId,
  text: `Text ${commandId}`,
  files: [],
  replyTo: null,
  isForAssistant: true,
});

/** A service whose answers can be lost. It carries out each command once. */
class TestService {
  isReachable = true;
  /** The command still arrives, but its answer does not. */
  losesAnswers = false;
  refusal: string | undefined;
  readonly arrived: string[] = [];
  /** Every request, in its order. */
  readonly requests: string[] = [];

  readonly send = async (_spaceId: string, { commandId }: { commandId: string }) => {
    this.requests.push(`send ${commandId}`);
    if (!this.isReachable) return undefined;
    if (this.refusal) return { commandId, status: 'FAILED', code: this.refusal } as const;
    if (!this.arrived.includes(commandId)) this.arrived.push(commandId);
    return this.losesAnswers ? undefined : this.#resultOf(commandId);
  };

  readonly find = async (_spaceId: string, commandId: string) => {
    this.requests.push(`find ${commandId}`);
    if (!this.isReachable) return undefined;
    return this.arrived.includes(commandId) ? this.#resultOf(commandId) : null;
  };

  #resultOf(commandId: string): SpaceCommandResult {
    return { commandId, status: 'SUCCEEDED', messageId: commandId };
  }
}

function openOutbox(service: TestService, { firstRetryMs = 60_000 } = {}) {
  const store = new OutboxStore('alex');
  const outbox = new Outbox({ store, commands: service, retryWindowMs: 60_000, firstRetryMs, log });
  onTestFinished(() => outbox.dispose());
  return outbox;
}

const statesOf = (outbox: Outbox) =>
  outbox.list('c').map(({ commandId, status, code }) => [commandId, status, code].join(' ').trim());

test('a message whose answer was lost is asked for and not sent again', async () => {
  openTestDatabase();
  const service = new TestService();
  service.losesAnswers = true;
  const outbox = openOutbox(service, { firstRetryMs: 1 });
  expect(await outbox.send(address, command('a'))).toEqual({ commandId: 'a', status: 'UNKNOWN' });
  await eventually(() => statesOf(outbox)).toEqual(['a sent']);
  expect(service.requests).toEqual(['send a', 'find a']);
  // It disappears once the pages have it from the conversation.
  outbox.noteRead(new Set(['a']));
  expect(outbox.list('c')).toEqual([]);
});

test('a message that the pages have read before its answer arrives is not shown again', async () => {
  openTestDatabase();
  const service = new TestService();
  service.losesAnswers = true;
  const outbox = openOutbox(service);
  await outbox.send(address, command('a'));
  expect(statesOf(outbox)).toEqual(['a unknown']);
  outbox.noteRead(new Set(['a']));
  expect(outbox.list('c')).toEqual([]);
  service.losesAnswers = false;
  const sending = outbox.send(address, command('b'));
  outbox.noteRead(new Set(['b']));
  expect(await sending).toMatchObject({ status: 'SUCCEEDED' });
  expect([outbox.list('c'), new OutboxStore('alex').read()]).toEqual([[], []]);
});

test('messages written without a connection arrive later, in their order, also after a restart', async () => {
  openTestDatabase();
  const service = new TestService();
  service.isReachable = false;
  const first = openOutbox(service);
  await first.send(address, command('a'));
  await first.send(address, command('b'));
  expect(statesOf(first)).toEqual(['a unknown', 'b sending']);
  first.dispose();

  const second = openOutbox(service);
  service.isReachable = true;
  await second.settle();
  expect(service.arrived).toEqual(['a', 'b']);
  expect(statesOf(second)).toEqual(['a sent', 'b sent']);
  expect(new OutboxStore('alex').hasUnsettled()).toBe(false);
});

test('what could not be delivered is kept until the user sends it again or discards it', async () => {
  openTestDatabase();
  const service = new TestService();
  service.refusal = 'FORBIDDEN';
  const outbox = openOutbox(service);
  expect(await outbox.send(address, command('a'))).toMatchObject({ code: 'FORBIDDEN' });
  service.isReachable = false;
  for (const id of ['b', 'c']) await outbox.send(address, command(id));
  // An hour later, they are too old to be sent without a word. The second one has never left.
  const store = new OutboxStore('alex');
  for (const message of store.read())
    store.save({ ...message, createdAt: message.createdAt - 3_600_000 });
  service.isReachable = true;
  expect(await outbox.recover('b')).toMatchObject({ status: 'FAILED', code: 'NOT_DELIVERED' });
  expect(statesOf(outbox)).toEqual([
    'a failed FORBIDDEN',
    'b failed NOT_DELIVERED',
    'c failed NOT_DELIVERED',
  ]);

  service.refusal = undefined;
  expect(await outbox.resend('b')).toMatchObject({ status: 'SUCCEEDED' });
  for (const id of ['a', 'c']) outbox.discard(id);
  expect([service.arrived, statesOf(outbox)]).toEqual([['b'], ['b sent']]);
  await expect(outbox.resend('a')).rejects.toThrow('OUTGOING_MESSAGE_NOT_FOUND');
});
