import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { isCronChat } from '#main/lib/data/chats/core/chat-fields.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { scheduledTasks, taskRunLogs } from '#main/lib/data/scheduled-tasks/schema.ts';
import { mainSessionTranscriptPath } from '#platform/agent-sdk/session/transcript-paths.ts';
import { applyDelegation } from '#main/lib/task-tools/delegation.ts';
import { channelMessage, delegatedMessage } from '#shared/messages/foreign-messages.ts';
import { eventually } from '#test/eventually.ts';
import { readSessionRecord } from '../turns/session-record.ts';
import { arrangeLongTurn } from '../test/long-turn.ts';
import { createTestChat, type TestChat } from '../test/test-chat.ts';
import type { TurnRequest } from '../queue/turn-submitter.ts';

const conversation = { chatId: 'chat', subChatId: 'sub-chat' };

/** Creates a conversation of the questions "one" and "two", whose engine has been closed. */
async function createHistory() {
  const chat = await createTestChat();
  const answers = ['Apple.', 'Banana.', 'Cherry.', 'Date.'].map((text) => ({ text }));
  chat.account.backend.models.arrange(answers);
  await ask(chat, 'one');
  await ask(chat, 'two');
  await chat.engines.release('sub-chat', 'idle');
  const sessionId = chat.asUser(() => readSessionRecord('sub-chat').sessionId!);
  const at = (name: string) => path.join(chat.directory, name);
  const file = mainSessionTranscriptPath(at('work'), sessionId, at('config'));
  const edit = (change: (text: string) => string) =>
    writeFileSync(file, change(readFileSync(file, 'utf8')));
  return { chat, sessionId, file, edit };
}

async function ask(chat: TestChat, id: string): Promise<void> {
  await chat.submit(`Question ${id}`, { userMessageId: id });
  await chat.idle();
}

async function replay(chat: TestChat, userMessageId: string): Promise<void> {
  await chat.asUser(() =>
    chat.replays.replayTurn({ ...conversation, userMessageId, mode: 'agent' }),
  );
  await chat.idle();
}

function said(chat: TestChat): string[] {
  return chat
    .messages()
    .flatMap(({ parts }) => parts.flatMap((p) => (p.type === 'text' ? p.text : [])));
}

type History = Awaited<ReturnType<typeof createHistory>>;

test.for<[string, (history: History) => void]>([
  ['is intact', () => {}],
  [
    'knows the question under another id',
    ({ edit }) => edit((text) => text.replaceAll('"two"', '"x"')),
  ],
  ['is gone', ({ file }) => rmSync(file)],
  [
    'was emptied by a replay that was cut off',
    ({ edit, sessionId }) =>
      edit(() => {
        const leaf = {
          type: 'active-leaf',
          sessionId,
          leafUuid: null,
          explicit: true,
          rewound: true,
        };
        return `${JSON.stringify(leaf)}\n`;
      }),
  ],
  [
    'lacks the first exchange',
    ({ edit }) =>
      edit((text) => text.slice(text.lastIndexOf('\n', text.indexOf('"uuid":"two"')) + 1)),
  ],
])(
  'a replay gives one answer that knows the whole history if the transcript %s',
  async ([, damage]) => {
    const history = await createHistory();
    const { chat } = history;
    damage(history);
    await replay(chat, 'two');
    expect(said(chat)).toEqual(['Question one', 'Apple.', 'Question two', 'Cherry.']);
    const told = () =>
      chat
        .lastModelRequest()
        .match(/Question \w+|Apple|Banana|Cherry/g)
        ?.sort();
    expect(told()).toEqual(['Apple', 'Question one', 'Question two']);

    // History that was handed over is not handed over again.
    await chat.engines.release('sub-chat', 'idle');
    await ask(chat, 'three');
    expect(told()).toEqual(['Apple', 'Cherry', 'Question one', 'Question three', 'Question two']);
  },
);

test('a refused replay changes nothing', async () => {
  const { chat, edit } = await createHistory();
  const before = chat.messages();
  await expect(replay(chat, 'one')).rejects.toMatchObject({ code: 'TURN_REPLAY_CONFLICT' });
  edit((text) => text.replaceAll('"two"', '"x"').replace('Question two', 'Something else'));
  await expect(replay(chat, 'two')).rejects.toMatchObject({ code: 'TURN_REPLAY_UNAVAILABLE' });
  expect(chat.messages()).toEqual(before);
});

test('the turn that a message was steered into is replayed from its own question, with that message', async () => {
  const chat = await createTestChat();
  chat.asUser(() => chat.queue.setFollowUpMode('sub-chat', 'steer'));
  const { begun, end } = arrangeLongTurn(chat, ['Steered.', 'Again.', 'Later.']);
  await chat.submit('Start', { userMessageId: 'start' });
  await begun();
  await chat.submit('Faster', { userMessageId: 'steer' });
  end();
  await chat.idle();
  await expect(replay(chat, 'steer')).rejects.toMatchObject({ code: 'TURN_REPLAY_CONFLICT' });
  await replay(chat, 'start');
  expect(said(chat)).toEqual(['Start', 'Faster', 'Again.']);
  expect(chat.lastModelRequest()).toContain('Faster');

  await chat.engines.release('sub-chat', 'idle');
  await ask(chat, 'next');
  expect(chat.lastModelRequest().match(/Faster/g)).toHaveLength(1);
});

