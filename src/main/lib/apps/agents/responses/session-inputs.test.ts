import { expect, test, vi } from 'vitest';
import type { AgentInputItem } from '../response-model.ts';
import { InputQueueEditor } from './input-queue-editor.ts';
import type { AgentResponseService } from './response-service.ts';
import { TestOwner } from './test/test-owner.ts';
import {
  appId,
  contextOf,
  openDatabase,
  readEvents,
  startResponses,
} from './test/test-responses.ts';

const context = contextOf('notes');
const session = { appId, appSessionId: 'notes' };
const followup = (text: string) => ({ clientRequestId: text, mode: 'followup', input: text });
const message = (text: string): AgentInputItem => ({
  type: 'message',
  role: 'user',
  content: [{ type: 'input_text', text }],
});

function bindQueue(service: AgentResponseService) {
  return new InputQueueEditor(service).bind({
    session,
    assertActive: () => {},
    assertAcceptsInput: () => {},
  });
}

/** Starts a response that keeps running, so that inputs wait behind it. */
async function startBusy() {
  const started = startResponses();
  const { service, owner } = started;
  const busy = await service.create(context, { clientRequestId: 'busy', input: 'Work' });
  await vi.waitFor(() => expect(owner.started).toHaveLength(1));
  const queue = bindQueue(service);
  const send = async (text: string) => {
    const { inputId } = service.input(context, followup(text));
    await service.inputs.settle(inputId);
    return inputId;
  };
  return { ...started, busy, queue, send };
}

function textsOf(owner: TestOwner): string[] {
  return owner.started.map(({ input }) => JSON.stringify(input).match(/"text":"([^"]*)"/)![1]!);
}

test('inputs are answered in the order in which the user has left them', async () => {
  const { service, owner, busy, queue, send } = await startBusy();
  const [a, b, c] = [await send('A'), await send('B'), await send('C')];
  const { revision, items } = queue.read();
  expect(items.map(({ deliveryState }) => deliveryState)).toEqual(['queued', 'queued', 'queued']);
  const reorder = (orderedInputIds: string[], expectedQueueRevision = revision) =>
    queue.reorder({ orderedInputIds, expectedQueueRevision });
  expect(() => reorder([a, b, b])).toThrow('every queued input exactly once');
  expect(() => reorder([a, b, 'x'])).toThrow('outside this queue');
  expect(() => reorder([a, b, c], 0)).toThrow('Queue revision changed');
  reorder([c, a, b]);

  expect(queue.beginEdit('one', { inputId: c }).item.editing).toBe(true);
  expect(() => queue.beginEdit('two', { inputId: c })).toThrow('edited by another binding');
  queue.remove('one', { inputId: a, expectedRevision: 1 });
  await expect(queue.sendNow({ inputId: b, expectedRevision: 1 })).rejects.toThrow('Queue is busy');
  owner.latest.answer('Done');
  await readEvents(service, context, busy.id);
  await new Promise(setImmediate);
  // The one that is being edited has its turn, and waits for the user.
  expect(textsOf(owner)).toEqual(['Work']);
  queue.update('one', { inputId: c, expectedRevision: 1, input: [message('C, corrected')] });
  await vi.waitFor(() => expect(owner.started).toHaveLength(2));
  expect(() =>
    service.waiting.update(session, c, { expectedRevision: 2, input: [message('Too late')] }),
  ).toThrow('Only pending inputs');
  owner.latest.answer('Done');
  await vi.waitFor(() => expect(textsOf(owner)).toEqual(['Work', 'C, corrected', 'B']));
});

