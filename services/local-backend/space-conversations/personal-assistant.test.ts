import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { createInterface } from 'node:readline';
import { expect, onTestFinished, test } from 'vitest';
import { findConfinementObstacle } from '#platform/confined-worker/confined-worker.ts';
import { resolveJudgedPath } from '#platform/system/judged-path.ts';
import { SESSIONS_PATH } from '#shared/cloud-sessions/protocol.ts';
import {
  ASSISTANT_TASKS_PATH,
  type AssistantProfile,
  type AssistantTaskPage,
  PERSONAL_ASSISTANT_PATH,
} from '#shared/spaces/assistant.ts';
import type { SpaceMessage } from '#shared/spaces/conversation.ts';
import type { Space } from '#shared/spaces/records.ts';
import { bundleProgram } from '#test/bundle-program.ts';
import { eventually } from '#test/eventually.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { EchoRunner, ScriptedRunner } from '../sessions/test-runner.ts';
import type { ServicesOptions } from '../services.ts';
import { bearerOf } from '../sign-in/accounts.ts';
import { callerOf } from '../spaces/test-spaces.ts';
import { installAgent } from '../task-runner/test/agent-program.ts';
import { startTestBackend, type TestBackend } from '../test-backend.ts';
import { linesOf, TestMember } from './test/test-member.ts';

const obstacle = await findConfinementObstacle();
const doomedBackEnd = bundleProgram(path.join(import.meta.dirname, 'test/doomed-back-end.ts'));

async function open(options: Partial<ServicesOptions>): Promise<TestBackend> {
  const backend = await startTestBackend({ folder: temporaryDirectory(), ...options });
  onTestFinished(() => backend.close());
  return backend;
}

/** Creates the assistant of the local user, and connects the user's computer. */
async function meet(backend: TestBackend): Promise<TestMember> {
  const request = { name: 'Ada', user_title: 'Captain' };
  const key = { 'idempotency-key': 'once' };
  const call = callerOf(backend, 'local');
  const { data } = await call<AssistantProfile>('POST', PERSONAL_ASSISTANT_PATH, request, key);
  const { space_id: id, conversation_id } = data.assistant!;
  return TestMember.connect(backend, 'local', { id, conversation_id });
}

test('a user creates one assistant, and each account has its own', async () => {
  const backend = await open({ taskRunner: new EchoRunner() });
  const alex = callerOf(backend, 'local');
  const create = (name: string, key: string) => {
    const headers = { 'idempotency-key': key };
    return alex('POST', PERSONAL_ASSISTANT_PATH, { name, user_title: '' }, headers);
  };
  expect((await alex('GET', PERSONAL_ASSISTANT_PATH)).data).toEqual({ status: 'NONE' });
  expect((await create(' \n ', 'blank')).status).toBe(400);
  const [first, repeated] = await Promise.all([create('Ada\n', 'one'), create('Bob', 'two')]);
  expect(first.data).toMatchObject({
    status: 'READY',
    profile: { name: 'Ada', user_title: '' },
    assistant: { can_execute: true },
  });
  expect(repeated.data).toEqual(first.data);
  expect((await alex('GET', PERSONAL_ASSISTANT_PATH)).data).toEqual(first.data);
  const work = callerOf(backend, 'local-harbour');
  expect((await work('GET', PERSONAL_ASSISTANT_PATH)).data).toEqual({ status: 'NONE' });
});

test('without a program that runs its turns, the assistant says what is missing', async () => {
  const backend = await open({});
  const alex = await meet(backend);
  const { data } = await alex.call<AssistantProfile>('GET', PERSONAL_ASSISTANT_PATH);
  expect(data.assistant?.can_execute).toBe(false);
  await alex.send('Hello');
  await eventually(async () => (await alex.messages()).at(-1)?.outcome).toBe('failed');
  const [line] = linesOf((await alex.messages()).at(-1)!);
  expect(line).toMatchObject({ event: { error: { data: { code: 'TASKS_UNAVAILABLE' } } } });
});

