import { randomUUID } from 'node:crypto';
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { getUserMessageText } from '#shared/messages/inline-parts.ts';
import { installEchoModel } from './test/echo-model.ts';
import { createTestChat, type TestChat } from './test/test-chat.ts';

/** `CONVERSATIONS=300 SEED=1 npx vitest run random-conversations` searches for hours what this does in seconds. */
const count = Number(process.env.CONVERSATIONS ?? 3);
const firstSeed = Number(process.env.SEED ?? 1);
const stepCount = 14;

/** Returns reproducible numbers between 0 and 1. */
function createRandom(seed: number): () => number {
  let state = seed;
  return () => {
    state = (state + 0x6d_2b_79_f5) | 0;
    let mixed = Math.imul(state ^ (state >>> 15), state | 1);
    mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), mixed | 61);
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
  };
}

/** Returns the names of the messages ("M1") that the texts mention. Temporary paths can hold the same letters. */
const namesIn = (texts: readonly string[]): string[] =>
  texts.flatMap((text) => text.match(/\bM\d+\b/g) ?? []);

/** Makes the model name the message that it answers, and work in every way that takes time. */
function startRandomModel(
  chat: TestChat,
  random: () => number,
): { known: string[]; calm: () => void } {
  const model = { known: [] as string[], isCalm: false };
  installEchoModel(chat, (said) => {
    model.known = namesIn(said);
    // The steps of a reaction to a command may end up below the next question, which they do not answer.
    const cause = said.findLast((text) => /\bM\d|Background task/.test(text));
    const isReaction = cause?.includes('Background task');
    const text = isReaction ? 'It has ended. ' : `Re ${model.known.at(-1)}: `;
    const kind = model.isCalm ? 1 : random();
    if (kind < 0.5) {
      return { text, command: `sleep ${(random() * 0.15).toFixed(3)}`, isBackground: kind < 0.15 };
    }
    return { text: `${text}one two three`, duration: random() * 80 };
  });
  return {
    get known() {
      return model.known;
    },
    calm: () => (model.isCalm = true),
  };
}

/** Sends, steers, stops, resumes and removes at random. Returns the names of the messages that are still to be read. */
async function converse(chat: TestChat, random: () => number): Promise<string[]> {
  const { asUser, queue, sessions } = chat;
  const names = new Map<string, string>();
  const actions: Promise<unknown>[] = [];
  const pickWaiting = (): string | undefined => {
    const { items } = queue.getQueueState('sub-chat');
    return items[Math.floor(random() * items.length)]?.id;
  };
  const steps: [number, () => unknown][] = [
    [
      0.5,
      () => {
        const userMessageId = randomUUID();
        names.set(userMessageId, `M${names.size + 1}`);
        return chat.submit(`${names.get(userMessageId)} please`, { userMessageId });
      },
    ],
    [0.64, () => sessions.stopByUser('sub-chat')],
    [0.72, () => queue.setFollowUpMode('sub-chat', random() < 0.7 ? 'steer' : 'queue')],
    [0.8, () => queue.resumeQueue('sub-chat')],
    [0.88, () => queue.steerQueuedMessage('sub-chat', pickWaiting() ?? '')],
    [0.94, () => queue.sendQueuedNow('sub-chat', pickWaiting() ?? '')],
    [
      1,
      async () => {
        const id = pickWaiting() ?? '';
        if (await queue.removeQueuedMessage('sub-chat', id)) names.delete(id);
      },
    ],
  ];
  for (let step = 0; step < stepCount; step++) {
    const choice = random();
    const [, act] = steps.find(([limit]) => choice < limit)!;
    // A refusal, for example because nothing waits, is as good as any other result.
    actions.push(asUser(async () => act()).catch(() => {}));
    await sleep(random() * 100);
  }
  await Promise.all(actions);
  return [...names.values()];
}

async function finish({ asUser, queue, idle }: TestChat): Promise<void> {
  for (;;) {
    await idle();
    if (asUser(() => queue.getQueueState('sub-chat').items).length === 0) return;
    await asUser(() => queue.resumeQueue('sub-chat'));
  }
}

test.each(Array.from({ length: count }, (_, index) => firstSeed + index))(
  'every message reaches the history and the agent once, in order (seed %i)',
  async (seed) => {
    const chat = await createTestChat();
    const random = createRandom(seed);
    const model = startRandomModel(chat, random);
    const sent = await converse(chat, random);
    await finish(chat);
    model.calm();
    await chat.submit('M999 to end with');
    await chat.idle();

    const messages = chat.messages().map(({ role, parts, metadata }) => ({
      role,
      text: getUserMessageText(parts),
      isUnsent: metadata.inputSubmitted === false,
    }));
    const asked = namesIn(messages.flatMap(({ role, text }) => (role === 'user' ? text : [])));
    expect(asked.toSorted()).toEqual([...sent, 'M999'].toSorted());
    const unsent = messages.flatMap(({ isUnsent }, index) =>
      isUnsent ? namesIn([messages[index - 1]!.text]) : [],
    );
    // A question that was stopped before it was sent may still reach a new session as history.
    const isSent = (name: string): boolean => !unsent.includes(name);
    expect(model.known.filter(isSent)).toEqual(asked.filter(isSent));
    // Each answer stands below the question that it answers.
    const answered = messages.flatMap(({ role, text }, index) => {
      const question = messages.slice(0, index).findLast((message) => message.role === 'user');
      const own = namesIn([question?.text ?? '']);
      return role === 'assistant' ? namesIn([text]).filter((name) => !own.includes(name)) : [];
    });
    expect(answered).toEqual([]);
  },
);
