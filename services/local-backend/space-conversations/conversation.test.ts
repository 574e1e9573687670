import { randomUUID } from 'node:crypto';
import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import type { SpaceInteraction, SpaceMessage } from '#shared/spaces/conversation.ts';
import type { Space } from '#shared/spaces/records.ts';
import { eventually } from '#test/eventually.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { FileCatalogue } from '../file-store/file-catalogue.ts';
import { ScriptedRunner, update } from '../sessions/test-runner.ts';
import { callerOf } from '../spaces/test-spaces.ts';
import { startTestBackend } from '../test-backend.ts';
import { ConversationStore } from './conversation-store.ts';
import { linesOf, TestMember } from './test/test-member.ts';

/** Starts a back end in which Alex owns a space, and Robin belongs to it. */
async function open(folder = temporaryDirectory(), known?: Space) {
  const runner = new ScriptedRunner();
  const backend = await startTestBackend({ folder, taskRunner: runner });
  let isOpen = true;
  const close = async (): Promise<void> => {
    if (isOpen) await backend.close();
    isOpen = false;
  };
  onTestFinished(close);
  const create = { name: 'Spring fair', member_ids: ['user-robin'] };
  const owner = callerOf(backend, 'local-harbour');
  const space = known ?? (await owner<Space>('POST', '/space/v2/spaces', create)).data;
  const alex = await TestMember.connect(backend, 'local-harbour', space);
  const robin = await TestMember.connect(backend, 'robin-harbour', space);
  return { backend, folder, space, runner, alex, robin, close };
}

const textsOf = (messages: SpaceMessage[]) => messages.map(({ text }) => text);
const isIdle = async (member: TestMember) => (await member.read()).assistant.state === 'idle';

test('members and their assistant write in one conversation, and everybody hears of it', async () => {
  const { backend, space, alex, robin, runner } = await open();
  const commandId = randomUUID();
  const first = await alex.send('Only for us', { commandId, isForAssistant: false });
  expect(await alex.send('Only for us', { commandId, isForAssistant: false })).toEqual(first);
  const path = `/space/v1/spaces/${space.id}/conversation/commands/${commandId}`;
  expect((await alex.call('GET', path)).data).toEqual(first);
  expect((await robin.call('GET', path)).status).toBe(404);
  await robin.send('one two', { replyTo: first.messageId });
  await eventually(async () => (await alex.messages()).at(-1)?.messageStatus).toBe('final');

  const messages = await alex.messages();
  expect(await robin.messages()).toEqual(messages);
  expect(messages).toMatchObject([
    { text: 'Only for us', sender: { name: 'Alex' }, sequence: 1, threadId: null },
    { text: 'one two', sender: { name: 'Robin' }, threadId: first.messageId },
    { sender: { kind: 'assistant' }, outcome: 'completed', threadId: first.messageId },
  ]);
  // The runner repeats what it has read, without the spaces.
  expect(messages[2]?.text).toMatch(
    /"Robin"wrote[^]*Itanswersthismessageof"Alex":"Onlyforus"[^]*onetwo$/,
  );
  expect(linesOf(messages[2]!)).toMatchObject([{ event: {} }, { event: { result: {} } }]);
  expect(runner.prompts).toEqual([messages[2]?.messageId]);
  // Nobody finds the assistant's session among their tasks.
  expect(backend.sessions.list('local-harbour')).toEqual([]);
  const { revision } = await alex.read();
  for (const { pushes } of [alex, robin])
    await eventually(() => pushes.at(-1)).toMatchObject({ type: 'conversation', revision });
});

test('readers get pages, and then only what has changed', async () => {
  const { alex, robin } = await open();
  const ids: (string | undefined)[] = [];
  for (const text of ['a', 'b', 'c', 'd', 'e'])
    ids.push((await alex.send(text, { isForAssistant: false })).messageId);
  const newest = await robin.read('limit=2');
  expect([textsOf(newest.messages), newest.hasMoreBefore]).toEqual([['d', 'e'], true]);
  const older = await robin.read(`limit=3&before=${newest.messages[0]?.sequence}`);
  expect([textsOf(older.messages), older.hasMoreBefore]).toEqual([['a', 'b', 'c'], false]);

  await robin.command({ kind: 'react', messageId: ids[1], emoji: '👍', isSet: true });
  await alex.command({ kind: 'remove', messageId: ids[0] });
  const changes = await robin.read(`limit=1&after_revision=${newest.revision}`);
  expect(changes).toMatchObject({
    hasMoreAfter: true,
    messages: [{ text: 'b', reactions: [{ emoji: '👍', memberIds: ['user-robin'] }] }],
  });
  expect(await robin.read(`limit=1&after_revision=${changes.revision}`)).toMatchObject({
    hasMoreAfter: false,
    messages: [{ messageId: ids[0], text: '', visibility: 'removed' }],
  });
});

