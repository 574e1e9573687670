import { execFileSync, spawnSync } from 'node:child_process';
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  realpathSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import { describe, expect, test } from 'vitest';
import { readSubChatContextUsageSnapshot } from '#main/lib/data/chats/context-usage.ts';
import { eventually } from '#test/eventually.ts';
import { shareInSuite } from '#test/finish.ts';
import { holdCommand } from '#test/held-command.ts';
import { createEngineChat, redPixel } from './test/engine-chat.ts';

type EngineChat = Awaited<ReturnType<typeof createEngineChat>>;

const startTimeout = { timeout: 120_000 };

function processesIn(directory: string): number[] {
  const isInside = (pid: string): boolean => {
    try {
      return readlinkSync(`/proc/${pid}/cwd`) === realpathSync(directory);
    } catch {
      return false;
    }
  };
  return readdirSync('/proc')
    .filter((name) => /^\d+$/.test(name) && isInside(name))
    .map(Number);
}

async function untilAsked({ guards, sessions, lastAnswer }: EngineChat): Promise<void> {
  const hasEnded = (): boolean => !sessions.getRunningTurn('sub-chat');
  await expect.poll(() => guards.pending().length > 0 || hasEnded(), startTimeout).toBe(true);
  if (hasEnded()) throw new Error(`Nothing was asked: ${JSON.stringify(lastAnswer().parts)}`);
}

function saidIn(chat: EngineChat): string[] {
  return chat
    .messages()
    .map(({ parts }) => parts.flatMap((part) => (part.type === 'text' ? part.text : [])).join(''));
}

