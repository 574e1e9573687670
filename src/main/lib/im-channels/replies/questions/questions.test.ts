import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test, vi } from 'vitest';
import { arrangeLongTurn } from '#main/lib/chat-sessions/test/long-turn.ts';
import { delay } from '#shared/async/abort.ts';
import { t } from '#main/lib/desktop/language.ts';
import { readQuestions } from '#main/lib/permissions/interactions/questions.ts';
import type { InteractionRequest } from '#main/lib/permissions/interactions/interaction-coordinator.ts';
import type { SettledInteraction } from '#main/lib/permissions/interactions/interaction-settlement.ts';
import type { InboundMessage } from '../../framework/plugins/inbound-message.ts';
import { createMessage, openReplyChat, RecordingPlatform } from '../test/reply-chat.ts';
import { readBudgetChoice, readChoices, readDecision } from './answer-words.ts';
import { formatQuestion, formatToolBudgetPrompt } from './question-texts.ts';

const bob = { id: 'bob', name: 'Bob' };

/** Opens a conversation whose turn runs, and lets it ask questions. */
async function openAskingTurn(platform = new RecordingPlatform(), answer = 'Done.') {
  const opened = await openReplyChat(platform);
  const { chat, ask, interactions, replies } = opened;
  const { begun, end } = arrangeLongTurn(chat, [answer]);
  await ask('Hello');
  await begun();
  const settled: SettledInteraction[] = [];
  const request = (fields: Partial<InteractionRequest> = {}): string =>
    chat.asUser(() =>
      interactions.register(
        {
          kind: 'permission',
          subChatId: 'sub-chat',
          toolName: 'Bash',
          toolInput: { command: 'rm -r build' },
          surfaceDetails: { title: 'Run a command', subject: 'rm -r build' },
          approvals: { answeredBy: 'source' },
          ...fields,
        } as InteractionRequest,
        (resolution) => settled.push(resolution),
      ),
    );
  const deliver = (message: InboundMessage): boolean =>
    chat.asUser(() => replies.imPermissionBridge.tryIntercept(message));
  const say = (text: string, sender = { id: 'ann', name: 'Ann' }): boolean =>
    deliver(createMessage(text, { sender }));
  const press = (cardId: string, userId: string): boolean =>
    chat.asUser(() =>
      replies.imPermissionBridge.handleCardCallback('slack', {
        cardId,
        action: 'allow',
        conversationId: 'C1',
        userId,
      }),
    );
  const asked = (text: string | RegExp) =>
    vi.waitFor(() => expect(platform.texts.at(-1)).toMatch(text));
  return { ...opened, settled, request, deliver, say, press, asked, end };
}

test('only the person who asked approves, and requests are asked one after the other', async () => {
  const { request, say, asked, settled } = await openAskingTurn();
  request();
  request({ surfaceDetails: { title: 'Run a command', subject: 'make ~/site' } });
  await asked(/rm -r build[^]*mention me/);
  expect([say('yes', bob), settled.length]).toEqual([false, 0]);
  expect(say('')).toBe(true);
  await asked('no text');
  expect(say('Yes!')).toBe(true);
  await asked(/make ~\/site/);
  expect(say('Use another folder')).toBe(true);
  await vi.waitFor(() => expect(settled).toHaveLength(2));
  expect(settled).toMatchObject([
    { approved: true, decisionSurface: 'slack' },
    { approved: false, message: 'Use another folder' },
  ]);
  expect(say('And now something else')).toBe(false);
});

test('a repeated answer does not allow the next request before it can be read', async () => {
  const { request, say, asked, settled, platform } = await openAskingTurn();
  request();
  request({ surfaceDetails: { title: 'Run a command', subject: 'make ~/site' } });
  await asked('rm -r build');
  let resolve = (): void => {};
  platform.held = new Promise((settle) => (resolve = settle));
  expect(say('yes')).toBe(true);
  await vi.waitFor(() => expect([settled.length, platform.held]).toEqual([1, undefined]));
  expect(say('yes')).toBe(false);
  resolve();
  await asked(/make ~\/site/);
  expect(say('no')).toBe(true);
  await vi.waitFor(() => expect(settled).toMatchObject([{ approved: true }, { approved: false }]));
});

