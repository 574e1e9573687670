import { mkdirSync, rmSync } from 'node:fs';
import path from 'node:path';
import { expect, test, vi } from 'vitest';
import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { AsyncInputQueue } from '#shared/async/async-input-queue.ts';
import { getVmMountPath } from '#main/lib/host-tools/vm/vm-paths.ts';
import { CodedError } from '#shared/errors.ts';
import { getUserMessageText } from '#shared/messages/inline-parts.ts';
import { eventually } from '#test/eventually.ts';
import { createTestChat, type TestChat } from '../test/test-chat.ts';
import type { AgentSession } from '../turns/turn-extensions.ts';
import { PromptSubmissionCoordinator } from './prompt-submission-coordinator.ts';
import type { EngineOutput, TurnEngine } from '../turns/turn-engine.ts';

const conversation = { chatId: 'chat', subChatId: 'sub-chat' };

async function ask(chat: TestChat, ...message: Parameters<TestChat['submit']>): Promise<string> {
  const { queueItemId } = await chat.submit(...message);
  await chat.idle();
  return queueItemId;
}

async function replay(chat: TestChat, userMessageId: string): Promise<void> {
  const input = { ...conversation, userMessageId, mode: 'agent' } as const;
  await chat.asUser(() => chat.replays.replayTurn(input));
  await chat.idle();
}

async function loseTranscript(chat: TestChat): Promise<void> {
  await chat.engines.releaseAll('shutdown');
  rmSync(path.join(chat.directory, 'config'), { recursive: true, force: true });
}

/** Echoes each message and then waits to be stopped. It can neither steer nor rewind. */
const echoEngine: TurnEngine = {
  open: async () => ({
    sessionId: 'echo-session',
    submit({ message }) {
      const output = new AsyncInputQueue<EngineOutput>();
      const delta = `Echo: ${getUserMessageText(message.content).slice(0, 3)}`;
      output.push({ type: 'events', events: [{ type: 'text-delta', id: 't', delta }] });
      const stop = async () => {
        output.push({ type: 'events', events: [{ type: 'finish' }] });
        output.close();
        return true;
      };
      return { output, stop };
    },
  }),
  release: async () => 'closed',
  releaseAll: async () => {},
};

test("a turn runs on the engine of its route's harness, and on no other", async () => {
  const chat = await createTestChat({ harness: 'vudivadaz' });
  await ask(chat, 'one');
  expect(JSON.stringify(chat.messages()[1]?.parts)).toContain('not available');

  chat.engines.register('vudivadaz', echoEngine);
  await chat.submit('two');
  await chat.asUser(async () => {
    await eventually(() => chat.sessions.getSnapshot('sub-chat')?.currentTextAcc).toBe('Echo: two');
    const { queueItemId } = await chat.submit('three');
    expect(await chat.queue.steerQueuedMessage('sub-chat', queueItemId)).toBe(false);
    expect(await chat.executor.stopTaskByUser('sub-chat')).toBe(true);
  });
  expect(chat.messages()[3]).toMatchObject({
    parts: [{ text: 'Echo: two' }],
    metadata: { status: 'cancelled' },
  });
  expect(chat.lastModelRequest()).toBeUndefined();
});

test('a notice is shown below the answer, but neither stored nor a failure of the turn', async () => {
  const chat = await createTestChat({ harness: 'vudivadaz' });
  chat.engines.register('vudivadaz', echoEngine);
  await chat.submit('one');
  await chat.asUser(async () => {
    await eventually(() => chat.sessions.getSnapshot('sub-chat')?.currentTextAcc).toBe('Echo: one');
    const turn = chat.sessions.getRunningTurn('sub-chat')!;
    turn.notify!({ type: 'error', errorText: 'Sign in' });
    await eventually(() => JSON.stringify(chat.events)).toContain('Sign in');
    expect(turn.failure).toBeUndefined();
    await chat.executor.stopTaskByUser('sub-chat');
  });
  expect(JSON.stringify(chat.messages())).not.toContain('Sign in');
});