test('members change their own messages, and the owner removes any', async () => {
  const { alex, robin } = await open();
  const silent = { isForAssistant: false };
  const { messageId: ofAlex } = await alex.send('From Alex', silent);
  const { messageId: ofRobin } = await robin.send('From Robin', silent);
  const revisionOf = async (id: string | undefined) =>
    (await alex.messages()).find(({ messageId }) => messageId === id)?.revision;
  const edit = async (member: TestMember, messageId: string | undefined, revision?: number) => {
    const expectedRevision = revision ?? (await revisionOf(messageId));
    const command = { kind: 'edit', messageId, expectedRevision, text: 'Changed' };
    return (await member.command(command)).code ?? 'done';
  };
  const remove = async (member: TestMember, messageId: string | undefined) =>
    (await member.command({ kind: 'remove', messageId })).code ?? 'done';
  expect(await edit(robin, ofAlex)).toBe('FORBIDDEN');
  expect(await edit(alex, ofRobin)).toBe('FORBIDDEN');
  expect(await edit(alex, ofAlex, 0)).toBe('CONFLICT');
  expect(await edit(alex, ofAlex)).toBe('done');
  expect(await remove(robin, ofAlex)).toBe('FORBIDDEN');
  expect(await remove(alex, ofRobin)).toBe('done');
  expect(await remove(alex, ofRobin)).toBe('NOT_FOUND');
  expect(await alex.send(' ', silent)).toMatchObject({ status: 'FAILED', code: 'INVALID' });
  const unknown = { ...silent, replyTo: randomUUID() };
  expect(await alex.send('To nothing', unknown)).toMatchObject({ code: 'NOT_FOUND' });
  // Alex has begun this reply before the message was removed.
  await alex.send('To it', { ...silent, replyTo: ofRobin });
  expect(await robin.messages()).toMatchObject([
    { text: 'Changed' },
    { text: 'To it', replyTo: ofRobin, threadId: ofRobin },
  ]);
});

test('what arrives during a turn waits and is read together, and a turn can be stopped', async () => {
  const { alex, robin, runner } = await open();
  await alex.send('now wait');
  await eventually(async () => (await alex.read()).assistant.state).toBe('running');
  const [second, third] = [await robin.send('Also this'), await alex.send('And that')];
  const removed = await alex.send('Not this');
  await alex.command({ kind: 'remove', messageId: removed.messageId });
  const { assistant } = await robin.read();
  expect(assistant.queuedMessageIds).toEqual([second.messageId, third.messageId]);
  await robin.command({ kind: 'stop', messageId: assistant.messageId });
  await eventually(() => runner.prompts.length).toBe(2);
  await eventually(() => isIdle(alex)).toBe(true);
  const answers = (await alex.messages()).filter(({ sender }) => sender.kind === 'assistant');
  expect(answers).toHaveLength(2);
  expect(answers[1]?.text).toMatch(/"Robin"wrote[^]*Alsothis[^]*"Alex"wrote[^]*Andthat$/);
  expect(answers[1]?.text).not.toContain('Not');
});

