import { randomUUID } from 'node:crypto';
import { beforeEach, describe, expect, test } from 'vitest';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { createTestConversation } from '#test/conversation.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import type { SessionEventPublication } from './api.ts';
import { sessionEventStore as store } from './event-store.ts';
import {
  getSessionEventStream,
  hasLegacyBackfillSignalFrame,
  INITIAL_EVENT_STREAM_ID,
  listLegacyBackfillRepairCandidates,
  listSessionEventsBySeqRange,
  rotateEventStream,
  setBackfillProgress,
} from './event-streams.ts';

const runtimeId = 'computer';
const occurredAt = '2026-01-02T03:04:05.000Z';
let sessionId: string;

beforeEach(() => {
  openTestDatabase();
  ({ chatId: sessionId } = createTestConversation());
});

type Message = SessionEventPublication['jsonRpcMessage'];

const update = (fields: Record<string, unknown>): Message => ({
  jsonrpc: '2.0',
  method: 'session/update',
  params: { sessionId, update: fields },
});

const chunk = (text: string, index: number, target = 'text-1'): Message =>
  update({
    sessionUpdate: 'agent_message_chunk',
    content: { type: 'text', text },
    _meta: { target_event_id: target, atom_id: target, chunk_index: index },
  });

const response = (stopReason: string): Message => ({
  jsonrpc: '2.0',
  id: 'turn-1',
  result: { stopReason },
});

/** Adds a message to the current log. */
function publish(
  message: Message,
  overrides: Partial<SessionEventPublication> = {},
): SessionEventPublication {
  const session = overrides.sessionId ?? sessionId;
  store.ensureSessionStream({ runtimeId, sessionId: session });
  const stream = getSessionEventStream(runtimeId, session)!;
  const eventId = randomUUID();
  const publication: SessionEventPublication = {
    runtimeId,
    sessionId: session,
    eventStreamId: stream.eventStreamId,
    seq: stream.highWatermarkSeq + 1,
    eventId,
    sourceEventId: eventId,
    jsonRpcMessage: message,
    turnId: 'turn-1',
    occurredAt,
    ...overrides,
  };
  store.append(publication);
  return publication;
}

const list = (afterSeq = 0, pageSize = 100, eventStreamId?: string) =>
  store.list({ sessionId, afterSeq, pageSize, eventStreamId });

const readText = ({ raw }: ReturnType<typeof list>['events'][number]): unknown =>
  (raw as { params?: { update?: { content?: { text?: string } } } }).params?.update?.content?.text;

describe('adding events', () => {
  test('stores a repeated event once and refuses another one in its place', () => {
    runWithTestIdentity(() => {
      const first = publish(update({ sessionUpdate: 'plan', entries: [], title: 'a' }));
      // The order of the fields may differ.
      const fields = Object.entries(first.jsonRpcMessage).toReversed();
      const repeated = { ...first, jsonRpcMessage: Object.fromEntries(fields) as Message };
      expect(store.append(repeated)).toEqual({
        eventStreamId: INITIAL_EVENT_STREAM_ID,
        seq: 1,
        eventId: first.eventId,
      });
      for (const change of [{ seq: 2 }, { eventId: 'other' }, { jsonRpcMessage: chunk('b', 0) }]) {
        expect(() => store.append({ ...first, ...change })).toThrow(
          `event ${first.sourceEventId} was reused with different event identity`,
        );
      }
      expect(() => store.append({ ...first, sourceEventId: 'other' })).not.toThrow();
      expect(list().events).toHaveLength(1);
    });
  });

  test.each<[string, Partial<SessionEventPublication>, string]>([
    ['leaves a gap', { seq: 3 }, 'seq must follow that of the last event'],
    ['takes a number again', { seq: 1 }, 'seq must follow that of the last event'],
    ['is for a replaced log', { eventStreamId: 'gen-old' }, 'has been replaced'],
    ['is of another computer', { runtimeId: 'other' }, 'has been replaced'],
    ['has no id', { eventId: ' ' }, 'eventId must be a non-empty string'],
    [
      'is too large for the gateway',
      { jsonRpcMessage: chunk('x'.repeat(800_000), 0) },
      'size limit',
    ],
  ])('refuses an event that %s', (_name, change, message) => {
    runWithTestIdentity(() => {
      publish(chunk('a', 0));
      expect(() => publish(chunk('b', 1), change)).toThrow(message);
      expect(getSessionEventStream(runtimeId, sessionId)?.highWatermarkSeq).toBe(1);
    });
  });

  test('keeps the sessions of another account out of reach', () => {
    const publication = runWithTestIdentity(() => publish(chunk('a', 0)));
    const ack = { ...publication };
    runWithTestIdentity(() => {
      const { chatId: own } = createTestConversation({ owner: 'other' });
      expect(() => list()).toThrow('IDENTITY_OWNER_MISMATCH');
      expect(() => publish(chunk('b', 1))).toThrow('IDENTITY_OWNER_MISMATCH');
      expect(() => rotateEventStream(sessionId, 'truncate')).toThrow('IDENTITY_OWNER_MISMATCH');
      const acks = [{ ...publish(chunk('c', 0), { sessionId: own }) }, ack];
      expect(() => store.acknowledge(runtimeId, acks)).toThrow('IDENTITY_OWNER_MISMATCH');
      expect(store.listUnacked(runtimeId).events.map((event) => event.sessionId)).toEqual([own]);
      expect(listLegacyBackfillRepairCandidates().map((stream) => stream.sessionId)).toEqual([own]);
    }, 'other');
  });
});

