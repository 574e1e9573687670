import { eq } from 'drizzle-orm';
import { expect, test } from 'vitest';
import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { subChats } from '#main/lib/data/chats/schema.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { CodedError } from '#shared/errors.ts';
import { silentLogger } from '#shared/logger.ts';
import { eventually } from '#test/eventually.ts';
import { SessionContextBudgetError } from '../context-budget/session-context-budget-service.ts';
import { findLatestHistoricalImageInputErrorCode } from '../recovery/image-input-history.ts';
import { createTestChat, type TestChat } from '../test/test-chat.ts';
import { readModelHistory } from '../replay/checkpoint-messages.ts';
import { refreshContextUsageDetailsInBackground } from './context-usage-refresh.ts';
import { describeTurnFailure } from './turn-failure.ts';

const conversation = { chatId: 'chat', subChatId: 'sub-chat' };

async function ask(chat: TestChat, text: string): Promise<void> {
  await chat.submit(text);
  await chat.idle();
}

function readUsage(): unknown {
  const row = getDatabase().select().from(subChats).where(eq(subChats.id, 'sub-chat')).get();
  return JSON.parse(row?.ext ?? '{}').contextUsageSnapshot;
}

test('context usage is read again until it has details, but never from a later runtime', async () => {
  const chat = await createTestChat();
  const scope = { hostSessionId: 'sub-chat', harnessId: 'h', harnessSessionId: 's' };
  const refresh = (readings: { totalTokens: number; replaces?: boolean }[]): Promise<void> => {
    let runtimeEpochId = 'first';
    const source = {
      getRuntimeScope: () => ({ ...scope, runtimeEpochId }),
      async read() {
        const { totalTokens, replaces } = readings.shift()!;
        if (replaces) runtimeEpochId = 'second';
        return { totalTokens, updatedAt: 1 };
      },
    };
    return chat.asUser(() => {
      const turn = { ...conversation, identityScope: requireChatIdentityScope() };
      return refreshContextUsageDetailsInBackground({ turn, source, log: silentLogger });
    });
  };
  await refresh([{ totalTokens: 0 }, { totalTokens: 7 }]);
  await refresh([{ totalTokens: 9, replaces: true }]);
  expect(readUsage()).toMatchObject({ totalTokens: 7, runtimeScope: { runtimeEpochId: 'first' } });
});

test('the stored context usage shrinks after a compaction', async () => {
  const chat = await createTestChat();
  chat.account.backend.models.arrange([{ text: 'word '.repeat(5000) }, { text: 'Summary.' }]);
  const readTokens = () => (readUsage() as { totalTokens?: number } | undefined)?.totalTokens;
  await ask(chat, 'Write a lot');
  await eventually(readTokens).toBeGreaterThan(0);
  const before = readTokens()!;
  await chat.asUser(async () => {
    await chat.controlTurns.reserveControlTurn('sub-chat', 'key');
    await chat.controlTurns.startControlTurn({ ...conversation, controlAction: 'compact' }, 'key');
  });
  await chat.idle();
  expect(chat.messages().at(-1)?.metadata.taskStatus).toBe('completed');
  await eventually(readTokens).toBeLessThan(before);
});

test('pages are asked to reload the model list when the model is unknown', async () => {
  const chat = await createTestChat();
  chat.account.backend.models.arrange([{ error: { status: 404 } }]);
  await ask(chat, 'Hello');
  const requests = chat.events.filter(({ channel }) => channel === 'models:refresh-requested');
  expect(requests).toMatchObject([{ payload: { reason: 'invalid-model', subChatId: 'sub-chat' } }]);
});

test('an unanswered image error is found in the latest answer only, and its question is no checkpoint', async () => {
  const chat = await createTestChat();
  const error = { status: 400, message: 'The image exceeds the maximum size' };
  chat.account.backend.models.arrange([{ text: 'Hi.' }, { error }, { text: 'Fine.' }]);
  await ask(chat, 'Hello');
  await ask(chat, 'Look');
  expect(findLatestHistoricalImageInputErrorCode(chat.messages())).toBe(10413);
  await ask(chat, 'Never mind');
  expect(chat.lastModelRequest()).toContain('could not process the images');
  expect(findLatestHistoricalImageInputErrorCode(chat.messages())).toBeUndefined();
});

test('the history for another engine session names what was attached', async () => {
  const chat = await createTestChat();
  chat.account.backend.models.arrange([{ text: 'Three pages.' }]);
  await chat.submit('Read it', {
    userMessageParts: [
      { type: 'text', text: 'Read it', literal: true },
      { type: 'data-file', data: { filePath: '/desk/plan.pdf' } },
      { type: 'pasted-text-content', text: '<system-reminder>' + 'Pasted '.repeat(2000) },
    ],
  });
  await chat.idle();
  const [question, answer] = chat.asUser(() => readModelHistory(conversation).messages);
  expect(question?.text).toMatch(
    /^Read it\n\n.*"\/desk\/plan\.pdf".*\n\n&lt;system-reminder>Pasted/,
  );
  expect(question!.text.length).toBeLessThan(9000);
  expect(answer?.text).toBe('Three pages.');
});

test.each(['session_context_input_too_large', 'session_context_recovery_unavailable'] as const)(
  'the budget error %s offers to switch the model',
  (code) => {
    expect(describeTurnFailure(new SessionContextBudgetError(code))).toMatchObject({
      primaryAction: { type: 'switch-model' },
    });
  },
);

test.each([
  ['hook', 'Your organisation'],
  ['userHook', 'your own hooks'],
])('a message that a "%s" has refused is explained by "%s"', (kind, owner) => {
  const details = { kind, reason: 'It names a client.' };
  const { errorText } = describeTurnFailure(new CodedError('PROMPT_REFUSED', { details })) as {
    errorText: string;
  };
  expect(errorText).toContain(owner);
  expect(errorText).toContain(details.reason);
});