test('guidance reaches the running response, or is answered after it', async () => {
  const { service, owner, busy, queue, send } = await startBusy();
  const steer = { ...followup('Shorter'), mode: 'steer' };
  const { inputId } = service.input(context, steer);
  await service.inputs.settle(inputId);
  expect(service.inputs.get(session, inputId)).toMatchObject({
    status: 'submitted',
    responseId: busy.id,
  });
  owner.steerDisposition = 'not_running';
  service.input(context, { ...steer, clientRequestId: 'late', input: 'Longer' });
  const waiting = await send('Kinder');
  queue.steer({ inputId: waiting, expectedRevision: 1 });
  await service.inputs.settle(waiting);
  expect(owner.steers).toEqual(['Shorter', 'Longer', 'Kinder']);
  owner.latest.answer('Done');
  await vi.waitFor(() => expect(owner.started).toHaveLength(2));
  owner.latest.answer('Done');
  await vi.waitFor(() => expect(textsOf(owner)).toEqual(['Work', 'Longer', 'Kinder']));
});

test('after a restart, inputs keep their order, and guidance that the agent had not read goes to the next response', async () => {
  const { service, owner, database, queue, send } = await startBusy();
  const [a, b] = [await send('A'), await send('B')];
  queue.reorder({ orderedInputIds: [b, a], expectedQueueRevision: queue.read().revision });
  await send('C');
  owner.requestSteer = () => new Promise(() => {});
  const { inputId } = service.input(context, { ...followup('Shorter'), mode: 'steer' });
  await vi.waitFor(() => expect(service.inputs.get(session, inputId).status).toBe('submitted'));

  const after = startResponses(openDatabase(database.serialize()));
  after.service.listAppSession(context);
  await vi.waitFor(() => expect(after.owner.steers).toEqual(['Shorter']));
  for (const count of [1, 2, 3]) {
    await vi.waitFor(() => expect(after.owner.started).toHaveLength(count));
    after.owner.latest.answer('Done');
  }
  expect(textsOf(after.owner)).toEqual(['B', 'A', 'C']);
});

test('guidance from before a restart is answered on its own if the running response does not take it', async () => {
  const before = await startBusy();
  for (const text of ['A', 'B']) await before.send(text);
  const { service, owner } = startResponses(openDatabase(before.database.serialize()));
  const queue = bindQueue(service);
  await vi.waitFor(() => expect(textsOf(owner)).toEqual(['A']));
  const { inputId } = queue.read().items[0]!;
  owner.steerDisposition = 'not_running';
  queue.steer({ inputId, expectedRevision: 1 });
  await service.inputs.settle(inputId);
  owner.latest.answer('Done');
  await vi.waitFor(() => expect(textsOf(owner)).toEqual(['A', 'B']));
});

test('a queue that the user has paused stays paused after a restart', async () => {
  const { database, queue, send } = await startBusy();
  await send('A');
  await queue.stopAndPause();
  const after = startResponses(openDatabase(database.serialize()));
  const queueAfter = bindQueue(after.service);
  const { items, ...state } = queueAfter.read();
  expect(state).toMatchObject({ paused: true, pauseReason: 'user_stop' });
  queueAfter.remove('window', { inputId: items[0]!.inputId, expectedRevision: 1 });
  // The application is killed before it has resumed the queue, in which the user sees nothing any more.
  const last = startResponses(openDatabase(after.database.serialize()));
  expect(bindQueue(last.service).read()).toMatchObject({ paused: false, items: [] });
});

test('an input that fails can be sent again, and each change names the revision that it knows', async () => {
  const failures = [new Error('No model')];
  const { service, owner } = startResponses(undefined, new TestOwner(() => failures.shift()));
  const { inputId } = service.input(context, followup('A'));
  expect(service.input(context, followup('A')).inputId).toBe(inputId);
  expect(() => service.input(context, { ...followup('A'), input: 'B' })).toThrow('different input');
  await vi.waitFor(() => expect(service.inputs.get(session, inputId).status).toBe('failed'));
  expect(() => service.waiting.retry(session, inputId, 2)).toThrow('revision changed');
  expect(service.waiting.retry(session, inputId, 1)).toMatchObject({
    status: 'pending',
    revision: 2,
  });
  expect(() => service.waiting.retry(session, inputId, 2)).toThrow('Only failed inputs');
  await vi.waitFor(() => expect(owner.started).toHaveLength(1));

  const other = service.input(context, followup('C'));
  await service.inputs.settle(other.inputId);
  const removal = { inputId: other.inputId, expectedRevision: 1 };
  service.waiting.remove(session, removal);
  service.waiting.remove(session, removal);
  const readStatus = (id: string) => service.inputs.get(session, id).status;
  expect([inputId, other.inputId].map(readStatus)).toEqual(['submitted', 'removed']);
  expect(service.inputs.hasPendingInput(session)).toBe(false);
  owner.latest.answer('Done');
  await vi.waitFor(() => expect(service.listAppSession(context).data[0]!.status).toBe('cancelled'));
  expect(owner.started).toHaveLength(1);
});