test('a "yes" that comes as soon as a question is there was meant for what stood before it', async () => {
  const platform = new RecordingPlatform();
  platform.readingTimeMs = 1000;
  const { request, say, asked, settled } = await openAskingTurn(platform);
  const answerInTime = async (count: number) => {
    await delay(platform.readingTimeMs);
    expect(say('yes')).toBe(true);
    await vi.waitFor(() => expect(settled).toHaveLength(count));
  };
  request();
  request({ surfaceDetails: { title: 'Run a command', subject: 'make ~/site' } });
  await asked('rm -r build');
  // The agent may have asked "Shall I go on?" in its own words.
  expect(say('yes')).toBe(true);
  await asked('before you could read');
  expect(settled).toEqual([]);
  await answerInTime(1);
  // The agent goes on writing in between.
  await vi.waitFor(() => expect(platform.texts.join()).toContain('make ~/site'));
  expect([say('yes'), settled.length]).toEqual([true, 1]);
  await answerInTime(2);
  expect(settled).toMatchObject([{ approved: true }, { approved: true }]);
});

test('a "yes" that the platform delivers again and late does not allow the request that is open by then', async () => {
  const { request, deliver, asked, settled } = await openAskingTurn();
  // The platform's clock goes wrong.
  const hour = 60 * 60_000;
  const sayAt = (text: string, time: number): boolean =>
    deliver(createMessage(text, { timestamp: time + hour }));
  sayAt('Tidy up', Date.now());
  request();
  await asked('rm -r build');
  const firstAnswer = Date.now();
  expect(sayAt('yes', firstAnswer)).toBe(true);
  await vi.waitFor(() => expect(settled).toHaveLength(1));
  await delay(20);
  request({ surfaceDetails: { title: 'Run a command', subject: 'make ~/site' } });
  await asked(/make ~\/site/);
  sayAt('yes', firstAnswer);
  await asked('answer it again');
  expect(settled).toHaveLength(1);
  sayAt('yes', Date.now());
  await vi.waitFor(() => expect(settled).toMatchObject([{ approved: true }, { approved: true }]));
});

const cardContent = {
  text: true,
  markdown: true,
  richText: true,
  media: [],
  semanticCards: ['tool-progress', 'permission'] as const,
};

test.each([
  ['is asked again', undefined, true],
  ['takes only presses', { content: cardContent }, false],
])('below the answer of a newer conversation, a question %s', async (_how, capabilities, takes) => {
  const platform = new RecordingPlatform(capabilities);
  const { request, say, press, settled, chat, replies, asked } = await openAskingTurn(platform);
  const id = request();
  const countQuestions = () =>
    platform.texts.filter((text) => text === 'permission' || text.includes('rm -r build')).length;
  await vi.waitFor(() => expect(countQuestions()).toBe(1));
  const place = { channelId: 'slack', conversationId: 'C1', conversationType: 'group' } as const;
  await chat.asUser(() => {
    const newer = replies.replyDispatcher.watch({ subChatId: 'newer', ...place });
    newer.textAcc = 'Shall I send the letter?';
    return replies.replyDispatcher.sendTerminalMessageInContext('newer', { text: '' });
  });
  await asked(takes ? 'rm -r build' : 'Shall I send');
  await vi.waitFor(() => expect(say('yes')).toBe(takes));
  // The card still waits.
  expect(press(`card:${id}`, 'ann')).toBe(!takes);
  await vi.waitFor(() => expect(settled).toMatchObject([{ approved: true }]));
  expect(countQuestions()).toBe(takes ? 2 : 1);
});

