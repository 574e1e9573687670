import { prepared, readTransaction } from '../db/database.ts';
import { assertSubChatIdentityAccess } from '../ownership.ts';
import { type HistoryReadMode, readHistoryWindow } from './history-window.ts';
import { headerColumns, type MessageHeader, type StoredMessage } from './stored-message.ts';

/** A range of a conversation's messages, oldest first. */
interface HistoryPage {
  messages: StoredMessage[];
  hasMoreBefore: boolean;
  hasMoreAfter: boolean;
  oldestSequence: number | null;
  newestSequence: number | null;
}

const defaultPageSize = 80;
const maxPageSize = 200;
const maxSideSize = 100;

const newestFirst = `SELECT ${headerColumns} FROM messages
  WHERE sub_chat_id = $subChatId AND sequence > $after AND sequence < $before
  ORDER BY sequence DESC LIMIT $limit`;
const oldestFirst = `SELECT ${headerColumns} FROM messages
  WHERE sub_chat_id = $subChatId AND sequence > $after ORDER BY sequence LIMIT $limit`;

/** Returns the newest page of messages, optionally between two sequence numbers. */
export function listMessagePage(request: {
  subChatId: string;
  limit?: number;
  beforeSequence?: number;
  afterSequence?: number;
}): HistoryPage {
  const { subChatId, beforeSequence, afterSequence } = request;
  const size = clamp(request.limit ?? defaultPageSize, 1, maxPageSize);
  return readTransaction(() => {
    assertSubChatIdentityAccess(subChatId);
    const headers = prepared<MessageHeader>(newestFirst).all({
      subChatId,
      before: beforeSequence ?? Number.MAX_SAFE_INTEGER,
      after: afterSequence ?? -1,
      limit: size + 1,
    });
    const messages = readHistoryWindow(headers.slice(0, size));
    return historyPage(messages.toReversed(), headers.length > messages.length, false);
  });
}

/** Returns a message with its neighbours. The nearest ones are kept if not all fit the read budget. */
export function listMessagesAround(request: {
  subChatId: string;
  sequence: number;
  limitBefore?: number;
  limitAfter?: number;
}): HistoryPage {
  const { subChatId, sequence } = request;
  const limitBefore = clamp(request.limitBefore ?? 40, 0, maxSideSize);
  const limitAfter = clamp(request.limitAfter ?? 40, 0, maxSideSize);
  return readTransaction(() => {
    assertSubChatIdentityAccess(subChatId);
    const before = prepared<MessageHeader>(newestFirst).all({
      subChatId,
      before: sequence,
      after: -1,
      limit: limitBefore + 1,
    });
    const fromAnchor = prepared<MessageHeader>(oldestFirst).all({
      subChatId,
      after: sequence - 1,
      limit: limitAfter + 2,
    });
    const candidates = alternate(
      fromAnchor.slice(0, 1),
      before.slice(0, limitBefore),
      fromAnchor.slice(1, limitAfter + 1),
    );
    const messages = readHistoryWindow(candidates).toSorted((a, b) => a.sequence - b.sequence);
    const countBefore = messages.filter((message) => message.sequence < sequence).length;
    return historyPage(
      messages,
      before.length > countBefore,
      fromAnchor.length > messages.length - countBefore,
    );
  });
}

/** Returns the page after a sequence number. To read on, pass `newestSequence` while `hasMoreAfter` is true. */
export function listMessagesAfterSequence(request: {
  subChatId: string;
  afterSequence: number;
  limit?: number;
  readMode?: HistoryReadMode;
}): HistoryPage {
  const { subChatId, afterSequence, readMode } = request;
  const size = clamp(request.limit ?? defaultPageSize, 1, maxPageSize);
  return readTransaction(() => {
    assertSubChatIdentityAccess(subChatId);
    const headers = prepared<MessageHeader>(oldestFirst).all({
      subChatId,
      after: afterSequence,
      limit: size + 1,
    });
    const messages = readHistoryWindow(headers.slice(0, size), readMode);
    return historyPage(messages, true, headers.length > messages.length);
  });
}

function alternate<Item>(start: Item[], left: Item[], right: Item[]): Item[] {
  const pairs = Array.from({ length: Math.max(left.length, right.length) }, (_, index) => [
    ...left.slice(index, index + 1),
    ...right.slice(index, index + 1),
  ]);
  return [...start, ...pairs.flat()];
}

function historyPage(
  messages: StoredMessage[],
  hasMoreBefore: boolean,
  hasMoreAfter: boolean,
): HistoryPage {
  return {
    messages,
    hasMoreBefore,
    hasMoreAfter,
    oldestSequence: messages.at(0)?.sequence ?? null,
    newestSequence: messages.at(-1)?.sequence ?? null,
  };
}

function clamp(value: number, low: number, high: number): number {
  return Math.min(Math.max(value, low), high);
}
