import { beforeEach, expect, it } from 'vitest';
import { createTestConversation } from '#test/conversation.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import type { MessagePart } from '#shared/messages/parts.ts';
import { listMessagesAfterSequence, listMessagesAround, listMessagePage } from './history-pages.ts';
import { getMessageById, getAllMessagesBySubChat } from './message-lookups.ts';
import {
  appendMessage,
  appendMessages,
  deleteMessagesAfter,
  type NewMessage,
  saveMessage,
} from './message-writes.ts';
import { readRecentMessages } from './recent-messages.ts';

const message = (id: string, text = id): NewMessage => ({
  id,
  role: 'assistant',
  parts: [{ type: 'text', text }],
});
const ids = (messages: Iterable<{ id: string }>) => Array.from(messages, ({ id }) => id).join(' ');

let conversation: { chatId: string; subChatId: string };
let subChatId: string;

beforeEach(() => {
  openTestDatabase();
  conversation = createTestConversation();
  ({ subChatId } = conversation);
});

it('stores messages completely, in order and without duplicates', () => {
  runWithTestIdentity(() => {
    appendMessage({ ...conversation, message: message('a') });
    saveMessage({ ...conversation, message: message('b', 'half') });
    appendMessage({ ...conversation, message: message('c') });
    const saved = saveMessage({
      ...conversation,
      message: { ...message('b', 'half and half'), metadata: { status: 'completed' } },
    });
    expect(saved).toMatchObject({ sequence: 1, metadata: { status: 'completed' } });
    expect(getMessageById(subChatId, 'b')).toEqual(saved);

    const known = [message('d'), message('a')];
    expect(() => appendMessages({ ...conversation, messages: known })).toThrow('UNIQUE');
    expect(ids(getAllMessagesBySubChat(subChatId))).toBe('a b c');
    deleteMessagesAfter(subChatId, 1);
    expect(appendMessage({ ...conversation, message: message('d') }).sequence).toBe(2);
    expect(ids(getAllMessagesBySubChat(subChatId))).toBe('a b d');
  });
});

it('refuses access from another identity or another chat', () => {
  const other = createTestConversation();
  const attempts = [
    () => appendMessage({ ...conversation, message: message('x') }),
    () => appendMessages({ ...conversation, messages: [] }),
    () => saveMessage({ ...conversation, message: message('x') }),
    () => deleteMessagesAfter(subChatId, 0),
    () => getMessageById(subChatId, 'x'),
    () => listMessagePage({ subChatId }),
    () => listMessagesAround({ subChatId, sequence: 0 }),
    () => getAllMessagesBySubChat(subChatId),
  ];
  for (const attempt of attempts) {
    expect(() => runWithTestIdentity(attempt, 'stranger')).toThrow('IDENTITY_OWNER_MISMATCH');
    expect(attempt).toThrow('IDENTITY_REQUIRED');
  }
  const misplaced = { chatId: other.chatId, subChatId, message: message('x') };
  expect(() => runWithTestIdentity(() => appendMessage(misplaced))).toThrow(
    'IDENTITY_OWNER_MISMATCH',
  );
});

it('reads recent messages whatever their size, and says how many there are before them', () => {
  const output = 'x'.repeat(9 * 1024 * 1024);
  const call = { type: 'tool-WebFetch', toolCallId: 'c', toolName: 'WebFetch', output };
  const messages = ['0', '1', '2'].map((id): NewMessage => ({
    id,
    role: 'assistant',
    parts: [{ ...call, state: 'output-available' } as MessagePart, { type: 'text', text: id }],
  }));
  runWithTestIdentity(() => {
    appendMessages({ ...conversation, messages });
    const recent = readRecentMessages({ subChatId, limit: 2 });
    expect([ids(recent.messages), recent.omittedCount]).toEqual(['1 2', 1]);
    expect(recent.messages[0]!.parts).toMatchObject([
      { ...call, output: output.slice(0, 2000) },
      { type: 'text', text: '1' },
    ]);
    const question = {
      id: '3',
      role: 'user' as const,
      parts: [{ type: 'text' as const, text: '?' }],
    };
    appendMessage({ ...conversation, message: question });
    const asked = readRecentMessages({ subChatId, limit: 2, contentOf: ['user'] }).messages;
    expect(asked.map(({ parts }) => parts)).toEqual([[], question.parts]);
  });
});

it('reads a long history within the byte budget', () => {
  const million = 1024 * 1024;
  // Three of these messages fit into a page. Message "4" alone exceeds the page budget.
  const messages = Array.from({ length: 10 }, (_, index): NewMessage => {
    const base64Data = 'x'.repeat(index === 4 ? 9 * million : 2.5 * million);
    return {
      id: String(index),
      role: 'user',
      parts: [{ type: 'data-image', data: { base64Data } }],
    };
  });
  const newest = (request: object = {}) => listMessagePage({ subChatId, ...request });
  const after = (afterSequence: number, readMode?: 'raw') =>
    listMessagesAfterSequence({ subChatId, afterSequence, readMode });
  const around = (request: { sequence: number; limitBefore?: number; limitAfter?: number }) =>
    listMessagesAround({ subChatId, ...request });
  runWithTestIdentity(() => {
    appendMessages({ ...conversation, messages });
    const pages = {
      'the newest': [newest(), '7 8 9', true, false],
      'a few': [newest({ limit: 0 }), '9', true, false],
      'those before a place, past a large one': [
        newest({ beforeSequence: 6 }),
        '2 3 4 5',
        true,
        false,
      ],
      'all there is': [newest({ beforeSequence: 2 }), '0 1', false, false],
      'those that follow': [after(5), '6 7 8', true, true],
      'those that follow, whatever their size': [after(2, 'raw'), '3 4 5 6 7 8 9', true, false],
      'both sides of a place': [around({ sequence: 7 }), '6 7 8', true, true],
      'one place only': [around({ sequence: 7, limitBefore: 0, limitAfter: 0 }), '7', true, true],
      'what is near a place that is gone': [
        around({ sequence: 50, limitBefore: 2 }),
        '8 9',
        true,
        false,
      ],
    } as const;
    for (const [name, [page, ...expected]] of Object.entries(pages)) {
      const { hasMoreBefore, hasMoreAfter } = page;
      expect([name, ids(page.messages), hasMoreBefore, hasMoreAfter]).toEqual([name, ...expected]);
    }
    const [large] = around({ sequence: 4, limitBefore: 0, limitAfter: 0 }).messages;
    expect(large).toMatchObject({ id: '4', parts: [], historyContentOmitted: true });
  });
});