test('a card is answered by a press or a clear word of the asker, and shows what was decided', async () => {
  const platform = new RecordingPlatform({ content: cardContent });
  const { request, say, press, asked, settled, chat, approvals } = await openAskingTurn(platform);
  const sentCards = () =>
    platform.finals.filter(({ presentation }) => presentation.kind === 'permission');
  const card = `card:${request()}`;
  await asked('permission');
  expect([press(card, 'bob'), press('card:other', 'ann')]).toEqual([false, false]);
  expect([press(card, 'ann'), press(card, 'ann')]).toEqual([true, false]);
  await vi.waitFor(() => expect(settled).toMatchObject([{ approved: true }]));

  request();
  await vi.waitFor(() => expect(sentCards()).toHaveLength(2));
  await vi.waitFor(() => expect([say('What is this?'), say('no')]).toEqual([false, true]));
  await vi.waitFor(() => expect(platform.cardResults).toEqual(['deny']));

  const third = request();
  await vi.waitFor(() => expect(sentCards()).toHaveLength(3));
  const answer = { kind: 'approval', toolUseId: third, approved: true } as const;
  // The card can still be on its way when the window answers.
  chat.asUser(() => approvals.respond(answer));
  await vi.waitFor(() => expect(platform.cardResults).toEqual(['deny', 'allow']));
  expect(press(`card:${third}`, 'ann')).toBe(false);
});

test('in a group, neither talk among people nor a suggested reply answers the agent', async () => {
  const { request, deliver, asked, settled } = await openAskingTurn();
  request();
  await asked('rm -r build');
  expect(deliver(createMessage('yes', { form: 'typed' }))).toBe(false);
  expect(deliver(createMessage('yes', { form: 'press' }))).toBe(false);
  const direct = { conversationType: 'direct' as const };
  expect(deliver(createMessage('yes', { form: 'press', ...direct }))).toBe(false);
  expect([settled.length, deliver(createMessage('yes'))]).toEqual([0, true]);
});

test('a "yes" to another message does not allow the request', async () => {
  const { request, deliver, asked, settled } = await openAskingTurn();
  request();
  await asked('rm -r build');
  const reply = (quote: string) =>
    deliver(createMessage('yes', { quotes: [`[Quoted: ${quote}]`] }));
  expect(reply('Shall I also print the report?')).toBe(false);
  expect([settled.length, reply('Run a command rm -r `build`')]).toEqual([0, true]);
  await vi.waitFor(() => expect(settled).toMatchObject([{ approved: true }]));
  request({ surfaceDetails: { title: 'Run a command', subject: 'make ~/site' } });
  await asked(/make ~\/site/);
  expect(reply('Run a command rm -r build')).toBe(false);
  expect(reply(t('channels.permission.tooSoon'))).toBe(true);
});

test('a "yes" in the thread of another message does not allow the request', async () => {
  const platform = new RecordingPlatform({ content: cardContent });
  const { request, deliver, asked, settled } = await openAskingTurn(platform);
  const card = `message:${request()}`;
  await asked('permission');
  const reply = (thread: string) => deliver(createMessage('yes', { thread }));
  expect([reply('message:earlier'), settled.length]).toEqual([false, 0]);
  await vi.waitFor(() => expect(reply(card)).toBe(true));
  await vi.waitFor(() => expect(settled).toMatchObject([{ approved: true }]));
});

test('what only the window may answer is not asked in the conversation, and not answered there', async () => {
  const { request, say, asked, settled, platform, chat, approvals } = await openAskingTurn();
  const toolUseId = request({ kind: 'confirmation', approvals: { answeredBy: 'window' } });
  await asked('The owner of this agent has to confirm');
  request();
  await asked('rm -r build');
  expect(platform.texts).toHaveLength(2);
  const answer = { kind: 'approval', toolUseId, approved: true } as const;
  expect(chat.asUser(() => approvals.respond(answer, 'slack'))).toBe(false);
  say('yes');
  await vi.waitFor(() => expect(settled).toHaveLength(1));
  expect(chat.asUser(() => approvals.respond(answer))).toBe(true);
});