describe('reading a log', () => {
  test('gives a reader with an old log the whole new one, and deletes the old events', () => {
    runWithTestIdentity(() => {
      for (const text of ['a', 'b', 'c']) publish(chunk(text, 0, text));
      const { eventStreamId: old } = list();
      const rotation = rotateEventStream(sessionId, 'truncate');
      expect(rotation).toMatchObject({ status: 'rotated', previousEventStreamId: old });
      const { count } = getDatabase()
        .$client.prepare('SELECT count(*) AS count FROM session_events')
        .get() as { count: number };
      expect(count).toBe(0);
      publish(chunk('d', 0));
      publish(chunk('e', 0, 'e'));
      expect(list(2, 100, old).events.map(readText)).toEqual(['d', 'e']);
      expect(list(1, 100, list().eventStreamId).events.map(readText)).toEqual(['e']);
      expect(store.listUnacked(runtimeId).events.map(({ seq }) => seq)).toEqual([1, 2]);
      expect(rotateEventStream('missing', 'truncate')).toEqual({ status: 'stream_not_found' });
    });
  });

  test('starts a new log if the database came from another computer', () => {
    runWithTestIdentity(() => {
      publish(chunk('a', 0));
      expect(getSessionEventStream('new-computer', sessionId)).toBeUndefined();
      store.ensureSessionStream({ runtimeId: 'new-computer', sessionId });
      const stream = getSessionEventStream('new-computer', sessionId);
      expect(stream?.eventStreamId).toMatch(/^gen-/);
      expect(stream?.highWatermarkSeq).toBe(0);
    });
  });

  test('pages fit into a frame', () => {
    runWithTestIdentity(() => {
      const large = 'x'.repeat(300_000);
      for (const target of ['a', 'b', 'c', 'd']) publish(chunk(large, 0, target));
      const first = list();
      expect(first.events.map(({ seqId }) => seqId)).toEqual([1, 2]);
      expect(first).toMatchObject({ nextSeq: 2, hasMore: true });
      expect(list(2)).toMatchObject({ nextSeq: 4, hasMore: false });
      expect(list(0, 1)).toMatchObject({ nextSeq: 1, hasMore: true });
      expect(list(9)).toMatchObject({ nextSeq: 4, hasMore: false, events: [] });
    });
  });

  test('reports a damaged event, and marks those that were never sent', () => {
    runWithTestIdentity(() => {
      publish(chunk('a', 0), { pullOnly: true });
      expect(store.listUnacked(runtimeId).events).toEqual([]);
      expect(list().events[0]?.raw).toMatchObject({
        params: { _meta: { dovri: { history_backfill: true } } },
      });
      getDatabase().$client.exec(`UPDATE session_events SET payload = CAST('{' AS BLOB)`);
      expect(() => list()).toThrow('stored session event payload is not valid JSON');
    });
  });
});

