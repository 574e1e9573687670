import { appendFileSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { eventually } from '#test/eventually.ts';
import { holdCommand } from '#test/held-command.ts';
import { isRunning } from '#test/processes.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { AGENT_RUNTIME_ERROR_CODE, INVALID_SESSION_EXIT_CODE } from './session/runtime-error.ts';
import { startModelServer } from './test/model-server.ts';
import { openSession } from './test/open-session.ts';

test('streams an answer, runs read-only tools in parallel and returns their results', async () => {
  const server = await startModelServer([
    {
      thinking: 'Both files.',
      text: 'I look. ',
      calls: [
        { name: 'Read', input: { file_path: 'a.txt' } },
        { name: 'Read', input: { file_path: 'b.txt' } },
      ],
    },
    { text: 'One and two.' },
  ]);
  const session = await openSession(temporaryDirectory(), server.baseUrl);
  writeFileSync(path.join(session.cwd, 'a.txt'), 'one');
  writeFileSync(path.join(session.cwd, 'b.txt'), 'two');

  expect(await session.turn('What is in the files?')).toMatchObject({
    subtype: 'success',
    result: 'One and two.',
    num_turns: 2,
    usage: { input_tokens: 20, output_tokens: 10 },
  });
  expect(server.requests[1]?.messages).toMatchObject([
    { role: 'user', content: [{ text: 'What is in the files?' }] },
    { role: 'assistant', content: [{ type: 'thinking', signature: 'signed' }, {}, {}, {}] },
    {
      role: 'user',
      content: [
        { type: 'tool_result', tool_use_id: 'call-1-0', content: '1\tone' },
        { type: 'tool_result', tool_use_id: 'call-1-1', content: '1\ttwo' },
      ],
    },
  ]);
});

test('a text that was cut inside an emoji does not make the request invalid', async () => {
  const server = await startModelServer([{ text: 'Yes.' }]);
  const session = await openSession(temporaryDirectory(), server.baseUrl);
  await session.turn(String.raw`C:\ud83d ` + '😀😀'.slice(0, 3));
  expect(server.requests[0]?.messages).toMatchObject([
    { content: [{ text: String.raw`C:\ud83d ` + '😀\ufffd' }] },
  ]);
});

test('a model that cannot see is not shown the images that another one saw', async () => {
  const server = await startModelServer([{ text: 'A dot.' }, { text: 'I cannot see it.' }]);
  let readsImages = true;
  const session = await openSession(temporaryDirectory(), server.baseUrl, {
    model: () => ({ id: 'm', contextWindow: 100_000, maxOutputTokens: 1000, readsImages }),
  });
  const data =
    'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';
  const image = {
    type: 'image',
    source: { type: 'base64', media_type: 'image/png', data },
  } as const;
  const seen = session.turn();
  session.send('', {
    message: { role: 'user', content: [image, { type: 'text', text: 'What?' }] },
  });
  await seen;
  readsImages = false;
  await session.turn('And now?');
  const [first, second] = server.requests.map(({ messages }) => JSON.stringify(messages));
  expect(first).toContain(data);
  expect(second).not.toContain(data);
  expect(second).toContain('[An image that you cannot see.]');
});

test('an interrupt ends the running command with its children, and the next turn is valid', async () => {
  const server = await startModelServer([
    { calls: [{ name: 'Bash', input: { command: 'sleep 600 & echo $! > child; wait' } }] },
    { text: 'Stopped.' },
  ]);
  const session = await openSession(temporaryDirectory(), server.baseUrl);
  const ended = session.turn('Wait.');
  const readChild = () => Number(readFileSync(path.join(session.cwd, 'child'), 'utf8'));
  await eventually(readChild).toBeGreaterThan(0);
  const child = readChild();
  await session.agent.interrupt();

  expect(await ended).toMatchObject({ is_error: true, terminal_reason: 'interrupted' });
  await eventually(() => isRunning(child)).toBe(false);
  await session.turn('And now?');
  expect(server.requests[1]?.messages.at(-1)?.content).toMatchObject([
    { type: 'tool_result', tool_use_id: 'call-1-0', is_error: true },
    { type: 'text', text: 'And now?' },
  ]);
});

test('an interrupt closes a request that hangs', async () => {
  const server = await startModelServer([{ isSilent: true }]);
  const session = await openSession(temporaryDirectory(), server.baseUrl);
  const ended = session.turn('Hello?');
  await eventually(() => server.requests).toHaveLength(1);
  await session.agent.interrupt();
  expect((await ended).terminal_reason).toBe('interrupted');
});

test('a session goes on after a crash in the middle of an answer', async () => {
  const directory = temporaryDirectory();
  const first = await startModelServer([
    { text: 'Hello.' },
    { text: 'The half of an', isSilent: true },
  ]);
  const crashed = await openSession(directory, first.baseUrl);
  await crashed.turn('Hi');
  crashed.send('Tell me more');
  const file = crashed.transcript;
  await eventually(() => readFileSync(file, 'utf8')).toContain('half of an');
  appendFileSync(file, '{"type":"assistant","message":{"ro');

  const second = await startModelServer([{ text: 'answer.' }]);
  const resumed = await openSession(directory, second.baseUrl, { resume: true });
  await resumed.turn('Go on');
  expect(second.requests[0]?.messages.map(({ content }) => content)).toMatchObject([
    [{ text: 'Hi' }],
    [{ text: 'Hello.' }],
    [{ text: 'Tell me more' }],
    [{ text: 'The half of an' }],
    [{ text: 'Go on' }],
  ]);
  const lines = readFileSync(file, 'utf8').trimEnd().split('\n');
  expect(lines.map((line) => JSON.parse(line).type)).not.toContain(undefined);
});

test('a session that is gone cannot be resumed', async () => {
  const opening = openSession(temporaryDirectory(), 'http://127.0.0.1:9', { resume: true });
  await expect(opening).rejects.toMatchObject({
    code: AGENT_RUNTIME_ERROR_CODE,
    exitCode: INVALID_SESSION_EXIT_CODE,
  });
});

test('a full context is compacted, and the open question is kept verbatim', async () => {
  const server = await startModelServer([
    { text: 'Long answer.', inputTokens: 90_000 },
    { text: 'They like blue.' },
    { text: 'Blue.' },
  ]);
  const session = await openSession(temporaryDirectory(), server.baseUrl);
  await session.turn('I like blue.');
  expect((await session.turn('What do I like?')).result).toBe('Blue.');

  expect(server.requests[2]?.messages).toMatchObject([
    {
      role: 'user',
      content: [{ text: expect.stringContaining('They like blue.') }, { text: 'What do I like?' }],
    },
  ]);
  const compactions = session.messages.filter(
    (message) => message.type === 'system' && message.subtype === 'compaction',
  );
  expect(compactions).toMatchObject([
    { status: 'in-progress' },
    { status: 'completed', summary: 'They like blue.' },
  ]);
});

test('a server that counts absurdly has the conversation summarised only once', async () => {
  const answers = ['One.', 'A summary.', 'Two.', 'Three.', 'Four.'];
  const server = await startModelServer(answers.map((text) => ({ text, inputTokens: 9e15 })));
  const session = await openSession(temporaryDirectory(), server.baseUrl);
  const results = [];
  for (const question of ['1', '2', '3', '4']) results.push((await session.turn(question)).result);
  expect(results).toEqual(['One.', 'Two.', 'Three.', 'Four.']);
});

test('the user can ask for a summary, once there is something to summarise', async () => {
  const server = await startModelServer([
    { text: 'Hello.' },
    { text: 'We said hello.' },
    { text: 'Hello again.' },
  ]);
  const session = await openSession(temporaryDirectory(), server.baseUrl);
  expect(await session.turn('/compact')).toMatchObject({
    is_error: true,
    errors: ['Compaction returned no result (status=7).'],
  });
  await session.turn('Hi');
  const reminder = '<system-reminder>\nIt is Monday.\n</system-reminder>\n';
  expect(await session.turn(`${reminder}/compact keep the names`)).toMatchObject({
    subtype: 'success',
    result: 'We said hello.',
  });
  expect(JSON.stringify(server.requests[1])).toContain('keep the names');
  await session.turn('Hi again');
  expect(JSON.stringify(server.requests[2])).toMatch(/We said hello.*Hi again.*It is Monday/);
});

test('a rewound conversation forgets the message and what followed, also after a restart', async () => {
  const directory = temporaryDirectory();
  const server = await startModelServer([
    { text: 'A' },
    { text: 'B' },
    { text: 'C' },
    { text: 'D' },
  ]);
  const session = await openSession(directory, server.baseUrl);
  await session.turn('first');
  const second = session.turn();
  session.send('second', { uuid: 'message-2' });
  await second;

  const rewind = (id: string) => session.agent.rewind(id, { scope: 'conversation' });
  expect(await rewind('unknown')).toMatchObject({ status: 'error' });
  expect(await rewind('message-2')).toMatchObject({
    status: 'success',
    targetUserMessageId: 'message-2',
    retainedLeafId: expect.any(String),
  });
  expect(readFileSync(session.transcript, 'utf8')).not.toContain('second');
  await session.turn('third');
  await session.agent.close();
  const resumed = await openSession(directory, server.baseUrl, { resume: true });
  await resumed.turn('fourth');
  const said = server.requests[3]?.messages.map(({ content }) => content);
  expect(said).toMatchObject([
    [{ text: 'first' }],
    [{ text: 'A' }],
    [{ text: 'third' }],
    [{ text: 'C' }],
    [{ text: 'fourth' }],
  ]);
});

test('a message for the running turn is read at its next step, or reported as too late', async () => {
  const { command, begun, end } = holdCommand();
  const server = await startModelServer([
    { calls: [{ name: 'Bash', input: { command } }] },
    { text: 'In red, then.' },
  ]);
  const session = await openSession(temporaryDirectory(), server.baseUrl);
  const ended = session.turn('Paint it.');
  await begun();
  session.send('In red.', { uuid: 'steer-1', steering: true });
  end();
  await ended;
  expect(server.requests[1]?.messages.at(-1)?.content).toMatchObject([
    { type: 'tool_result' },
    { text: 'In red.' },
  ]);

  const cancelled = session.seen((message) => message.type === 'command_lifecycle');
  session.send('Or blue?', { uuid: 'steer-2', steering: true });
  await cancelled;
  const states = session.messages.filter((message) => message.type === 'command_lifecycle');
  expect(states.map(({ command_uuid: id, state }) => `${id} ${state}`)).toEqual([
    'steer-1 started',
    'steer-1 completed',
    'steer-2 cancelled',
  ]);
});

test('the agent is notified of a background command that ends after its turn', async () => {
  const { command, end } = holdCommand();
  const input = { command, run_in_background: true };
  const server = await startModelServer([
    { calls: [{ name: 'Bash', input }] },
    { text: 'It builds.' },
    { text: 'It is built.' },
  ]);
  const directory = temporaryDirectory();
  const session = await openSession(directory, server.baseUrl);
  await session.turn('Build it.');
  const unasked = session.turn();
  // The output cannot be stored.
  writeFileSync(path.join(directory, 'tmp'), '');
  end();
  expect((await unasked).result).toBe('It is built.');
  const note = session.messages.find(
    (message) => message.type === 'system' && message.subtype === 'task_notification',
  );
  expect(note).toMatchObject({ status: 'completed', tool_use_id: 'call-1-0' });
  expect(JSON.stringify(server.requests[2]?.messages.at(-1))).toMatch(/completed.*TaskOutput/);
});

test('overlapping plugin reloads end with the latest state', async () => {
  const server = await startModelServer([]);
  let changes = 0;
  const readings: (() => void)[] = [];
  const session = await openSession(temporaryDirectory(), server.baseUrl, {
    async loadPlugins() {
      const agents = { [`agent-${changes}`]: { description: '', prompt: '' } };
      if (changes === 1) await new Promise<void>((resolve) => readings.push(resolve));
      return { plugins: [{ name: 'one', agents }], errorCount: 0 };
    },
  });
  changes = 1;
  const first = session.agent.reloadPlugins();
  await eventually(() => readings).toHaveLength(1);
  changes = 2;
  const second = session.agent.reloadPlugins();
  readings[0]!();
  expect((await first).agents).toEqual(['agent-1']);
  expect((await second).agents).toEqual(['agent-2']);
  const { agents } = await session.agent.getContextUsage();
  expect(agents).toMatchObject([{ agentType: 'agent-2' }]);
});

test('a sub-agent gets no tools for the whole conversation, unless its definition names them', async () => {
  const start = (subagent_type: string) => ({
    calls: [{ name: 'Agent', input: { description: 'Count', prompt: 'Count', subagent_type } }],
  });
  const [report, answer] = [{ text: 'Three' }, { text: 'Done' }];
  const server = await startModelServer([
    start('general-purpose'),
    report,
    start('own'),
    report,
    answer,
  ]);
  const session = await openSession(temporaryDirectory(), server.baseUrl, {
    agents: { own: { description: 'Counts', prompt: 'Count', tools: ['TodoWrite'] } },
    isForMainAgent: (tool) => tool === 'TodoWrite',
  });
  await session.turn('How many files?');
  const offered = server.requests.map(({ tools = [] }) => tools.map(({ name }) => name));
  expect(offered.map((names) => names.includes('TodoWrite'))).toEqual([
    true,
    false,
    true,
    true,
    true,
  ]);
  expect(offered[1]).toContain('Read');
});

test('a sub-agent sees only its prompt and reports back', async () => {
  const server = await startModelServer([
    {
      calls: [
        {
          name: 'Agent',
          input: { description: 'Count', prompt: 'Count the files.', subagent_type: 'counter' },
        },
      ],
    },
    { text: 'Three ', stopReason: 'max_tokens' },
    { text: 'files.' },
    { text: 'There are three.' },
  ]);
  const session = await openSession(temporaryDirectory(), server.baseUrl, {
    systemPrompt: 'main',
    agents: {
      counter: { description: 'Counts', prompt: 'You count.', tools: ['Glob'], model: 'small' },
    },
    resolveAgentModel: async (name) => ({
      id: `${name}-model`,
      contextWindow: 1000,
      maxOutputTokens: 100,
    }),
  });
  await session.turn('How many files?');
  const [, sub, , main] = server.requests;
  expect(sub).toMatchObject({
    model: 'small-model',
    system: [{ text: 'You count.' }],
    tools: [{ name: 'Glob' }],
    messages: [{ content: [{ text: expect.stringMatching(/^Count the files\.[^]*It is /) }] }],
  });
  expect(main?.messages.at(-1)?.content).toMatchObject([{ content: 'Three files.' }]);
  expect(session.messages.filter((message) => message.type === 'assistant')).toMatchObject([
    { parent_tool_use_id: null },
    { parent_tool_use_id: 'call-1-0' },
    { parent_tool_use_id: 'call-1-0' },
    { parent_tool_use_id: null },
  ]);
});
