import { beforeEach, expect, it } from 'vitest';
import { createTestConversation } from '#test/conversation.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import { getDatabase } from '../db/database.ts';
import {
  listMatchesInSubChat,
  searchMessagesGlobal,
  searchMessagesInSubChat,
} from './message-search.ts';
import {
  appendMessage,
  appendMessages,
  deleteMessagesAfter,
  saveMessage,
} from './message-writes.ts';
import { backfillMessagesFts, indexPendingMessages } from './search-index.ts';

beforeEach(() => void openTestDatabase());

function find(query: string, limit = 10) {
  // A search indexes for a short time only, which may not be enough on a busy machine.
  indexPendingMessages(Infinity);
  return searchMessagesGlobal({ query, limit });
}

it.each([
  ['报告', '请把季度报告发给我'],
  ['季度报告', '请把季度报告发给我'],
  ['我', '请把季度报告发给我'],
  ['京都', '東京都の天気'],
  ['カメラ', '新しいカメラを買う'],
  ['用Python写', '我们用Python写程序'],
  ['python 程序', '我们用Python写程序'],
  ['서울', '서울에서 만나요'],
  ['report', 'The final REPORTS are ready'],
  ['ready final', 'The final reports are ready'],
  ['cafe', 'Meet at the Café'],
  ['minutes-2024.txt', 'saved /home/me/minutes-2024.txt'],
  ['"quoted', 'a "quoted" word'],
])('finds %j in %j', (query, text) => {
  const conversation = createTestConversation();
  const parts = (content: string) => [{ type: 'text' as const, text: content }];
  runWithTestIdentity(() => {
    appendMessage({ ...conversation, message: { id: 'm', role: 'user', parts: parts(text) } });
    appendMessage({
      ...conversation,
      message: { id: 'n', role: 'user', parts: parts('告报 度季 都京 unrelated 文字') },
    });
    expect(find(query)).toMatchObject([{ messageId: 'm', snippet: text }]);
  });
});

it('finds a long text that somebody has pasted into the search', () => {
  const conversation = createTestConversation();
  const text = Array.from({ length: 20_000 }, (_, index) => `item${index}`).join(' ');
  runWithTestIdentity(() => {
    const message = { id: 'm', role: 'user' as const, parts: [{ type: 'text' as const, text }] };
    appendMessage({ ...conversation, message });
    expect(find(text)).toMatchObject([{ messageId: 'm' }]);
  });
});

it('finds the closing words of an answer that follow long tool output', () => {
  const conversation = createTestConversation();
  const calls = ['1', '2', '3'].map((toolCallId) => ({
    type: 'tool-Bash' as const,
    toolCallId,
    toolName: 'Bash',
    state: 'output-available' as const,
    output: { stdout: 'log line '.repeat(10_000) },
  }));
  const parts = [...calls, { type: 'text' as const, text: 'The conclusion is **zanzibar**.' }];
  runWithTestIdentity(() => {
    appendMessage({ ...conversation, message: { id: 'm', role: 'assistant', parts } });
    expect(find('zanzibar')).toMatchObject([
      { role: 'assistant', projectId: null, snippet: expect.stringContaining('is zanzibar.') },
    ]);
  });
});

it.each([
  { lost: 1, expected: 9 },
  { lost: 2, expected: 10 },
])(
  'has $expected of 10 index entries after $lost were lost and the index was checked',
  async ({ lost, expected }) => {
    const { $client } = getDatabase();
    // The messages without text must not count as missing.
    const messages = Array.from({ length: 20 }, (_, index) => ({
      id: String(index),
      role: 'user' as const,
      parts: index < 10 ? [{ type: 'text' as const, text: 'budget' }] : [],
    }));
    runWithTestIdentity(() => appendMessages({ ...createTestConversation(), messages }));
    indexPendingMessages(Infinity);
    $client.prepare('DELETE FROM messages_fts WHERE rowid <= ?').run(lost);
    await backfillMessagesFts();
    expect($client.prepare(`SELECT 1 FROM messages_fts('budget')`).all()).toHaveLength(expected);
  },
);

it('updates the index when messages change or are deleted', () => {
  const conversation = createTestConversation();
  const { subChatId } = conversation;
  const write = (text: string) =>
    saveMessage({
      ...conversation,
      message: { id: 'm', role: 'user', parts: [{ type: 'text', text }] },
    });
  runWithTestIdentity(() => {
    write('first');
    expect(find('first')).toHaveLength(1);
    write('second');
    expect([find('first').length, find('second').length]).toEqual([0, 1]);
    deleteMessagesAfter(subChatId, -1);
    expect(find('second')).toEqual([]);
    expect(find(' -- ')).toEqual([]);
  });
});