describe('texts in pieces', () => {
  test('are read as one once the turn has ended', () => {
    runWithTestIdentity(() => {
      publish(update({ sessionUpdate: 'plan' }));
      for (const [index, text] of ['Grüß', ' dich', ' 🙂'].entries()) publish(chunk(text, index));
      expect(list().events).toHaveLength(4);
      publish(response('end_turn'));
      const { events, nextSeq } = list();
      expect(events.map(({ seqIds }) => seqIds)).toEqual([[1], [2, 3, 4], [5]]);
      expect(readText(events[1]!)).toBe('Grüß dich 🙂');
      expect(nextSeq).toBe(5);
      // Somebody who already has the first piece gets the others.
      expect(list(2).events.map(readText)).toEqual([' dich', ' 🙂', undefined]);
      expect(() => publish(chunk('late', 3))).toThrow('closed text segment cannot receive more');
    });
  });

  test.each<[string, () => void]>([
    ['a piece is missing', () => [0, 1, 3].forEach((index) => publish(chunk('a', index)))],
    ['the first piece is missing', () => [2, 3].forEach((index) => publish(chunk('a', index)))],
    [
      'another event lies between',
      () => {
        publish(chunk('a', 0));
        publish(update({ sessionUpdate: 'plan' }));
        publish(chunk('b', 1));
      },
    ],
    [
      'the text is too long',
      () => [0, 1].forEach((index) => publish(chunk('x'.repeat(200_000), index))),
    ],
    [
      'the text would fit into no frame as JSON',
      () => [0, 1].forEach((index) => publish(chunk('\u0001'.repeat(100_000), index))),
    ],
  ])('stay apart if %s', (_name, write) => {
    runWithTestIdentity(() => {
      write();
      publish(response('cancelled'));
      expect(list().events.every(({ seqIds }) => seqIds.length === 1)).toBe(true);
    });
  });
});

test('acknowledged events are not sent again', () => {
  runWithTestIdentity(() => {
    const events = ['a', 'b', 'c'].map((text) => publish(chunk(text, 0, text)));
    const [first, second, third] = events as [
      SessionEventPublication,
      SessionEventPublication,
      SessionEventPublication,
    ];
    const acks = [
      first,
      first,
      { ...second, eventStreamId: 'gen-old' },
      { ...second, eventId: 'forged' },
      third,
    ];
    expect(store.acknowledge(runtimeId, acks)).toBe(3);
    expect(store.acknowledge('other', [second])).toBe(0);
    expect(store.listUnacked(runtimeId).events).toMatchObject([{ seq: 2, turnId: 'turn-1' }]);
  });
});

test('knows which logs an older version may have left incomplete', () => {
  runWithTestIdentity(() => {
    const signal = { _meta: { dovri: { signal: 'backfill-done' } } };
    publish(update({ sessionUpdate: 'session_info_update', ...signal }));
    publish(chunk('backfill-other', 0));
    const stream = getSessionEventStream(runtimeId, sessionId)!;
    const { eventStreamId } = stream;
    expect(hasLegacyBackfillSignalFrame(sessionId, eventStreamId, 'backfill-done')).toBe(true);
    expect(hasLegacyBackfillSignalFrame(sessionId, eventStreamId, 'backfill-other')).toBe(false);
    expect(listLegacyBackfillRepairCandidates()).toHaveLength(1);
    setBackfillProgress(stream, { backfillState: 'partial', backfillCursorMessageId: null });
    expect(listLegacyBackfillRepairCandidates()).toEqual([]);
    const range = { sessionId, eventStreamId, afterSeq: 0, throughSeq: 1, limit: 5 };
    expect(listSessionEventsBySeqRange(range).map(({ seq }) => seq)).toEqual([1]);
  });
});