test('the policy shapes the agent, and its runtime is reused only while the policy is the same', async () => {
  const chat = await createTestChat();
  const sessions: AgentSession[] = [];
  chat.extensions.plugins.register(() => () => Promise.reject(new Error('ENOTDIR')));
  chat.extensions.plugins.register((session) => {
    sessions.push(session);
    const skills = ['kept-skill', 'hidden-skill'].map((name) => ({
      name,
      description: name,
      file: name,
    }));
    return async () => ({ plugins: [{ name: 'test', skills }], errorCount: 0 });
  });
  await ask(chat, 'My code word is ZEBRA');
  await ask(chat, 'two');
  expect(sessions).toHaveLength(1);
  expect(chat.lastModelRequest()).toContain('"name":"Bash"');
  expect(chat.lastModelRequest()).toContain('hidden-skill');

  const restriction = {
    systemPromptAppend: ['Be brief.'],
    disallowedTools: ['Bash'],
    skills: ['kept-skill'],
  };
  chat.extensions.policies.register((policy) => ({ ...policy, ...restriction }));
  await ask(chat, 'three');
  expect(sessions.map(({ closed }) => closed.aborted)).toEqual([true, false]);
  for (const text of ['Be brief.', 'ZEBRA', 'kept-skill'])
    expect(chat.lastModelRequest()).toContain(text);
  expect(chat.lastModelRequest()).not.toMatch(/"name":"Bash"|hidden-skill/);

  chat.extensions.policies.register((policy) => ({ ...policy, hooksRevision: 'changed' }));
  await ask(chat, 'four');
  expect(sessions).toHaveLength(3);

  chat.extensions.policies.register(() => Promise.reject(new Error('Rules unreadable')));
  await ask(chat, 'five');
  expect(chat.messages().at(-1)?.metadata.status).toBe('failed');
  expect(chat.lastModelRequest()).not.toContain('five');
});

test("a replay keeps the history, the session's reminders and the input's output directory", async () => {
  const chat = await createTestChat();
  chat.account.backend.models.arrange([{ text: 'Noted.' }, { text: 'Half', end: 'cut' }]);
  await ask(chat, 'My code word is ZEBRA');
  await loseTranscript(chat);
  const id = await ask(chat, 'Which word?', { outputDirectory: chat.directory });
  await replay(chat, id);
  for (const text of [
    'ZEBRA',
    'User environment',
    'Additional authorized',
    'Workspace folder for',
  ]) {
    expect(chat.lastModelRequest()).toContain(text);
  }
  expect(chat.lastModelRequest().match(/Which word/g)).toHaveLength(1);
});

test('an agent in the virtual machine learns where it finds the folders of its task', async () => {
  const chat = await createTestChat();
  chat.extensions.policies.register((policy) => ({ ...policy, executionEnvironment: 'vm' }));
  const uploads = path.join(chat.directory, 'uploads');
  mkdirSync(uploads);
  await ask(chat, 'one');
  const folder = path.join(chat.directory, 'work');
  expect(chat.lastModelRequest()).toContain(
    `- ${folder} -> mounted in sandbox as ${getVmMountPath(folder)}\\n`,
  );
  expect(chat.lastModelRequest()).toContain(
    `host ${uploads} -> sandbox ${getVmMountPath(uploads)}`,
  );
});

test('a message whose check did not finish never reaches the model through the history', async () => {
  const chat = await createTestChat({
    async approvePrompt({ prompt }) {
      if (prompt.includes('UNCHECKED')) throw new CodedError('CLIENT_APPROVAL_UNREACHABLE');
      return prompt;
    },
  });
  await ask(chat, 'APPROVED');
  await ask(chat, 'UNCHECKED');
  await loseTranscript(chat);
  await ask(chat, 'Go on');
  expect(chat.lastModelRequest()).toContain('User: APPROVED');
  expect(chat.lastModelRequest()).not.toContain('UNCHECKED');
});

test('a directory that could not be opened is tried again with the next turn', async () => {
  const chat = await createTestChat();
  const late = path.join(chat.directory, 'late');
  await ask(chat, 'one');
  await ask(chat, 'two', { userSelectedDirectories: [late] });
  expect(chat.lastModelRequest()).not.toContain('/late');
  mkdirSync(late);
  await ask(chat, 'three');
  expect(chat.lastModelRequest()).toContain('/late');
});

test("a turn's hooks add context, and its lease stops it and is released after its scopes", async () => {
  const chat = await createTestChat();
  chat.account.backend.models.arrange([{ text: ['I', ' am'], end: 'hang' }]);
  const released: string[] = [];
  chat.extensions.scopes.register(() => () => void released.push('scope'));
  const lease = new AbortController();
  const turn = await chat.asUser(() =>
    chat.sessions.submitExclusive(
      { ...conversation, prompt: 'Go', cwd: '', mode: 'agent' },
      {
        userPromptSubmitHooks: [() => Promise.reject(new Error('Broken')), async () => 'It rains.'],
        createExecutionLease: () => ({
          signal: lease.signal,
          assertActive: () => {},
          release: () => void released.push('lease'),
        }),
      },
    ),
  );
  await eventually(chat.lastModelRequest).toContain('It rains.');
  lease.abort();
  await turn.completion;
  expect([turn.source, turn.finalStatus, ...released]).toEqual([
    'system',
    'cancelled',
    'scope',
    'lease',
  ]);
});

