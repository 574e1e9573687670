import { eq } from 'drizzle-orm';
import { expect, test, vi } from 'vitest';
import { createTestEngines } from '#main/lib/agent-engines/test/engines.ts';
import { chats } from '#main/lib/data/chats/schema.ts';
import { compareAndSwapSession } from '#main/lib/data/chats/chat-records.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { silentLogger } from '#shared/logger.ts';
import { createTestChat } from '../test/test-chat.ts';
import { SessionTitleService } from './session-title-service.ts';
import { describeRequest, joinTitleContext, readableSourceName } from './title-context.ts';
import { cleanMentionsForTitle, normalizeGeneratedSessionTitle } from './title-text.ts';

const newSession = { generateTitle: true, isNewSession: true, isSessionRecovery: false };

async function createTitles({ isPromptChecked = false, isOnOwnServer = false } = {}) {
  const engines = await createTestEngines();
  const broadcastTitleUpdated = vi.fn<(chatId: string, subChatId: string, title: string) => void>();
  const titles = new SessionTitleService({
    models: engines.utilityModels,
    windows: { broadcastTitleUpdated },
    isPromptChecked: () => isPromptChecked,
    isOnOwnServer: () => isOnOwnServer,
    log: silentLogger,
  });
  return {
    ...engines,
    titlesShown: () => broadcastTitleUpdated.mock.calls.map(([, , title]) => title),
    nameTask: (text: string, options = {}) =>
      engines.asUser(() =>
        titles.nameTask('sub-chat', [{ type: 'text', text }], { ...newSession, ...options }),
      ),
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
  const requests = chat.account.backend.faultInjector.received.filter(({ path }) =>
    path.endsWith('/messages'),
  );
  expect(requests).toHaveLength(1);
});

test("a title does not delay the answer of the user's own server", async () => {
  const chat = await createTitles({ isOnOwnServer: true });
  chat.account.backend.models.arrange([{ text: 'Quarterly report', match: 'report' }]);
  let finish = (): void => {};
  const answered = new Promise<void>((resolve) => (finish = resolve));
  const naming = chat.nameTask('Write the report', { answered });
  await new Promise(setImmediate);
  const requests = chat.account.backend.faultInjector.received.map(({ path }) => path);
  expect(requests.filter((path) => path.endsWith('/messages'))).toEqual([]);
  finish();
  await naming;
  expect(chat.chatName()).toBe('Quarterly report');
});

