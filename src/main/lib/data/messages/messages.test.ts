import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import { createTestConversation } from '#test/conversation.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import {
  withArtifactHistoryMessages,
  withHistoryMessagesAfterUserMessage,
} from './history-iteration.ts';
import {
  listMessagesAfterSequence,
  listMessagesAround,
  listMessagesBySubChat,
} from './history-pages.ts';
import { getHistoryReadLimitBytes, setLimitBytes } from './history-window.ts';
import {
  findMessageById,
  getAllMessagesBySubChat,
  getCompleteMessageSnapshotWithinBudget,
  getMessageReconciliationProjection,
} from './message-lookups.ts';
import {
  appendMessage,
  appendMessages,
  deleteMessageById,
  type NewMessage,
  replaceMessagesBySubChat,
  saveMessage,
  updateMessageMetadata,
} from './message-writes.ts';

const message = (id: string, text = id, role: NewMessage['role'] = 'assistant'): NewMessage => ({
  id,
  role,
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

it('keeps messages in order, whole, and each once', () => {
  runWithTestIdentity(() => {
    appendMessage({ ...conversation, message: message('a') });
    saveMessage({ ...conversation, message: message('b', 'half') });
    appendMessage({ ...conversation, message: message('c') });
    const saved = saveMessage({
      ...conversation,
      message: { ...message('b', 'half and half'), metadata: { status: 'completed' } },
    });
    expect(saved).toMatchObject({ sequence: 1, metadata: { status: 'completed' } });
    expect(findMessageById(subChatId, 'b')).toEqual(saved);
    expect(() => appendMessage({ ...conversation, message: message('a') })).toThrow('UNIQUE');

    updateMessageMetadata({ subChatId, messageId: 'c', metadata: { traceId: 't' } });
    expect(findMessageById(subChatId, 'c')?.metadata).toEqual({ traceId: 't' });
    expect(deleteMessageById({ subChatId, messageId: 'a' })).toBe(true);
    expect(ids(getAllMessagesBySubChat(subChatId))).toBe('b c');

    const twice = [message('d'), message('d')];
    expect(() => replaceMessagesBySubChat({ ...conversation, messages: twice })).toThrow('UNIQUE');
    expect(ids(getAllMessagesBySubChat(subChatId))).toBe('b c');
    replaceMessagesBySubChat({ ...conversation, messages: [message('c'), message('d')] });
    expect(getAllMessagesBySubChat(subChatId).map(({ sequence }) => sequence)).toEqual([0, 1]);
  });
});

it('is closed to other people and to other chats', () => {
  const other = createTestConversation();
  const attempts = [
    () => appendMessage({ ...conversation, message: message('x') }),
    () => saveMessage({ ...conversation, message: message('x') }),
    () => replaceMessagesBySubChat({ ...conversation, messages: [] }),
    () => updateMessageMetadata({ subChatId, messageId: 'x', metadata: {} }),
    () => deleteMessageById({ subChatId, messageId: 'x' }),
    () => listMessagesBySubChat({ subChatId }),
    () => getAllMessagesBySubChat(subChatId),
    () => withArtifactHistoryMessages(subChatId, ids),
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

describe('reading within a budget', () => {
  const normalLimit = getHistoryReadLimitBytes();
  afterEach(() => setLimitBytes(normalLimit));

  // Ten messages of about 90 bytes, of which "4" alone is larger than the whole budget.
  beforeEach(() => {
    setLimitBytes(300);
    const messages = Array.from({ length: 10 }, (_, index) =>
      message(String(index), 'x'.repeat(index === 4 ? 500 : 55), index % 2 ? 'assistant' : 'user'),
    );
    runWithTestIdentity(() => appendMessages({ ...conversation, messages }));
  });

  it.each([
    ['the newest', () => listMessagesBySubChat({ subChatId }), '7 8 9', true, false],
    ['a few', () => listMessagesBySubChat({ subChatId, limit: 0 }), '9', true, false],
    [
      'those before a place, past a large one',
      () => listMessagesBySubChat({ subChatId, beforeSequence: 6 }),
      '2 3 4 5',
      true,
      false,
    ],
    [
      'all there is',
      () => listMessagesBySubChat({ subChatId, beforeSequence: 2 }),
      '0 1',
      false,
      false,
    ],
    [
      'both sides of a place',
      () => listMessagesAround({ subChatId, sequence: 7 }),
      '6 7 8',
      true,
      true,
    ],
    [
      'one place only',
      () => listMessagesAround({ subChatId, sequence: 7, limitBefore: 0, limitAfter: 0 }),
      '7',
      true,
      true,
    ],
    [
      'what is near a place that is gone',
      () => listMessagesAround({ subChatId, sequence: 50, limitBefore: 2 }),
      '8 9',
      true,
      false,
    ],
    [
      'what follows',
      () => listMessagesAfterSequence({ subChatId, afterSequence: 6 }),
      '7 8 9',
      true,
      false,
    ],
    [
      'everything that follows',
      () => listMessagesAfterSequence({ subChatId, afterSequence: -1, readMode: 'raw', limit: 9 }),
      '0 1 2 3 4 5 6 7 8',
      true,
      true,
    ],
  ])('gives %s', (_name, read, expected, hasMoreBefore, hasMoreAfter) => {
    const page = runWithTestIdentity(read);
    expect(ids(page.messages)).toBe(expected);
    expect(page).toMatchObject({ hasMoreBefore, hasMoreAfter });
  });

  it('says that the content of a large message is missing', () => {
    const { messages } = runWithTestIdentity(() =>
      listMessagesAround({ subChatId, sequence: 4, limitBefore: 0, limitAfter: 0 }),
    );
    expect(messages).toMatchObject([{ id: '4', parts: [], historyContentOmitted: true }]);
  });

  it('goes through a conversation batch by batch', () => {
    runWithTestIdentity(() => {
      expect(withArtifactHistoryMessages(subChatId, ids)).toBe('1 3 5 7 9');
      expect(withArtifactHistoryMessages(subChatId, ids, 4)).toBe('7 9');
      const after = (userMessageId: string) =>
        withHistoryMessagesAfterUserMessage({ ...conversation, userMessageId }, ids);
      expect(after('2')).toBe('3 5 6 7 8 9');
      expect(after('3')).toBeUndefined();
    });
  });

  it('finds the receipts in a message that is too large to read', () => {
    const call = (type: string, input = {}) => ({
      type,
      toolCallId: 'c',
      input,
      text: 'y'.repeat(200),
    });
    const parts = [
      call('tool-Publish'),
      call('tool-Read'),
      call('tool-Run', { toolName: 'Publish' }),
    ];
    runWithTestIdentity(() => {
      appendMessage({
        ...conversation,
        message: { id: 'big', role: 'assistant', parts: parts as unknown as NewMessage['parts'] },
      });
      const found = withHistoryMessagesAfterUserMessage(
        {
          ...conversation,
          userMessageId: '8',
          receiptTools: { names: ['Publish'], wrappers: ['Run'] },
        },
        (messages) => Array.from(messages),
      );
      expect(found?.at(-1)?.parts).toEqual([parts[0], parts[2]]);
    });
  });

  it('gives whole conversations only when they fit', () => {
    runWithTestIdentity(() => {
      expect(getCompleteMessageSnapshotWithinBudget(subChatId, 1000)).toBeNull();
      expect(getCompleteMessageSnapshotWithinBudget(subChatId, 10_000)).toHaveLength(10);
      expect(() => getCompleteMessageSnapshotWithinBudget(subChatId, -1)).toThrow(RangeError);
      const newest = getMessageReconciliationProjection(subChatId, 2);
      expect(newest.map(({ id, parts }) => [id, parts.length])).toEqual([
        ['8', 1],
        ['9', 0],
      ]);
    });
  });
});