test('a question is answered by one member, once and completely', async () => {
  const { alex, robin, runner, space } = await open();
  await alex.send('now ask');
  await eventually(async () => (await robin.read()).assistant.state).toBe('waiting');
  const card = (await robin.messages()).at(-1)!;
  const [line] = linesOf(card);
  const outputId = card.messageId;
  expect(line?.action).toEqual({
    submit_protocol: 'ask_human/v2',
    interaction: { output_id: outputId },
  });
  expect(JSON.parse(String(line?.a2ui))).toMatchObject({
    updateComponents: {
      components: [
        { component: 'ChoicePicker', label: 'Which colour?', value: { '@path': '/q1' } },
        { component: 'TextField', label: 'Why?', value: { '@path': '/q2' } },
      ],
    },
  });
  const reply = (questionId: string, ...values: string[]): SpaceInteraction['reply'] => ({
    kind: 'question',
    answers: [{ questionId, values }],
  });
  expect(await robin.answer(outputId, reply('q2', 'One', 'Two'))).toEqual({
    status: 400,
    body: {
      outputId,
      code: 'INVALID_SUBMISSION',
      fieldErrors: [{ field: 'q2', path: '/q2', code: 'TOO_MANY', message: 'TOO_MANY' }],
    },
  });
  expect(await robin.answer(outputId, reply('q1', 'Red', 'Blue'))).toEqual({
    status: 202,
    body: { outputId, code: 'SUBMISSION_ACCEPTED', state: 'ANSWERED' },
  });
  expect(await alex.answer(outputId, reply('q1', 'Blue'))).toMatchObject({ status: 409 });
  expect(runner.answers).toMatchObject([{ answerTexts: ['Red, Blue', '(no answer)'] }]);
  await eventually(() => isIdle(alex)).toBe(true);
  const path = `/space/v1/spaces/${space.id}/conversation/messages/${outputId}`;
  const settled = { visibility: 'removed', answeredBy: { name: 'Robin' } };
  expect((await alex.call('GET', path)).data).toMatchObject(settled);

  await alex.send('now host');
  await eventually(async () => (await robin.read()).assistant.state).toBe('waiting');
  const approval = (await robin.messages()).at(-1)!;
  expect(approval.text).toBe('a.org');
  const nothing: SpaceInteraction['reply'] = { kind: 'question', answers: [] };
  expect(await alex.answer(approval.messageId, nothing)).toMatchObject({ status: 400 });
  const choice = { kind: 'select', optionId: 'no' } as const;
  expect(await alex.answer(approval.messageId, choice)).toMatchObject({ status: 202 });
  expect(runner.answers.at(-1)).toEqual({ outcome: 'selected', optionId: 'no' });
});

test('a removed member hears of that, and then sees and changes nothing more', async () => {
  const { alex, robin, space } = await open();
  await robin.send('now ask');
  await eventually(async () => (await alex.read()).assistant.state).toBe('waiting');
  const { messageId } = (await alex.messages()).at(-1)!;
  const members = `/space/v1/spaces/${space.id}/members`;
  await alex.call('POST', `${members}/batch-remove`, { member_ids: ['user-robin'] });
  // The assistant does not go on with what belongs to somebody who has left.
  await eventually(() => isIdle(alex)).toBe(true);
  await alex.send('now');
  await eventually(() => isIdle(alex)).toBe(true);
  expect(await robin.answer(messageId, { kind: 'cancel' })).toMatchObject({ status: 403 });
  expect(robin.pushes.at(-1)).toEqual({ type: 'space', spaceId: space.id, change: 'removed' });
  const conversation = `/space/v1/spaces/${space.id}/conversation`;
  expect((await robin.call('GET', `${conversation}/messages`)).status).toBe(404);
  expect((await robin.call('POST', `${conversation}/commands`, {})).status).toBe(404);
  expect(await alex.command({ kind: 'stop', messageId: 'unknown' })).toMatchObject({
    code: 'NOT_FOUND',
  });
});

test('after a restart, the conversation goes on without a loss or a repetition', async () => {
  const { alex, space, folder, close } = await open();
  await alex.send('now wait');
  await eventually(async () => (await alex.read()).assistant.state).toBe('running');
  await alex.send('Next');
  await close();
  const next = await open(folder, space);
  await eventually(() => isIdle(next.alex)).toBe(true);
  const messages = await next.alex.messages();
  expect(messages).toMatchObject([
    { text: 'now wait' },
    { outcome: 'failed' },
    { text: 'Next' },
    { outcome: 'completed' },
  ]);
  expect(linesOf(messages[1]!).at(-1)).toMatchObject({ event: { error: {} } });
  expect(next.runner.prompts).toEqual([messages[3]?.messageId]);
  expect(next.backend.sessions.list(`space:${space.id}`)).toHaveLength(1);
});

test('a killed process leaves no conversation of a deleted space', async () => {
  const { alex, space, folder, close, backend } = await open();
  await alex.send('Secret');
  await eventually(() => isIdle(alex)).toBe(true);
  // The process ends before it has deleted the session, too.
  backend.spaces.store.delete(space.id);
  await close();
  const { backend: next } = await open(folder);
  expect(next.sessions.list(`space:${space.id}`)).toEqual([]);
});

