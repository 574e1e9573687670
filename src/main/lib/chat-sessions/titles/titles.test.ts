import { eq } from 'drizzle-orm';
import { expect, test, vi } from 'vitest';
import { UtilityModelClient } from '#main/lib/agent-engines/model-gateway/utility-model-client.ts';
import { createTestEngines } from '#main/lib/agent-engines/test/engines.ts';
import { chats } from '#main/lib/data/chats/schema.ts';
import { compareAndSwapSession } from '#main/lib/data/chats/chat-records.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { silentLogger } from '#shared/logger.ts';
import { SessionTitleService } from './session-title-service.ts';
import { cleanMentionsForTitle, normalizeGeneratedSessionTitle } from './title-text.ts';

async function createTitles() {
  const engines = await createTestEngines();
  const broadcastTitleUpdated = vi.fn<(chatId: string, subChatId: string, title: string) => void>();
  const titles = new SessionTitleService({
    models: new UtilityModelClient(engines),
    windows: { broadcastTitleUpdated },
    log: silentLogger,
  });
  return {
    ...engines,
    titlesShown: () => broadcastTitleUpdated.mock.calls.map(([, , title]) => title),
    nameTask: (text: string) =>
      engines.asUser(() => titles.nameTask('sub-chat', [{ type: 'text', text }])),
    rename: (name: string) =>
      engines.asUser(() => compareAndSwapSession({ sessionId: 'chat', patch: { name } })),
    chatName: () => getDatabase().select().from(chats).where(eq(chats.id, 'chat')).get()?.name,
  };
}

test('a task is named at once with its own words, then by a model, and only once', async () => {
  const chat = await createTitles();
  chat.account.backend.models.arrange([{ text: '"Quarterly report"\n', match: 'report' }]);
  await chat.nameTask('Please write the report for this quarter');
  expect(chat.titlesShown()).toEqual([
    'Please write the report for this quarter',
    'Quarterly report',
  ]);
  await chat.nameTask('And now something else');
  expect(chat.chatName()).toBe('Quarterly report');
  const requests = chat.account.backend.rehearsal.received.filter(({ path }) =>
    path.endsWith('/messages'),
  );
  expect(requests).toHaveLength(1);
});

test('a name that the user gives wins, also while the model thinks', async () => {
  const chat = await createTitles();
  chat.account.backend.models.arrange([
    { text: ['Quarterly ', 'report'], pause: 50, match: 'report' },
  ]);
  const naming = chat.nameTask('Write the report');
  expect(chat.chatName()).toBe('Write the report');
  chat.rename('Mine');
  chat.rename('Write the report');
  await naming;
  expect(chat.chatName()).toBe('Write the report');
});

test('without a model the first words stay', async () => {
  const chat = await createTitles();
  chat.account.backend.models.arrange([{ error: { status: 500, message: 'No' }, match: 'report' }]);
  await chat.nameTask('Write the report');
  expect(chat.chatName()).toBe('Write the report');
});

test('titles are short and plain', () => {
  const mentions = '@[skill:docx] @[mcp-server:a:Mail] @[skill:docx] @[task:7:Old one]';
  expect(cleanMentionsForTitle(`Send ${mentions}\n it`)).toBe('Send it');
  expect(cleanMentionsForTitle(mentions)).toBe('docx, Mail');
  expect(cleanMentionsForTitle('@[task:7:Old one]')).toBe('Old one');
  expect(cleanMentionsForTitle('a'.repeat(60), { ellipsis: true })).toBe(`${'a'.repeat(50)}...`);

  expect(normalizeGeneratedSessionTitle('Use <b>bold</b>')).toBeUndefined();
  expect(normalizeGeneratedSessionTitle(' ')).toBeUndefined();
  expect(normalizeGeneratedSessionTitle('word '.repeat(13))).toBe('word '.repeat(11).trim());
  expect(normalizeGeneratedSessionTitle('题'.repeat(80))).toBe('题'.repeat(60));
});
