import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import { createEngineChat } from '../engine-turns/test/engine-chat.ts';

type EngineChat = Awaited<ReturnType<typeof createEngineChat>>;

/** Starts a turn, and calls `end` while it waits for an approval. */
async function interrupt(chat: EngineChat, end: () => unknown): Promise<void> {
  // The match keeps a late request of the previous turn's engine from taking the answer.
  const match = randomUUID();
  chat.arrange([{ match, ...chat.call('Bash', { command: 'touch file' }) }]);
  await chat.submit(match);
  const isAsked = () => chat.guards.pending().length > 0;
  const hasEnded = () => !chat.sessions.isTaskRunning('sub-chat');
  await expect.poll(() => isAsked() || hasEnded(), { timeout: 90_000 }).toBe(true);
  if (!isAsked()) throw new Error(`Nothing was asked: ${JSON.stringify(chat.lastAnswer().parts)}`);
  await chat.asUser(end);
  await chat.idle();
}

function answerWith(answer: Parameters<EngineChat['arrange']>[0][number]) {
  return (chat: EngineChat) => {
    chat.arrange([answer]);
    return chat.ask('Go');
  };
}

async function failToStart(chat: EngineChat): Promise<void> {
  const unregister = chat.extensions.policies.register(() =>
    Promise.reject(new Error('No policy')),
  );
  await chat.ask('Go');
  unregister();
}

const endings: [name: string, event: string, run: (chat: EngineChat) => Promise<void>][] = [
  ['an answer', 'turn.completed', answerWith({ text: 'Done.' })],
  ['exhausted credits', 'turn.failed', answerWith({ error: { status: 402 } })],
  ['a failed start', 'turn.failed', failToStart],
  [
    'a stop',
    'turn.cancelled',
    (chat) => interrupt(chat, () => chat.executor.stopTaskByUser('sub-chat')),
  ],
  [
    'an abort',
    'turn.failed',
    (chat) => interrupt(chat, () => chat.executor.abortTask('sub-chat', 'Too slow')),
  ],
  [
    'a closed engine',
    'turn.failed',
    (chat) => interrupt(chat, () => chat.engines.release('sub-chat', 'remote-idle-reclaim')),
  ],
  [
    'a cancelled stream',
    'turn.cancelled',
    (chat) =>
      interrupt(
        chat,
        () => (chat.turnEvents.cancel('sub-chat'), chat.executor.abortTask('sub-chat')),
      ),
  ],
  ['quitting', 'turn.cancelled', (chat) => interrupt(chat, () => chat.sessions.dispose())],
];

test.for(['dovri-cli', 'opencode'] as const)(
  'every turn on %s publishes exactly one terminal event, however it ends',
  { timeout: 240_000 },
  async (harness, context) => {
    const chat = await createEngineChat(harness, context);
    const byTurn = new Map<string, string[]>();
    chat.turnEvents.subscribe((_subChatId, { turnId, type }) => {
      byTurn.set(turnId, [...(byTurn.get(turnId) ?? []), type]);
    });
    for (const [, , run] of endings) await run(chat);
    await chat.engines.releaseAll('shutdown');

    const observed = [...byTurn.values()].map((types, index) => ({
      name: endings[index]?.[0],
      lifecycle: types.filter((type) => type.startsWith('turn.')),
      last: types.at(-1),
    }));
    expect(observed).toEqual(
      endings.map(([name, event]) => ({ name, lifecycle: ['turn.started', event], last: event })),
    );
  },
);