it('returns the last used chats of the identity and namespace, with three messages each', () => {
  const at = (seconds: number) => new Date(seconds * 1000);
  type Chat = Parameters<typeof createTestConversation>[0];
  const say = (chat: Chat, count: number, createdAt = at(9)) => {
    const conversation = createTestConversation(chat);
    runWithTestIdentity(() => {
      for (let index = 0; index < count; index += 1) {
        appendMessage({
          ...conversation,
          message: {
            id: `m${index}`,
            role: 'user',
            parts: [{ type: 'text', text: 'budget 100%' }],
            createdAt,
          },
        });
      }
    }, chat?.owner);
    return conversation;
  };
  const createdAt = at(0);
  say({ id: 'same time', createdAt }, 1, at(3));
  const { subChatId } = say({ id: 'new', createdAt }, 5, at(3));
  say({ id: 'old', createdAt }, 1, at(1));
  say({ id: 'deleted', deletedAt: at(4) }, 1);
  say({ id: 'other mode', sessionNamespace: 'shop' }, 1);
  say({ id: 'foreign', owner: 'bob' }, 1);

  runWithTestIdentity(() => {
    const hits = find('budget', 2).map(({ chatId, messageId }) => `${chatId} ${messageId}`);
    expect(hits).toEqual(['same time m0', 'new m4', 'new m3', 'new m2']);
    expect(listMatchesInSubChat(subChatId, ' get ')).toEqual(['m0', 'm1', 'm2', 'm3', 'm4']);
    expect(listMatchesInSubChat(subChatId, '1_0')).toEqual([]);
    const inChat = (query: string, limit?: number) =>
      searchMessagesInSubChat({ subChatId, query, limit }).length;
    expect([inChat('GET 100%'), inChat('get', 2), inChat('1_0'), inChat(' ')]).toEqual([
      5, 2, 0, 0,
    ]);
  });
  expect(() =>
    runWithTestIdentity(() => searchMessagesInSubChat({ subChatId, query: '' }), 'bob'),
  ).toThrow('IDENTITY_OWNER_MISMATCH');
});

it.each([
  ['formatted text', 'The total is **40,000** euros.', 'total is 40,000 euros'],
  ['words around a link', 'The [bill](https://a.example/b) is here', 'bill is here'],
  ['a line break', 'the first\nsecond', 'first second'],
  ['Russian capitals', 'Привет, Анна', 'привет'],
  ['accents', 'Übersicht, Été 2026', 'ubersicht, été'],
  ['"ß" for "ss"', 'Die Wasserstraße ist gesperrt', 'wasserstrasse'],
  ['"ss" for "ß"', 'Die Wasserstrasse ist gesperrt', 'Wasserstraße'],
  ['a typographic apostrophe', 'don’t forget', "don't forget"],
  ['text after a NUL that a command printed', 'one\0two\nThe end is zanzibar.', 'zanzibar'],
])('finds %s in the conversation as well as in all tasks', (_name, text, query) => {
  const conversation = createTestConversation();
  const message = { id: 'm', role: 'assistant' as const, parts: [{ type: 'text' as const, text }] };
  runWithTestIdentity(() => {
    appendMessage({ ...conversation, message });
    expect(find(query)).toHaveLength(1);
    expect(listMatchesInSubChat(conversation.subChatId, query)).toEqual(['m']);
  });
});

it('shows what was written around a match, not commands and paths', () => {
  const conversation = createTestConversation();
  const call = {
    type: 'tool-Bash' as const,
    toolCallId: 'c',
    toolName: 'Bash',
    state: 'output-available' as const,
    input: { command: 'cat /home/ann/budget.json' },
    output: { stdout: '{"budget":{"total":40}}' },
  };
  const parts = [call, { type: 'text' as const, text: 'The **total** is 40 euros.' }];
  runWithTestIdentity(() => {
    appendMessage({ ...conversation, message: { id: 'm', role: 'assistant', parts } });
    const snippet = 'The total is 40 euros.';
    expect(find('total')).toMatchObject([{ snippet, isInToolCall: false }]);
    expect(find('budget')).toMatchObject([{ snippet: 'budget.json', isInToolCall: true }]);
    expect(find('cat')).toMatchObject([{ snippet: 'cat', isInToolCall: true }]);
  });
});

it.each(['alice', 'bob'])('finds a task behind thousands of newer matches of %s', (owner) => {
  const parts = [{ type: 'text' as const, text: 'budget' }];
  runWithTestIdentity(() => {
    const small = createTestConversation();
    appendMessage({ ...small, message: { id: 'm', role: 'user', parts } });
    const messages = Array.from({ length: 2500 }, (_, index) => ({
      id: String(index),
      role: 'user' as const,
      parts,
    }));
    const busy = createTestConversation({ owner });
    runWithTestIdentity(() => appendMessages({ ...busy, messages }), owner);
    expect(find('budget').filter(({ chatId }) => chatId === small.chatId)).toHaveLength(1);
  });
});
