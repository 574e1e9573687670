import { renameSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { CodedError } from '#shared/errors.ts';
import { channelMessage } from '#shared/messages/foreign-messages.ts';
import { createTestChat, type TestChat } from '../test/test-chat.ts';

async function ask(chat: TestChat, text: string): Promise<void> {
  await chat.submit(text, { cwd: path.join(chat.directory, 'work') });
  await chat.idle();
}

/** Asks a question that fails because the task's folder is missing. */
async function failToAsk(chat: TestChat, text: string): Promise<void> {
  const cwd = path.join(chat.directory, 'work');
  renameSync(cwd, `${cwd}-away`);
  await ask(chat, text);
  renameSync(`${cwd}-away`, cwd);
}

test.each([
  ['first question', []],
  ['later question', ['Hello']],
])('the agent learns of a %s that failed before it was sent, once', async (_, earlier) => {
  const chat = await createTestChat();
  for (const text of earlier) await ask(chat, text);
  await chat.engines.release('sub-chat', 'idle');
  await failToAsk(chat, 'Sum up the contract of Ms Meyer');
  await ask(chat, 'The folder is back, please try again');
  await ask(chat, 'Thanks');
  expect(chat.lastModelRequest().match(/Ms Meyer/g)).toHaveLength(1);
});

test('a guest’s agent learns nothing of a question of the owner that failed', async () => {
  const chat = await createTestChat();
  await failToAsk(chat, 'Sum up the contract of Ms Meyer');
  const conversation = { chatId: 'chat', subChatId: 'sub-chat', source: 'im' } as const;
  const question = { prompt: 'What is new?', userMessageMetadata: channelMessage };
  const { outcome } = await chat.asUser(() =>
    chat.submitter.submit({ ...conversation, ...question }),
  );
  await outcome;
  expect(chat.lastModelRequest()).toContain('What is new?');
  expect(chat.lastModelRequest()).not.toContain('Ms Meyer');
  await ask(chat, 'Please try again');
  expect(chat.lastModelRequest()).toContain('Ms Meyer');
});

test('the agent learns of a question that a crash cut off while it was starting', async () => {
  const before = await createTestChat();
  await before.submit('Sum up the contract of Ms Meyer');
  const chat = await before.crash();
  chat.asUser(() => chat.sessions.settleInterruptedTurns());
  expect(chat.messages().at(-1)?.metadata).toMatchObject({
    taskStatus: 'interrupted',
    inputSubmitted: false,
  });
  await ask(chat, 'Please go on');
  expect(chat.lastModelRequest()).toContain('Ms Meyer');
});

test('a repetition that fails before it is sent leaves the agent what it knows', async () => {
  const chat = await createTestChat();
  let isFailing = false;
  chat.extensions.prepareHooks.register(async () => {
    if (isFailing) throw new Error('Not now');
    return {};
  });
  chat.account.backend.models.arrange([{ text: 'It is due in May.' }]);
  await ask(chat, 'Sum up the contract of Ms Meyer');
  isFailing = true;
  const [question] = chat.messages();
  const target = { chatId: 'chat', subChatId: 'sub-chat', userMessageId: question!.id };
  await chat.asUser(() => chat.replays.replayTurn({ ...target, mode: 'agent' }));
  await chat.idle();
  expect(chat.messages().at(-1)?.metadata.taskStatus).toBe('failed');

  isFailing = false;
  await ask(chat, 'Make it shorter');
  expect(chat.lastModelRequest().match(/Ms Meyer/g)).toHaveLength(1);
  expect(chat.lastModelRequest().match(/due in May/g)).toHaveLength(1);
});

test('a question that the organisation refuses afterwards never reaches the agent', async () => {
  let isRefusing = false;
  const chat = await createTestChat({
    async approvePrompt({ prompt }) {
      if (isRefusing && prompt.includes('SECRET')) throw new CodedError('PROMPT_REFUSED');
      return prompt;
    },
  });
  await failToAsk(chat, 'SECRET');
  isRefusing = true;
  await ask(chat, 'Please go on');
  expect(chat.messages().at(-1)?.metadata.taskStatus).toBe('completed');
  expect(chat.messages()[0]?.metadata.promptApproval).toMatchObject({ blocked: true });
  expect(chat.lastModelRequest()).not.toContain('SECRET');
});