test('a killed back end loses no message, and its assistant reads each once', async () => {
  const folder = temporaryDirectory();
  const sent: string[] = [];
  for (const count of [1, 20, 100]) {
    const child = spawn(process.execPath, [doomedBackEnd, folder], {
      stdio: ['ignore', 'pipe', 'inherit'],
    });
    onTestFinished(() => void child.kill('SIGKILL'));
    const closed = once(child, 'close');
    let received = 0;
    for await (const id of createInterface(child.stdout)) {
      sent.push(id);
      received += 1;
      if (received === count) child.kill('SIGKILL');
    }
    await closed;
  }
  const backend = await open({ folder, taskRunner: new ScriptedRunner() });
  const alex = await meet(backend);
  await eventually(async () => (await alex.read()).assistant.state).toBe('idle');
  const messages: SpaceMessage[] = [];
  for (let page = await alex.read('limit=100'); ;) {
    messages.unshift(...page.messages);
    if (!page.hasMoreBefore) break;
    page = await alex.read(`limit=100&before=${page.messages[0]?.sequence}`);
  }
  const answers = messages.filter(({ sender }) => sender.kind === 'assistant');
  expect(answers.map(({ messageStatus }) => messageStatus)).not.toContain('streaming');
  const [session] = backend.sessions.list(`space:${alex.space.id}`);
  const { log, turn } = session!;
  const prompts = Array.from(turn.prompts.values(), (position) => log.read(position - 1)[0]);
  const wasRead = prompts.join('\n');
  for (const id of sent) {
    expect(messages.filter(({ text }) => text === id)).toHaveLength(1);
    expect(wasRead.split(id)).toHaveLength(2);
  }
}, 120_000);

test.skipIf(obstacle)(
  'the assistant reads and makes files, remembers, and starts tasks',
  async () => {
    const folder = temporaryDirectory();
    const backend = await open({ folder, agentFolder: await installAgent(folder) });
    const alex = await meet(backend);
    const plan = path.join(folder, 'plan.txt');
    writeFileSync(plan, 'Plant tulips');
    const source = await resolveJudgedPath(plan);
    await backend.spaceDrive.addFile(alex.space.id, { id: 'plan', name: 'plan.txt', source });

    const shared = '../space/materials/plan.txt';
    const command = `mkdir -p output; cp ${shared} output/plan.txt; echo more >> ${shared}; cat ${shared}`;
    const task = { name: 'Garden', instructions: 'list the files' };
    backend.models.arrange([
      { toolCalls: [{ name: 'Bash', input: { command } }] },
      { toolCalls: [{ name: 'mcp__tasks__start_task', input: task }] },
      { text: 'Done' },
    ]);
    await alex.send('Copy the plan');
    await eventually(async () => (await alex.messages()).at(-1)?.outcome).toBe('completed');
    const answer = (await alex.messages()).at(-1)!;
    expect(answer.text).toBe('Done');
    const name = 'plan.txt';
    expect(answer.files).toMatchObject([{ collection: 'materials', name }]);
    const steps = JSON.stringify(linesOf(answer));
    expect(steps).toContain('Plant tulips');
    expect(steps).toContain('Read-only file system');
    const [, first] = backend.faultInjector.received.filter((request) =>
      JSON.stringify(request.body ?? '').includes('Copy the plan'),
    );
    expect(JSON.stringify(first?.body)).toMatch(/You are Ada.*Captain/);

    const listTasks = async () =>
      (await alex.call<AssistantTaskPage>('GET', ASSISTANT_TASKS_PATH)).data.items;
    // The task that was started uses the same models, and would take the next answers.
    await eventually(async () => (await listTasks())[0]?.status).toBe('idle');
    const change = `cp ../space/materials/${name} output/; echo Roses >> output/${name}`;
    backend.models.arrange([
      { toolCalls: [{ name: 'Bash', input: { command: change } }] },
      { text: 'Changed' },
    ]);
    await alex.send('Add roses');
    await eventually(async () => (await alex.messages()).at(-1)?.text).toBe('Changed');
    await eventually(async () => (await alex.messages()).at(-1)?.files).toMatchObject([{ name }]);
    const [material, ...others] = backend.spaceDrive.listFiles(alex.space.id);
    expect(others).toEqual([]);
    expect(readFileSync(material!.file, 'utf8')).toBe('Plant tulipsRoses\n');

    const [started] = await listTasks();
    expect(started).toMatchObject({ name: 'Garden' });
    await alex.call('DELETE', `${SESSIONS_PATH}/${started?.session_id}`);
    expect(await listTasks()).toEqual([]);

    const schedule = { kind: 'at', at: '2099-05-01T09:00' };
    const reminder = { name: 'Garden', instructions: 'Say: water the tulips', schedule };
    backend.models.arrange([
      { toolCalls: [{ name: 'mcp__tasks__schedule_task', input: reminder }] },
      { text: 'Then not' },
    ]);
    await alex.send('Remind me');
    await eventually(async () => (await alex.read()).assistant.state).toBe('waiting');
    const { messageId: request } = (await alex.messages()).at(-1)!;
    await alex.answer(request, { kind: 'select', optionId: 'reject', text: 'At 10, please' });
    await eventually(async () => (await alex.messages()).at(-1)?.outcome).toBe('completed');
    expect(JSON.stringify(linesOf((await alex.messages()).at(-1)!))).toContain('At 10, please');

    // The practice model answers.
    await alex.send('Write a report');
    await eventually(async () => (await alex.messages()).at(-1)?.outcome).toBe('completed');
    expect((await alex.messages()).at(-1)?.files).toMatchObject([{ name: 'practice-report.md' }]);
    await alex.send('ask me');
    await eventually(async () => (await alex.read()).assistant.state).toBe('waiting');
    const { messageId } = (await alex.messages()).at(-1)!;
    const answers = [{ questionId: 'q1', values: ['A walk'] }];
    expect(await alex.answer(messageId, { kind: 'question', answers })).toMatchObject({
      status: 202,
    });
    await eventually(async () => (await alex.messages()).at(-1)?.outcome).toBe('completed');
    expect((await alex.messages()).at(-1)?.text).toContain('A walk');
  },
);