describe.for(['dovri-cli', 'opencode', 'codex', 'vudivadaz'] as const)(
  'on %s',
  { timeout: 240_000 },
  (harness) => {
    const shareChat = shareInSuite((context) => createEngineChat(harness, context));

    test('a turn with an approved and a refused call gives the same parts as on any other engine', async (context) => {
      const chat = await shareChat(context);
      const file = path.join(chat.work, 'offer.md');
      chat.arrange([
        { text: 'Writing.', ...chat.call('Write', { file_path: file, content: 'Offer' }) },
        chat.call('Bash', { command: 'touch refused' }),
        { text: 'Done.' },
      ]);
      await chat.submit('Write the offer');
      await untilAsked(chat);
      expect(existsSync(file)).toBe(false);
      await chat.guards.answer();
      await untilAsked(chat);
      await chat.guards.answer({ approved: false });
      await chat.idle();

      expect(readFileSync(file, 'utf8')).toBe('Offer');
      expect(existsSync(path.join(chat.work, 'refused'))).toBe(false);
      expect(chat.lastAnswer().parts).toMatchObject([
        { type: 'text', text: 'Writing.' },
        {
          type: 'tool-Write',
          state: 'output-available',
          input: { content: 'Offer' },
          permission: { approved: true },
        },
        { type: 'artifact', fileName: 'offer.md' },
        { type: 'tool-Bash', state: 'output-error', permission: { approved: false } },
        { type: 'text', text: 'Done.' },
      ]);
      expect(chat.lastRequest()).toContain('interaction.user-rejected');
    });

    // The built-in agent runs on its own loop, not on an engine's.
    if (harness === 'dovri-cli') return;

    test('shows the model a long document without a gap', async (context) => {
      const chat = await shareChat(context);
      const file = path.join(chat.work, 'report.txt');
      const lines = Array.from(
        { length: 1500 },
        (_, index) => `第${index + 1}行${'报告'.repeat(5)}`,
      );
      chat.arrange([chat.call('Read', { file_path: file }), { text: 'Read.' }]);
      mkdirSync(chat.work, { recursive: true });
      writeFileSync(file, lines.join('\n'));
      await chat.ask('Read the report');
      expect(chat.lastRequest()).toContain('第750行');
      expect(chat.lastRequest()).toMatch(/第1500行|Read more with offset \d+/);
      expect(chat.lastRequest()).not.toMatch(/tokens truncated|output was truncated/);
    });

    test("shows the model an image, the user's time zone and a folder that was added later", async (context) => {
      const chat = await shareChat(context);
      const folder = path.join(chat.directory, 'photos');
      const file = path.join(folder, 'list.txt');
      chat.arrange([{ text: 'Red.' }, chat.call('Read', { file_path: file }), { text: 'Noted.' }]);
      const image = { type: 'data-image', data: { base64Data: redPixel } } as const;
      await chat.submit('Look', { userMessageParts: [{ type: 'text', text: 'Look' }, image] });
      await chat.idle();
      expect(chat.lastRequest()).toContain(redPixel);
      expect(chat.lastRequest()).toContain('User environment');

      mkdirSync(folder);
      // The result is cut inside an emoji, and so is the message.
      writeFileSync(file, `x${'😀'.repeat(40_000)}`);
      await chat.asUser(() => chat.engines.addDirectories('sub-chat', [folder]));
      await chat.ask('/photos is where they are \ud83d');
      expect(chat.lastAnswer().parts[0]).toMatchObject({ state: 'output-available' });
      expect(chat.lastRequest()).toContain(folder);
      expect(saidIn(chat).at(-1)).toBe('Noted.');
    });

    test('takes a steered message, and a stop ends its command', async (context) => {
      const chat = await shareChat(context);
      chat.asUser(() => chat.queue.setFollowUpMode('sub-chat', 'steer'));
      chat.arrange([
        chat.call('Bash', { command: 'touch one' }),
        { text: 'Gern.', ...chat.call('Bash', { command: 'touch started; sleep 600' }) },
      ]);
      const earlier = chat.messages().length;
      await chat.submit('First');
      await untilAsked(chat);
      await chat.submit('In German, please');
      await chat.guards.answer();
      await untilAsked(chat);
      expect(chat.lastRequest()).toContain('In German, please');
      await chat.guards.answer();
      await eventually(() => existsSync(path.join(chat.work, 'started'))).toBe(true);
      await chat.submit('Go on');
      await chat.asUser(() => chat.executor.stopTaskByUser('sub-chat'));
      await chat.idle();
      // A busy engine that takes long to stop is ended, and then there is no process at all.
      const pids = processesIn(chat.work).join(',');
      const { stdout } = spawnSync('ps', ['-o', 'comm=', '-p', pids]);
      expect(String(stdout)).not.toContain('sleep');
      expect(chat.lastAnswer().metadata).toMatchObject({ taskStatus: 'cancelled' });

      // The agent had not read the last message, so it waits for the user.
      chat.arrange([{ text: 'Again.' }]);
      await chat.asUser(() => chat.queue.resumeQueue('sub-chat'));
      await chat.idle();
      expect(saidIn(chat).slice(earlier)).toEqual([
        'First',
        '',
        'In German, please',
        'Gern.',
        'Go on',
        'Again.',
      ]);
    });

    test('reports exhausted credits and a killed engine as one error each, and then continues', async (context) => {
      const chat = await shareChat(context);
      chat.arrange([
        { error: { status: 402 } },
        chat.call('Bash', { command: 'touch x' }),
        // A server that is busy for a moment is asked again.
        { error: { status: 503 } },
        { text: 'Back.' },
      ]);
      await chat.ask('First');
      expect(chat.lastAnswer().parts).toMatchObject([{ type: 'api-error', errorCode: 402 }]);

      await chat.submit('Second');
      await untilAsked(chat);
      process.kill(Math.min(...processesIn(chat.work)), 'SIGKILL');
      await chat.idle();
      expect(chat.lastAnswer().parts.map(({ type }) => type)).toEqual(['tool-Bash', 'api-error']);
      expect(chat.guards.pending()).toEqual([]);
      await eventually(() => processesIn(chat.work)).toEqual([]);

      await chat.ask('Third');
      expect(saidIn(chat).at(-1)).toBe('Back.');
    });

    test('keeps its history across turns and processes, and forgets a replayed turn', async (context) => {
      const chat = await shareChat(context);
      const earlier = chat.messages().length;
      chat.arrange(['Apple.', 'Banana.', 'Cherry.', 'Date.'].map((text) => ({ text })));
      await chat.ask('First');
      const processes = processesIn(chat.work);
      await chat.ask('Second');
      expect(processesIn(chat.work)).toEqual(processes);
      await eventually(() =>
        chat.asUser(() => readSubChatContextUsageSnapshot('sub-chat')),
      ).toMatchObject({
        runtimeScope: { harnessId: harness },
      });

      await chat.engines.release('sub-chat', 'idle');
      await chat.ask('Third');
      expect(chat.lastRequest()).toContain('Banana.');
      // OpenCode reopens its own session. The others are told the history.
      expect(chat.lastRequest().includes('began earlier')).toBe(harness !== 'opencode');

      const userMessageId = chat.messages().at(-2)!.id;
      await chat.asUser(() =>
        chat.replays.replayTurn({
          chatId: 'chat',
          subChatId: 'sub-chat',
          userMessageId,
          mode: 'agent',
        }),
      );
      await chat.idle();
      expect(saidIn(chat).slice(earlier).join(' ')).toBe('First Apple. Second Banana. Third Date.');
      expect(chat.lastRequest()).toContain('Banana.');
      expect(chat.lastRequest()).not.toContain('Cherry.');
    });
  },
);