test('when the user stops a response, what waits behind it keeps waiting', async () => {
  const { owner, queue, send } = await startBusy();
  const stop = () =>
    owner.latest.report('run.cancelled', { completedAt: new Date().toISOString(), byUser: true });
  await send('A');
  stop();
  await vi.waitFor(() => expect(queue.read().activeResponseId).toBeUndefined());
  expect(queue.read()).toMatchObject({ paused: true, pauseReason: 'user_stop' });
  queue.resume();
  await vi.waitFor(() => expect(textsOf(owner)).toEqual(['Work', 'A']));
  // Without anything to see, the user could not resume it.
  stop();
  await vi.waitFor(() => expect(queue.read().activeResponseId).toBeUndefined());
  expect(queue.read().paused).toBe(false);
});

test('a paused queue keeps its inputs, and a failed one can be sent at once', async () => {
  const { owner, queue, send } = await startBusy();
  await queue.stopAndPause();
  const inputId = await send('A');
  await vi.waitFor(() => expect(queue.read().activeResponseId).toBeUndefined());
  expect(queue.read()).toMatchObject({ paused: true, pauseReason: 'user_stop' });
  await queue.sendNow({ inputId, expectedRevision: 1 });
  await vi.waitFor(() => expect(textsOf(owner)).toEqual(['Work', 'A']));
  await send('B');
  queue.pause();
  owner.latest.answer('Done');
  await vi.waitFor(() => expect(queue.read().activeResponseId).toBeUndefined());
  expect(owner.started).toHaveLength(2);
  queue.resume();
  await vi.waitFor(() => expect(textsOf(owner)).toEqual(['Work', 'A', 'B']));
});

test('an application changes and withdraws what it has sent, unless the user is editing it', async () => {
  const { service, owner, queue, send } = await startBusy();
  const [a, b] = [await send('A'), await send('B')];
  const change = { inputId: a, expectedRevision: 1, input: 'A, corrected' };
  queue.beginEdit('window', { inputId: a });
  expect(() => service.updateSentInput(context, change)).toThrow('user is editing');
  expect(() => service.removeSentInput(context, change)).toThrow('user is editing');
  queue.cancelEdit('window', { inputId: a });
  expect(service.updateSentInput(context, change)).toMatchObject({ revision: 2 });
  expect(() => service.updateSentInput(context, change)).toThrow('revision changed');
  service.removeSentInput(context, { inputId: b, expectedRevision: 1 });
  owner.latest.answer('Done');
  await vi.waitFor(() => expect(textsOf(owner)).toEqual(['Work', 'A, corrected']));
  owner.latest.answer('Done');
  await vi.waitFor(() => expect(queue.read().activeResponseId).toBeUndefined());
  expect(owner.started).toHaveLength(2);
});

test('a queue in which the user sees nothing does not stay paused', async () => {
  const { service, owner, queue, send } = await startBusy();
  const inputId = await send('A');
  queue.pause();
  await service.create(context, { clientRequestId: 'ask', input: 'Ask' });
  owner.latest.answer('Done');
  await vi.waitFor(() => expect(queue.read().activeResponseId).toBeUndefined());
  queue.remove('window', { inputId, expectedRevision: 1 });
  await vi.waitFor(() => expect(textsOf(owner)).toEqual(['Work', 'Ask']));
});
