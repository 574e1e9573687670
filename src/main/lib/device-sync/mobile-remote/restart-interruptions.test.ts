import { eq } from 'drizzle-orm';
import { beforeEach, expect, test } from 'vitest';
import { subChats } from '#main/lib/data/chats/schema.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { createTestConversation } from '#test/conversation.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import { sessionEventStore } from '../session-sdk/event-store.ts';
import { getSessionEventStream, rotateEventStream } from '../session-sdk/event-streams.ts';
import {
  isValidEntry,
  noteInterruptedTurn,
  readStartupInterruption,
  recordRestartInterruptions,
  retireStartupInterruption,
} from './restart-interruptions.ts';

const runtimeId = 'computer';
let chatId: string;
let subChatId: string;

beforeEach(() => {
  openTestDatabase();
  ({ chatId, subChatId } = createTestConversation());
});

function publish(): void {
  sessionEventStore.ensureSessionStream({ runtimeId, sessionId: chatId });
  const { eventStreamId, highWatermarkSeq } = getSessionEventStream(runtimeId, chatId)!;
  const seq = highWatermarkSeq + 1;
  const eventId = `${eventStreamId}-${seq}`;
  sessionEventStore.append({
    runtimeId,
    sessionId: chatId,
    eventStreamId,
    seq,
    eventId,
    sourceEventId: eventId,
    jsonRpcMessage: { jsonrpc: '2.0', method: 'session/update' },
    occurredAt: new Date().toISOString(),
  });
}

const readExt = (): string | null =>
  getDatabase().select().from(subChats).where(eq(subChats.id, subChatId)).get()!.ext;

test('an interruption is told once, and only by the log that was cut off', () =>
  runWithTestIdentity(() => {
    noteInterruptedTurn({ chatId, subChatId });
    expect(readStartupInterruption(runtimeId, chatId)).toBeUndefined();

    publish();
    noteInterruptedTurn({ chatId, subChatId });
    noteInterruptedTurn({ chatId, subChatId });
    publish();
    const interruption = readStartupInterruption(runtimeId, chatId)!;
    expect(interruption).toMatchObject({
      subChatId,
      snapshot: { highWatermarkSeq: 1 },
      highWatermarkSeq: 2,
      hasCurrentExecution: false,
    });
    expect(readStartupInterruption('another', chatId)).toBeUndefined();
    retireStartupInterruption(interruption);
    retireStartupInterruption(interruption);
    expect(readExt()).toBeNull();

    const entry = { runtimeId, sessionId: chatId, subChatId };
    expect(recordRestartInterruptions([entry, { ...entry, runtimeId: 'another' }, entry])).toBe(1);
    rotateEventStream(chatId, 'truncate');
    expect(readStartupInterruption(runtimeId, chatId)).toBeUndefined();
    noteInterruptedTurn({ chatId, subChatId });
    expect(readExt()).toBeNull();
  }));

test('an open entry says what is open', () => {
  const entry = {
    runtimeId,
    namespace: '',
    sessionId: '',
    subChatId: '',
    outboundTurnId: '',
    openedAt: 1,
  };
  expect(isValidEntry({ ...entry, type: 'turn', turnId: '', promptRequestId: 7 })).toBe(true);
  expect(isValidEntry({ ...entry, type: 'interaction', kind: 'ask', requestId: '' })).toBe(true);
  expect(isValidEntry({ ...entry, type: 'interaction', kind: 'ask' })).toBe(false);
  expect(isValidEntry({ ...entry, type: 'turn', turnId: '', promptRequestId: null })).toBe(false);
});