describe('a conversation on OpenCode', { timeout: 240_000 }, () => {
  const shareChat = shareInSuite((context) => createEngineChat('opencode', context));

  test('makes three equal calls at once', async (context) => {
    const chat = await shareChat(context);
    const { toolCalls } = chat.call('Glob', { pattern: '*' });
    chat.arrange([{ toolCalls: [toolCalls, toolCalls, toolCalls].flat() }, { text: 'Done.' }]);
    await chat.ask('Look');
    expect(saidIn(chat).at(-1)).toBe('Done.');
  });

  test('an answer whose connection breaks off fails, and is not followed by a second one', async (context) => {
    const chat = await shareChat(context);
    chat.arrange([{ text: 'Half an', end: 'cut' }, { text: 'Whole.' }]);
    await chat.ask('First');
    const { parts, metadata } = chat.lastAnswer();
    expect(parts).toMatchObject([{ type: 'text', text: 'Half an' }, { type: 'api-error' }]);
    expect(metadata.taskStatus).toBe('failed');
    await chat.ask('Go on');
    expect(saidIn(chat).at(-1)).toBe('Whole.');
  });

  test('retries an overflowing turn once, in a new session that is told the history', async (context) => {
    const chat = await shareChat(context);
    const overflow = {
      error: { status: 400, message: 'prompt is too long: 300000 tokens > 200000 maximum' },
    };
    // OpenCode answers an overflow with a compaction, which overflows too.
    chat.arrange([{ text: 'Apple.' }, overflow, overflow, { text: 'Banana.' }]);
    await chat.ask('First');
    await chat.ask('Second');
    expect(chat.lastAnswer().parts).toMatchObject([{ type: 'text', text: 'Banana.' }]);
    expect(chat.lastRequest()).toMatch(/began earlier.*Apple/);
  });

  test('answers by itself when a background command ends, and can be compacted', async (context) => {
    const chat = await shareChat(context);
    const earlier = chat.messages().length;
    chat.guards.setMode('full_access');
    const command = 'until [ -e go ]; do sleep 0.05; done';
    chat.arrange([
      chat.call('Bash', { command, run_in_background: true }),
      { text: 'Started.' },
      { text: 'Ended.' },
      { text: 'Summary' },
    ]);
    await chat.ask('Start');
    execFileSync('touch', [path.join(chat.work, 'go')]);
    await eventually(() => saidIn(chat).slice(earlier)).toEqual(['Start', 'Started.', 'Ended.']);
    await chat.idle();

    await chat.ask('/compact');
    expect(chat.lastAnswer().parts).toMatchObject([
      { type: 'system-Compact', state: 'output-available' },
    ]);
    await chat.ask('Next');
    expect(chat.lastRequest()).toContain('Summary');
  });

  test('lets the background commands of the owner go on while a guest writes', async (context) => {
    const chat = await shareChat(context);
    chat.guards.setMode('full_access');
    const { command, begun, end } = holdCommand();
    chat.arrange([
      chat.call('Bash', { command, run_in_background: true }),
      { text: 'It exports.' },
      { text: 'Hello.' },
      { text: 'It still exports.' },
      { text: 'It is exported.' },
    ]);
    await chat.ask('Export everything');
    await begun();
    const conversation = { chatId: 'chat', subChatId: 'sub-chat' };
    await chat.asUser(() =>
      chat.submitter.submit({ ...conversation, source: 'im', prompt: 'Good morning' }),
    );
    await eventually(() => saidIn(chat).at(-1)).toBe('Hello.');
    await chat.idle();
    await chat.ask('How far is it?');
    expect(saidIn(chat).at(-1)).toBe('It still exports.');
    end();
    await eventually(() => saidIn(chat).at(-1)).toBe('It is exported.');
    await chat.idle();
  });

  test('a quit ends it in the middle of a command, and keeps what it has said', async (context) => {
    const chat = await shareChat(context);
    const quit = chat.start(chat.account.manager);
    chat.guards.setMode('full_access');
    chat.arrange([{ text: 'Going.', ...chat.call('Bash', { command: 'touch on; sleep 600' }) }]);
    await chat.submit('Go');
    await expect.poll(() => existsSync(path.join(chat.work, 'on')), startTimeout).toBe(true);
    await quit();
    expect(processesIn(chat.work)).toEqual([]);
    expect(chat.lastAnswer()).toMatchObject({
      parts: [{ type: 'text', text: 'Going.' }, { type: 'tool-Bash' }],
      metadata: { taskStatus: 'interrupted' },
    });
  });
});