test('a secret that the user has pasted reaches neither the title nor the model that writes it', async () => {
  const chat = await createTitles();
  chat.account.backend.models.arrange([{ error: { status: 500, message: 'No' }, match: 'deploy' }]);
  const key = `sk-proj-${'a1B2'.repeat(12)}`;
  await chat.nameTask(`Please deploy the page with ${key}\npassword: hunter22\nand tell me`);
  expect(chat.chatName()).toBe('Please deploy the page with [REDACTED] password: [...');
  const { received } = chat.account.backend.faultInjector;
  expect(JSON.stringify(received)).toContain('Please deploy');
  expect(JSON.stringify(received)).not.toMatch(/a1B2|hunter/);
  const pasted = { type: 'pasted-text-content' as const, text: `${'x '.repeat(990)}${key}` };
  expect(describeRequest([pasted])).not.toContain('sk-proj');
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

test('generates no title if the organisation checks prompts', async () => {
  const chat = await createTitles({ isPromptChecked: true });
  await chat.nameTask('Write the secret report');
  expect(chat.chatName()).toBe('Write the secret report');
  const requests = chat.account.backend.faultInjector.received.map(({ path }) => path);
  expect(requests.filter((path) => path.endsWith('/messages'))).toEqual([]);
});

test('keeps the fallback title if the model fails', async () => {
  const chat = await createTitles();
  chat.account.backend.models.arrange([{ error: { status: 500, message: 'No' }, match: 'report' }]);
  await chat.nameTask('Write the report');
  expect(chat.chatName()).toBe('Write the report');
});

test('titles are short and plain', () => {
  const mentions = '@[skill:host:docx] @[mcp-server:a:Mail] @[skill:docx] @[task:7:Old one]';
  expect(cleanMentionsForTitle(`Send ${mentions}\n it`)).toBe('Send it');
  expect(cleanMentionsForTitle(mentions)).toBe('docx, Mail');
  const files = '@[file:local:data/apples.csv] and @[folder:local:data/2026/]';
  expect(cleanMentionsForTitle(`Compare ${files}`)).toBe('Compare apples.csv and 2026');
  expect(cleanMentionsForTitle('@[task:7:Old one]')).toBe('Old one');
  expect(cleanMentionsForTitle('/planner:plan Move the office')).toBe('Move the office');
  expect(cleanMentionsForTitle('/planner:status')).toBe('/planner:status');
  expect(cleanMentionsForTitle('a'.repeat(60), { ellipsis: true })).toBe(`${'a'.repeat(50)}...`);

  expect(normalizeGeneratedSessionTitle('Use <b>bold</b>')).toBeNull();
  expect(normalizeGeneratedSessionTitle(' ')).toBeNull();
  expect(normalizeGeneratedSessionTitle('word '.repeat(13))).toBe('word '.repeat(11).trim());
  expect(normalizeGeneratedSessionTitle('题'.repeat(80))).toBe('题'.repeat(60));
});

test.each([
  'Title: Revenue in November',
  '**Revenue in November**',
  'Sure! Here is a title for your task:\n\n"Revenue in November"',
  '```\nRevenue in November\n```\nLet me know if you would like another one.',
])('the title in %j is shown without the rest', (answer) => {
  expect(normalizeGeneratedSessionTitle(answer)).toBe('Revenue in November');
});

test.each([
  ['/home/ann/Plan 2026.md', 'Plan 2026.md'],
  ['C:\\Users\\Ann\\plan.md', 'plan.md'],
  ['https://example.com/files/plan.pdf?token=abc', 'plan.pdf'],
  ['example.com:8080/plan', 'plan'],
  ['data:image/png;base64,AAAA', ''],
  ['  The plan\n for 2026 ', 'The plan for 2026'],
])('the source %s is called "%s"', (source, name) => {
  expect(readableSourceName(source)).toBe(name);
});

test('a description has the words first, and room for everything that is attached', () => {
  expect(joinTitleContext(' ', [])).toBeNull();
  expect(joinTitleContext('Compare', ['a.pdf', 'b.pdf'])).toBe('Compare\na.pdf\nb.pdf');
  const full = joinTitleContext('x'.repeat(3000), ['a'.repeat(3000), 'b'.repeat(3000)]) ?? '';
  expect(full).toHaveLength(2000);
  expect(full).toMatch(/^x+\na+\nb+$/);

  const file = { type: 'data-file' as const, data: { filename: 'a.pdf' } };
  const hidden = { type: 'text' as const, text: '<nk-agent-content>\nx\n</nk-agent-content>' };
  expect(describeRequest([hidden, file, file])).toBe('a.pdf');
  const pasted = { type: 'pasted-text-content' as const, text: 'Name\tSum\nAnn\t5' };
  expect(describeRequest([{ type: 'text', text: '', literal: true }, pasted])).toBe(
    'Name Sum Ann 5',
  );
});

test.each([{ sessionName: 'Mine' }, { isSessionRecovery: true }, { generateTitle: false }])(
  'writes no title with %j',
  async (options) => {
    const chat = await createTitles();
    await chat.nameTask('Write the report', options);
    expect(chat.titlesShown()).toEqual([]);
  },
);

test('the first turn of any conversation asks for a title, and later turns do not', async () => {
  const nameTask = vi.fn<SessionTitleService['nameTask']>(() => Promise.reject(new Error('No')));
  const chat = await createTestChat({ titles: { nameTask } });
  for (const text of ['One', 'Two']) {
    await chat.submit(text);
    await chat.idle();
  }
  expect(nameTask.mock.calls).toMatchObject([['sub-chat', [{ text: 'One' }], newSession]]);
  expect(chat.messages()[1]?.metadata.taskStatus).toBe('completed');
});

test('a description leaves out injected blocks and the files that only they mention', () => {
  const text =
    '<system-reminder>@[file:local:/b.md]</system-reminder>Fix @[file:local:/a.md] @[profile-ref:kit:x]';
  const fileReferences = [{ filePath: '/a.md', filename: 'Plan.md' }, { filePath: '/b.md' }];
  expect(describeRequest([{ type: 'text', text, fileReferences }])).toBe('Fix a.md\nPlan.md');
});