test('a scheduled run is replayed as a scheduled run, and only while its record exists', async () => {
  const chat = await createTestChat();
  const sources: string[] = [];
  chat.extensions.policies.register((policy, { source }) => (sources.push(source), policy));
  await chat.asUser(async () => {
    isCronChat.write('chat', true);
    const userMessageMetadata = { cronExecution: { taskId: 'task' } };
    const request = { source: 'cron', prompt: 'Report', userMessageId: 'run' } as const;
    await (
      await chat.submitter.submit({ ...conversation, ...request, userMessageMetadata })
    ).outcome;
  });
  await expect(replay(chat, 'run')).rejects.toMatchObject({ code: 'TURN_REPLAY_UNAVAILABLE' });

  const { identityKey } = chat.asUser(requireChatIdentityScope);
  const task = { id: 'task', identityKey, name: 'Report', schedule: '{}', payload: '{}' };
  getDatabase().insert(scheduledTasks).values(task).run();
  getDatabase()
    .insert(taskRunLogs)
    .values({ taskId: 'task', chatId: 'chat', runAt: 1, status: 'ok' })
    .run();
  await replay(chat, 'run');
  expect(sources).toEqual(['cron', 'cron']);
  expect(chat.lastModelRequest()).toContain('comes from a scheduled task');
  expect(chat.messages()[0]?.metadata.cronExecution).toEqual({ taskId: 'task', replayed: true });
});

test('a replay has no more rights than the message had', async () => {
  const chat = await createTestChat();
  const { models } = chat.account.backend;
  models.arrange(Array.from({ length: 7 }, (_, index) => ({ text: `Answer ${index + 1}` })));
  const policies: unknown[] = [];
  chat.extensions.policies.register(applyDelegation);
  chat.extensions.policies.register((policy, { source }) => {
    policies.push([source, policy.requester, policy.disallowedTools]);
    return policy;
  });
  const receive = (userMessageId: string, more: Omit<Partial<TurnRequest>, 'userMessageId'>) =>
    chat.asUser(async () => {
      const request = { ...conversation, source: 'mcp', prompt: 'Go', userMessageId } as const;
      await (
        await chat.submitter.submit({ ...request, ...more })
      ).outcome;
    });
  const delegation = { senderChatId: 'sender', depth: 1, mayAsk: true, requester: 'guest' };
  await receive('from-task', {
    callerContext: { delegation: { ...delegation, disallowedTools: ['Bash'] } },
    userMessageMetadata: delegatedMessage,
  });
  await replay(chat, 'from-task');
  await receive('from-application', {});
  await replay(chat, 'from-application');
  await ask(chat, 'own');
  await replay(chat, 'own');
  const limited = ['mcp', 'guest', ['Bash']];
  const application = ['mcp', 'application', []];
  const own = ['desktop', 'owner', []];
  expect(policies).toEqual([limited, limited, application, application, own, own]);

  // Nobody else could get the answer, and the user of the window has not asked.
  await receive('from-channel', { source: 'im', userMessageMetadata: channelMessage });
  await expect(replay(chat, 'from-channel')).rejects.toMatchObject({
    code: 'TURN_REPLAY_UNAVAILABLE',
  });
  expect(said(chat).at(-1)).toBe('Answer 7');
});

test.each([
  ['fails', 'failed', Array.from({ length: 2 }, () => ({ error: { status: 500 } }))],
  ['is stopped', 'cancelled', [{ text: ['Hm'], end: 'hang' as const }]],
  ['is empty', 'completed', [{ text: '' }]],
])(
  'an answer stays if its repetition %s, and the agent still knows it',
  async (_, status, next) => {
    const chat = await createTestChat();
    const { models } = chat.account.backend;
    models.arrange([{ text: 'A long and good answer.' }]);
    await ask(chat, 'one');
    models.arrange(next);
    const repeated = replay(chat, 'one');
    if (status === 'cancelled') {
      await eventually(() => said(chat)).toContain('Hm');
      await chat.asUser(() => chat.sessions.stopByUser('sub-chat'));
    }
    await repeated;
    expect(said(chat).slice(0, 2)).toEqual(['Question one', 'A long and good answer.']);
    expect(chat.messages().at(-1)?.metadata.taskStatus).toBe(status);

    models.arrange([{ text: 'Short.' }, { text: 'Shorter.' }]);
    await ask(chat, 'two');
    expect(chat.lastModelRequest()).toContain('A long and good answer.');
    await replay(chat, 'two');
    expect(said(chat).slice(-2)).toEqual(['Question two', 'Shorter.']);
  },
);