test('the assistant never works for somebody who has left with the model of another member', async () => {
  const { alex, robin, space, folder, close, backend } = await open();
  await alex.send('now');
  await eventually(() => isIdle(alex)).toBe(true);
  const { messageId = '' } = await robin.send('Mine', { isForAssistant: false });
  // The process ends before it has given the message to the agent.
  const store = new ConversationStore(backend.spaces.database);
  const message = store.find(space.id, messageId)!;
  store.add({ ...message, messageId: 'question' }, 'robin-harbour');
  store.add({ ...message, messageId: 'answer', contentType: 'text/agent' });
  store.assign('question', 'answer');
  store.setAnswer(space.id, 'answer');
  backend.spaces.store.removeMembers(space.id, ['robin-harbour']);
  await close();
  const next = await open(folder, space);
  await eventually(async () => (await next.alex.messages()).at(-1)?.outcome).toBe('failed');
  expect(next.runner.prompts).toEqual([]);
});

test('a damaged database of the spaces keeps nobody from working', async () => {
  const folder = temporaryDirectory();
  mkdirSync(path.join(folder, 'spaces'));
  writeFileSync(path.join(folder, 'spaces/spaces.sqlite'), 'no database'.repeat(100));
  const backend = await startTestBackend({ folder });
  onTestFinished(() => backend.close());
  const alex = callerOf(backend, 'local-harbour');
  expect((await alex('GET', '/space/v1/capabilities')).status).toBe(200);
});

test('a session that has become long begins a new log, and the conversation stays', async () => {
  const { alex, space, backend } = await open();
  await alex.send('First');
  await eventually(() => isIdle(alex)).toBe(true);
  const [session] = backend.sessions.list(`space:${space.id}`);
  for (let count = 0; count < 20_000; count++)
    session!.append(update('agent_message_chunk', 'late'));
  await alex.send('Second');
  await eventually(async () => (await alex.messages()).length).toBe(4);
  await eventually(() => isIdle(alex)).toBe(true);
  expect(session!.lastSeqId).toBeLessThan(20);
  const answers = (await alex.messages()).filter(({ sender }) => sender.kind === 'assistant');
  expect(answers.map(({ text }) => /\w+$/.exec(text)?.[0])).toEqual(['First', 'Second']);
});

test('after two refusals in a row, the assistant is told anew what it has heard before', async () => {
  const { alex } = await open();
  const say = async (text: string): Promise<string> => {
    await alex.send(text);
    await eventually(() => isIdle(alex)).toBe(true);
    return (await alex.messages()).at(-1)!.text;
  };
  await alex.send('Among us', { isForAssistant: false });
  for (const text of ['Tulips', 'now refuse']) await say(text);
  expect(await say('Roses')).not.toContain('Tulips');
  for (const text of ['now refuse', 'and refuse']) await say(text);
  const answer = await say('Next');
  expect(answer).toMatch(/Tulips[^]*Roses[^]*Next$/);
  for (const omitted of ['Among', 'refuse']) expect(answer).not.toContain(omitted);
  expect(await say('Last')).not.toContain('Tulips');
});

test('the files of a turn arrive in the materials, where they replace nothing of other people', async () => {
  const { alex, space, folder, backend } = await open();
  const { entries } = backend.spaceDrive.state;
  const owner = `space:${space.id}`;
  await alex.send('First');
  await eventually(() => isIdle(alex)).toBe(true);
  const [session] = backend.sessions.list(owner);
  for (const count of [1, 2, 3]) {
    await alex.send('now ask');
    await eventually(async () => (await alex.read()).assistant.state).toBe('waiting');
    const catalogue = new FileCatalogue(folder, owner);
    const id = randomUUID();
    writeFileSync(catalogue.pathOfBlob(id), `Version ${count}`);
    const now = new Date().toISOString();
    catalogue.save({
      id,
      path: `/nuvik-code/${session?.record.id}/output/plan.txt`,
      blob: id,
      size: 9,
      mime_type: 'text/plain',
      metadata: {},
      revision: 1,
      created_at: now,
      updated_at: now,
      last_accessed_at: null,
      favorited_at: null,
    });
    const { messageId } = (await alex.messages()).at(-1)!;
    await alex.answer(messageId, { kind: 'cancel' });
    await eventually(() => isIdle(alex)).toBe(true);
    const place = { spaceId: space.id, collection: 'materials' } as const;
    const plan = entries.findByPath(place, '/plan.txt')!;
    // A member changes the second version.
    if (count === 2) entries.replace(plan, { ...plan, sourceKey: null });
  }
  const files = (await alex.messages()).flatMap((message) => message.files);
  const [first, second, third] = files.map(({ entryId }) => entryId);
  expect(second).toBe(first);
  const stored = backend.spaceDrive.listFiles(space.id);
  expect(new Set(stored.map(({ id }) => id))).toEqual(new Set([first, third]));
});