test('OpenCode refuses a turn whose sub-agents it cannot run', async (context) => {
  const chat = await createEngineChat('opencode', context);
  const subAgents = { auditor: { description: 'Audits', prompt: 'Audit' } };
  chat.extensions.policies.register((policy) => ({ ...policy, subAgents }));
  await chat.ask('Audit this');
  expect(JSON.stringify(chat.lastAnswer().parts)).toContain('sub-agents (auditor)');
  expect(processesIn(chat.work)).toEqual([]);
});

test(
  'a resident OpenCode process serves the next runtime of its conversation',
  startTimeout,
  async (context) => {
    const chat = await createEngineChat('opencode', context);
    chat.residentEngines.add('opencode');
    chat.arrange([{ text: 'Apple.' }, chat.call('Glob', { pattern: '*' }), { text: 'Banana.' }]);
    await chat.ask('First');
    const processes = processesIn(chat.work);
    await chat.engines.release('sub-chat', 'idle');
    await chat.ask('Second');

    expect(processesIn(chat.work)).toEqual(processes);
    expect(chat.lastRequest()).toContain('Apple.');
    expect(chat.lastAnswer().parts).toMatchObject([
      { type: 'tool-Glob', state: 'output-available' },
      { type: 'text', text: 'Banana.' },
    ]);
    await chat.engines.releaseAll('shutdown');
    expect(processesIn(chat.work)).toEqual([]);
  },
);

test('Nuvik Code may read the results that it has shortened', startTimeout, async (context) => {
  const chat = await createEngineChat('vudivadaz', context);
  const file = path.join(chat.work, 'contract.txt');
  mkdirSync(chat.work, { recursive: true });
  writeFileSync(file, 'A clause of the contract.\n'.repeat(1200));
  const { toolCalls } = chat.call('Read', { file_path: file });
  chat.arrange([
    { toolCalls: Array.from({ length: 8 }, () => toolCalls).flat() },
    { text: 'Compared.' },
  ]);
  await chat.ask('Compare the contracts');
  const [, storedResult = ''] = /stored in ([^\s"\\]+)/.exec(chat.lastRequest()) ?? [];

  chat.arrange([chat.call('Read', { file_path: storedResult }), { text: 'Read.' }]);
  await chat.ask('Read on');
  expect(chat.lastAnswer().parts).toMatchObject([
    { type: 'tool-Read', state: 'output-available', input: { file_path: storedResult } },
    { type: 'text', text: 'Read.' },
  ]);

  const guests = { chatId: 'chat', subChatId: 'sub-chat', source: 'im', prompt: 'Hello' } as const;
  chat.arrange([chat.call('Read', { file_path: storedResult }), { text: 'Hello.' }]);
  await chat.asUser(() => chat.submitter.submit(guests));
  await chat.guards.answer({ approved: false });
  await chat.idle();
  expect(chat.lastAnswer().parts).toMatchObject([
    { type: 'tool-Read', state: 'output-error' },
    { type: 'text', text: 'Hello.' },
  ]);
  chat.arrange([chat.call('Read', { file_path: storedResult }), { text: 'Read.' }]);
  await chat.ask('Read it again');
  expect(chat.lastAnswer().parts).toMatchObject([
    { type: 'tool-Read', state: 'output-available' },
    { type: 'text', text: 'Read.' },
  ]);
});

test(
  "Nuvik Code runs the policy's sub-agent on the host's tools",
  startTimeout,
  async (context) => {
    const chat = await createEngineChat('vudivadaz', context);
    const writer = { description: 'Writes', prompt: 'You write offers.', tools: ['Write'] };
    chat.extensions.policies.register((policy) => ({
      ...policy,
      subAgents: { 'Deep Writer': writer },
    }));
    const file = path.join(chat.work, 'offer.md');
    const input = { subagent_type: 'deep-writer', description: 'Offer', prompt: 'Write it' };
    chat.arrange([
      { toolCalls: [{ name: 'Agent', input }] },
      chat.call('Write', { file_path: file, content: 'Offer' }),
      { text: 'Written.' },
      { text: 'Done.' },
    ]);
    await chat.submit('Write the offer');
    await untilAsked(chat);
    expect(chat.lastRequest()).toContain('You write offers.');
    expect(chat.lastRequest()).not.toContain('nk-builtin__Bash');
    await chat.guards.answer();
    await chat.idle();

    expect(readFileSync(file, 'utf8')).toBe('Offer');
    expect(chat.lastAnswer().parts).toMatchObject([
      { type: 'child-run', childRun: { status: 'completed', description: 'Offer' } },
      { type: 'text', text: 'Done.' },
    ]);
  },
);