test.each([
  ['is too long for a chat', 'x'.repeat(2001)],
  ['holds a secret', 'PGPASSWORD=hunter2-horse psql'],
  ['could end its block of code', 'echo ```\nrm -r *'],
])('a request that %s is decided at the computer', async (_name, subject) => {
  const { request, asked, platform } = await openAskingTurn();
  request({ surfaceDetails: { title: 'Run a command', subject } });
  await asked('The owner of this agent has to confirm');
  expect(platform.texts.join()).not.toContain(subject);
});

test('files and forwarded texts reach the agent together with the answer', async () => {
  const { request, deliver, asked, settled, chat } = await openAskingTurn();
  const file = path.join(chat.directory, 'prices.txt');
  writeFileSync(file, 'Tea 3');
  const media = [{ type: 'file' as const, path: file }];
  const toolInput = { questions: [{ question: 'Which prices?' }] };
  const questions = readQuestions('call', toolInput);
  request({ kind: 'question', toolName: 'AskUserQuestion', toolInput, questions });
  await asked('Which prices?');
  const quotes = ['[Quoted: Which prices?]', 'Bob: The new ones\nYes, all'];
  const answer = createMessage('This one', { content: { text: 'This one', media }, quotes });
  expect(deliver(answer)).toBe(true);
  await vi.waitFor(() => expect(settled).toHaveLength(1));
  expect(settled[0]?.updatedInput?.answers).toEqual({
    0: [
      'This one',
      expect.stringMatching(/^> Bob: The new ones\n> Yes, all\n\n.*\n.*uploads.prices\.txt$/),
    ],
  });

  // An approval has no place for a file, so the message also goes on to the agent.
  request();
  await asked('rm -r build');
  expect(deliver(createMessage('', { content: { text: '', media } }))).toBe(false);
  expect(deliver(createMessage('yes', { content: { text: 'yes', media } }))).toBe(false);
  await vi.waitFor(() => expect(settled.at(-1)).toMatchObject({ approved: true }));
});

test('the answer of the agent goes on below that of the user', async () => {
  const { request, say, asked, platform, end } = await openAskingTurn();
  await vi.waitFor(() => expect(platform.updates).not.toEqual([]), { timeout: 5000 });
  request();
  await asked('rm -r build');
  say('yes');
  end();
  await asked(/^Done\.$/);
  const [, before, after] = platform.finals;
  expect(platform.texts.slice(1)).toEqual(['Wait.', 'Done.']);
  expect(before?.logicalMessageId).toBe(platform.updates[0]?.lane);
  expect(after?.logicalMessageId).not.toBe(before?.logicalMessageId);
});

test('whoever has answered learns that the agent is done, even if it writes no more', async () => {
  const platform = new RecordingPlatform({ toolProgress: 'none' });
  const { request, say, asked, end } = await openAskingTurn(platform, '');
  await vi.waitFor(() => expect(platform.updates).not.toEqual([]), { timeout: 5000 });
  request();
  await asked('rm -r build');
  say('yes');
  end();
  await asked(t('channels.reply.empty'));
  expect(platform.finals.at(-1)?.deliveryHints).toEqual({ turnComplete: true });
});

test("the agent's questions are answered by number or in words", async () => {
  const { request, say, asked, settled } = await openAskingTurn();
  const options = [{ label: 'Red' }, { label: 'Blue', description: 'calm' }];
  const toolInput = {
    questions: [
      { question: 'Which colour?', options },
      { question: 'Which ones?', options, multiSelect: true },
      { question: 'Why?' },
    ],
  };
  const questions = readQuestions('call', toolInput);
  request({ kind: 'question', toolName: 'AskUserQuestion', toolInput, questions });
  await asked(/Which colour\?\n\n.*\n\n1\. Red\n2\. Blue \(calm\)/);
  say('2');
  await asked('Which ones?');
  say('1, blue');
  await asked('Why?');
  say('It suits');
  await vi.waitFor(() => expect(settled).toHaveLength(1));
  expect(settled[0]?.updatedInput?.answers).toEqual({
    0: 'Blue',
    1: ['Red', 'Blue'],
    2: 'It suits',
  });
});