test('a message that the end of the sign-in holds up reaches the agent when the user is back', async () => {
  const interrupted: string[] = [];
  /** Ends the sign-in when the turn reaches the step for the first time. */
  const reach = async (step: string): Promise<void> => {
    if (!interrupted.includes(step)) {
      interrupted.push(step);
      await chat.account.manager.logout('unauthorized');
      void chat.account.signInAs('local');
    }
    requireChatIdentityScope();
  };
  const chat = await createTestChat({
    pluginRuntime: {
      async prepare() {
        await reach('plugins');
        throw new Error('ENOTDIR');
      },
    },
  });
  chat.extensions.policies.register((policy) => reach('policy').then(() => policy));
  chat.extensions.scopes.register(() => reach('scope').then(() => () => {}));
  chat.extensions.prepareHooks.register(() => reach('prompt').then(() => ({})));
  const input = { ...conversation, prompt: 'Are you there?', cwd: '', mode: 'agent' } as const;
  const turn = await chat.asUser(() => chat.sessions.submitExclusive(input));
  await turn.completion;
  expect(interrupted).toEqual(['policy', 'scope', 'plugins', 'prompt']);
  expect(turn.finalStatus).toBe('completed');
  expect(chat.lastModelRequest()).toContain('Are you there?');
});

test('windows see an error only after the self-check has finished', async () => {
  const chat = await createTestChat();
  let finishCheck: ((result?: unknown) => void) | undefined;
  chat.prechecks.setSelfCheck(() => new Promise((resolve) => (finishCheck = resolve)));
  chat.account.backend.models.arrange([{ error: { status: 402 } }]);
  await chat.submit('hello');
  await eventually(() => finishCheck).toBeDefined();
  const snapshot = chat.asUser(() => chat.sessions.getSnapshot('sub-chat'));
  expect(JSON.stringify([chat.events, snapshot])).not.toContain('api-error');
  finishCheck?.();
  await chat.idle();
  expect(JSON.stringify(chat.events)).toMatch(/api-error.*chat:stream-complete/);
});

test('prompt submissions run in order, join by key, and can be cancelled', async () => {
  const coordinator = new PromptSubmissionCoordinator();
  const untilCancelled = vi.fn<(signal: AbortSignal) => Promise<void>>(
    (signal) => new Promise((_resolve, reject) => signal.addEventListener('abort', reject)),
  );
  const succeed = vi.fn<() => Promise<void>>(async () => {});
  const running = coordinator.run('s', 'a', untilCancelled);
  const waiting = coordinator.run('s', 'b', succeed);
  expect(coordinator.run('s', 'a', untilCancelled)).toBe(running);
  await eventually(() => untilCancelled).toHaveBeenCalledOnce();
  coordinator.cancel('s');
  await Promise.allSettled([running, waiting]);
  await expect(waiting).rejects.toThrow('PROMPT_SUBMISSION_CANCELLED');
  expect(coordinator.hasPending('s')).toBe(false);
  await coordinator.run('s', 'b', succeed);
  await coordinator.run('s', 'b', succeed);
  expect(succeed).toHaveBeenCalledOnce();
});

test('the answer says how to show the calls of the tools that describe themselves', async () => {
  const chat = await createTestChat({
    displayCall: (_subChatId, toolName, input) =>
      toolName === 'Glob'
        ? { action: 'findFiles', icon: 'search', subject: JSON.stringify(input) }
        : undefined,
  });
  chat.account.backend.models.arrange([
    {
      toolCalls: [
        { name: 'Glob', input: { pattern: '*.csv' } },
        { name: 'Read', input: { file_path: '/none' } },
      ],
    },
    { text: 'None' },
  ]);
  await ask(chat, 'Which tables are there?');
  const parts = chat.messages()[1]?.parts ?? [];
  expect(parts).toMatchObject([
    { toolName: 'Glob', display: { action: 'findFiles', subject: '{"pattern":"*.csv"}' } },
    { toolName: 'Read' },
    { text: 'None' },
  ]);
  expect(parts[1]).not.toHaveProperty('display');
});
