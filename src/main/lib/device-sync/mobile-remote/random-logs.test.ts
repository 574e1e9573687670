import { setTimeout as sleep } from 'node:timers/promises';
import { beforeAll, expect, test } from 'vitest';
import { installEchoModel } from '#main/lib/chat-sessions/test/echo-model.ts';
import { createTestChat, type TestChat } from '#main/lib/chat-sessions/test/test-chat.ts';
import { getUserMessageText } from '#shared/messages/inline-parts.ts';
import { eventually } from '#test/eventually.ts';
import { followInterruptedTurns } from './interrupted-turns.ts';
import { connectPhone, prompt } from './test/test-phone.ts';

/** `LOGS=300 SEED=1 npx vitest run random-logs` tries more. Every second run has a crash. */
const count = Number(process.env.LOGS ?? 2);
const firstSeed = Number(process.env.SEED ?? 1);
const stepCount = 14;

beforeAll(() => followInterruptedTurns());

/** Matches the end of a turn, and the name of a tool. */
const notSaid = /^(?:end_turn$|cancelled$|failed: |tool: )/;

/** Returns the questions with what follows each. Of an answer that a crash has cut off, phones may know more. */
function readStored(chat: TestChat): string[][] {
  const turns: string[][] = [];
  for (const { role, parts, metadata } of chat.messages()) {
    if (role === 'user') turns.push([`> ${getUserMessageText(parts)}`]);
    else if (metadata.taskStatus === 'interrupted') turns.at(-1)!.push('interrupted');
    else turns.at(-1)!.push(...parts.flatMap((part) => (part.type === 'text' ? part.text : [])));
  }
  return turns.map(([question = '', ...answer]) =>
    answer.includes('interrupted') ? [question] : [question, answer.join('')],
  );
}

test.each(Array.from({ length: count }, (_, index) => firstSeed + index))(
  'whatever happens, a phone shows the whole conversation once (seed %i)',
  async (seed) => {
    let state = seed;
    const random = (): number => (state = (state * 48_271) % 0x7f_ff_ff_ff) / 0x7f_ff_ff_ff;
    for (let skipped = 0; skipped < 5; skipped++) random();
    const start = async (next: TestChat) => {
      installEchoModel(next, () =>
        random() < 0.4
          ? { text: 'Wait: ', command: `sleep ${(random() / 10).toFixed(3)}` }
          : { text: 'one two three', duration: random() * 80 },
      );
      return connectPhone(next);
    };
    let chat = await createTestChat();
    let phone = await start(chat);
    let questions = 0;
    const ask = (): string => `Question ${++questions}`;
    const steps: (() => unknown)[] = [
      () => chat.submit(ask()),
      () => phone.send('session/prompt', prompt(ask())),
      () => phone.send('session/prompt', prompt(ask())),
      () => phone.send('session/cancel', {}),
      () => phone.send('session/queue_resume', {}),
      () => phone.read(),
      async () => {
        await phone.disconnect();
        phone = await connectPhone(chat);
      },
    ];
    const actions: Promise<unknown>[] = [];
    for (let step = 0; step < stepCount; step++) {
      const act = steps[Math.floor(random() * steps.length)]!;
      // A refusal, for example because remote access is off, is as good as any other result.
      actions.push((async () => act())().catch(() => {}));
      await sleep(random() * 100);
      if (step !== stepCount / 2 || seed % 2 === 0) continue;
      await Promise.all(actions);
      const restart = chat.crash();
      await phone.disconnect();
      chat = await restart;
      chat.asUser(() => chat.sessions.settleInterruptedTurns());
      phone = await start(chat);
    }
    await Promise.all(actions);
    const { asUser, queue, idle } = chat;
    for (;;) {
      await idle();
      if (asUser(() => queue.getQueueState('sub-chat').items).length === 0) break;
      await asUser(() => queue.resumeQueue('sub-chat'));
    }
    await phone.send('session/prompt', prompt('The last one'));
    await idle();

    const stored = readStored(chat);
    await eventually(async () => {
      const turns: string[][] = [];
      for (const text of await phone.read()) {
        if (text.startsWith('> ')) turns.push([text]);
        else turns.at(-1)!.push(text);
      }
      return turns.map(([question = '', ...shown], index) => {
        const said = shown.filter((text) => !notSaid.test(text));
        return stored[index]?.length === 1 ? [question] : [question, said.join('')];
      });
    }).toEqual(stored);
    const log = (await phone.readLog()).map(({ raw }) => raw);
    const asked = log.filter(({ method }) => method === 'session/prompt');
    const ended = log.filter(({ method }) => method === undefined);
    expect(ended.map(({ id }) => id)).toEqual(asked.map(({ id }) => id));
  },
);