test('once the user has begun to answer, the recommended answers are not taken in their place', async () => {
  const { request, say, asked, chat, interactions } = await openAskingTurn();
  const options = ['Keep', 'Delete (recommended)'];
  const toolInput = {
    questions: ['The drafts?', 'The letters?'].map((question) => ({ question, options })),
  };
  const questions = readQuestions('call', toolInput);
  request({ kind: 'question', toolName: 'AskUserQuestion', toolInput, questions });
  const countdown = () => chat.asUser(() => interactions.snapshot()[0]?.autoSelectDeadlineAt);
  await asked('drafts');
  expect(countdown()).toBeGreaterThan(Date.now());
  say('1');
  await asked('letters');
  expect(countdown()).toBeUndefined();
});

test('a long turn goes on only if the asker wants it, and can be stopped', async () => {
  const { request, say, asked, settled, chat, platform } = await openAskingTurn();
  const budget = { limit: 200, recentTools: ['Bash', 'Read'] };
  request({ kind: 'budget', budget });
  await asked(/200[^]*gets on well/);
  say('hm');
  await vi.waitFor(() => expect(say('continue')).toBe(true));
  await vi.waitFor(() => expect(settled).toMatchObject([{ approved: true, choice: 'continue' }]));
  request();
  await asked('rm -r build');
  say('stop');
  await chat.idle();
  await vi.waitFor(() => expect(platform.texts.at(-1)).toBe('The task was stopped.'));
});

test('an answer that comes after the window has decided is an ordinary message', async () => {
  const { request, say, asked, chat, approvals } = await openAskingTurn();
  const toolUseId = request();
  await asked('rm -r build');
  chat.asUser(() => approvals.respond({ kind: 'approval', toolUseId, approved: false }));
  expect(say('yes')).toBe(false);
});

test('answers are read as people write them', () => {
  const decisions = ['@nuvi OK.', '允许', 'NO!', '停止', 'yes, but not today', ''];
  expect(decisions.map(readDecision)).toEqual([
    'allow',
    'allow',
    'deny',
    'stop',
    undefined,
    undefined,
  ]);
  const choices = ['go on', 'yes', 'no', 'stop', 'maybe'];
  expect(choices.map(readBudgetChoice)).toEqual([
    'continue',
    'continue',
    'abort',
    'abort',
    undefined,
  ]);
  const options = ['Tea', 'Iced tea', '3'].map((label) => ({ label, description: '' }));
  const one = (text: string) => readChoices({ options, multiSelect: false }, text);
  expect(['iced TEA', '2.', '9', 'Water'].map(one)).toEqual(['Iced tea', 'Iced tea', '9', 'Water']);
  const several = (text: string) => readChoices({ options, multiSelect: true }, text);
  const copies = ['10', '5', '2 copies'].map((label) => ({ label, description: '' }));
  const question = { options: copies, multiSelect: false };
  expect(['2', '5'].map((text) => readChoices(question, text))).toEqual(['2', '5']);
  expect(formatQuestion({ ...readQuestions('', { questions: [{}] })[0]!, ...question })).toBe(
    `${t('channels.question.answer')}\n\n- 10\n- 5\n- 2 copies`,
  );
  expect(['1、2', 'iced tea', 'tea and milk'].map(several)).toEqual([
    ['Tea', 'Iced tea'],
    ['Iced tea'],
    ['tea and milk'],
  ]);
});

test('a budget question has a paragraph for each known fact', () => {
  expect(formatToolBudgetPrompt(200, 100).split('\n\n')).toHaveLength(3);
  expect(formatToolBudgetPrompt(200, 100, ['Bash'], 'Nearly done.').split('\n\n')).toHaveLength(5);
});