test.skipIf(obstacle)(
  'a conversation that the model refuses is followed by a new one',
  async () => {
    const folder = temporaryDirectory();
    const backend = await open({ folder, agentFolder: await installAgent(folder) });
    const alex = await meet(backend);
    const refusal = { match: 'Poison', error: { status: 422 } };
    backend.models.arrange(Array.from({ length: 9 }, () => refusal));
    const outcomes: unknown[] = [];
    for (const text of ['Plant tulips', 'Poison', 'Go on', 'Hello again', 'And now']) {
      await alex.send(text);
      await eventually(async () => (await alex.messages()).at(-1)?.outcome).toBeDefined();
      outcomes.push((await alex.messages()).at(-1)?.outcome);
    }
    expect(outcomes).toEqual(['completed', 'failed', 'failed', 'completed', 'completed']);
    const requests = backend.faultInjector.received.map(({ body }) => JSON.stringify(body ?? ''));
    expect(requests.findLast((body) => body.includes('And now'))).toMatch(
      /Plant tulips.*Hello again/,
    );
  },
);

test.skipIf(obstacle)('in a team space, each member works with their own access', async () => {
  const folder = temporaryDirectory();
  const backend = await open({ folder, agentFolder: await installAgent(folder) });
  const request = { name: 'Fair', member_ids: ['user-robin'] };
  const owner = callerOf(backend, 'local-harbour');
  const { data: space } = await owner<Space>('POST', '/space/v2/spaces', request);
  const users: string[][] = [];
  for (const identityId of ['local-harbour', 'robin-harbour']) {
    backend.faultInjector.received.length = 0;
    const member = await TestMember.connect(backend, identityId, space);
    await member.send('Hello');
    await eventually(async () => (await member.messages()).at(-1)?.outcome).toBe('completed');
    const tokens = backend.faultInjector.received
      .filter(({ path: address }) => address === '/v1/messages')
      .map(({ headers }) => backend.accounts.checkModelKey(bearerOf({ headers })));
    users.push([...new Set(tokens.map((access) => access?.identity.id ?? ''))]);
  }
  expect(users).toEqual([['local-harbour'], ['robin-harbour']]);
});

test.skipIf(obstacle)(
  'a site that members have allowed is asked about when one has left',
  async () => {
    const folder = temporaryDirectory();
    const backend = await open({
      folder,
      agentFolder: await installAgent(folder),
      openConnection: () => Promise.reject(new Error('No network')),
    });
    const owner = callerOf(backend, 'local-harbour');
    const request = { name: 'Fair', member_ids: ['user-robin'] };
    const { data: space } = await owner<Space>('POST', '/space/v2/spaces', request);
    const alex = await TestMember.connect(backend, 'local-harbour', space);
    const robin = await TestMember.connect(backend, 'robin-harbour', space);
    /** Has the assistant open the site. Returns whether it has asked. */
    const visit = async (member: TestMember): Promise<boolean> => {
      const command = 'curl -s http://site.example';
      backend.models.arrange([
        { toolCalls: [{ name: 'Bash', input: { command } }] },
        { text: 'Ok' },
      ]);
      const { messageId } = await member.send('Go on');
      const answered = async () => {
        const { messages, assistant } = await member.read();
        const isLast =
          messages.findLast(({ sender }) => sender.kind === 'member')?.messageId === messageId;
        return isLast && assistant.state;
      };
      await expect.poll(answered).toMatch(/waiting|idle/);
      if ((await answered()) === 'idle') return false;
      const { messageId: question } = (await member.messages()).at(-1)!;
      await member.answer(question, { kind: 'select', optionId: 'allow' });
      await eventually(answered).toBe('idle');
      return true;
    };
    expect([await visit(robin), await visit(alex)]).toEqual([true, false]);
    const removal = `/space/v1/spaces/${space.id}/members/batch-remove`;
    expect((await owner('POST', removal, { member_ids: ['user-robin'] })).status).toBe(200);
    expect([await visit(alex), await visit(alex)]).toEqual([true, false]);
  },
);
