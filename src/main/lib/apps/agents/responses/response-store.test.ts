import { expect, onTestFinished, test, vi } from 'vitest';
import { silentLogger } from '#shared/logger.ts';
import type { AgentResponse } from '../response-model.ts';
import { createAppSessionAgentResponseScope } from '../response-model.ts';
import { ResponsePruner } from './response-pruner.ts';
import { verifyResponseJournal } from './response-journal.ts';
import { ResponseAdmissionRepository } from './response-store.ts';
import { projectRunEvent } from './run-events.ts';
import { appId, contextOf, openDatabase } from './test/test-responses.ts';

function openStore(limits?: { events: number; bytes: number }) {
  const database = openDatabase();
  const open = () =>
    new ResponseAdmissionRepository(
      { forApp: () => database },
      limits && {
        limits: {
          maxReplayableEventsPerResponse: limits.events,
          maxReplayableBytesPerResponse: limits.bytes,
        },
      },
    );
  const store = open();
  const create = (id: string, createdAt = '2026-12-29T10:00:00.000Z'): void => {
    const response: AgentResponse = {
      id,
      sessionId: 'notes',
      agent: { source: 'host' },
      status: 'queued',
      createdAt,
      input: [],
      output: [],
      latestSequenceNumber: 1,
    };
    const scope = createAppSessionAgentResponseScope(contextOf('notes'));
    const target = { chatId: 'chat', subChatId: 'sub', cwd: '/' };
    const admission = { idempotencyKey: id, requestDigest: id };
    store.create({ scope, target, response, admission });
  };
  let count = 0;
  const report = (id: string, type: string, payload: object): void => {
    count += 1;
    const sourceEventId = String(count);
    const occurredAt = '2026-12-29T10:00:01.000Z';
    const event = { ownerRunId: id, sourceEventId, occurredAt, type, payload } as never;
    store.append(appId, sourceEventId, projectRunEvent(store.find(appId, id)!.response, event));
  };
  return { database, store, open, create, report };
}

const text = { text: 'Some words of the answer' };

test('old events are dropped beyond the limits, and readers behind them are told', () => {
  const { store, open, create, report } = openStore({ events: 3, bytes: 100_000 });
  create('a');
  for (let index = 0; index < 4; index += 1) report('a', 'run.output_text.done', text);
  for (const reader of [store, open()]) {
    expect(reader.readNext(appId, 'a', 2)).toMatchObject({ event: { sequenceNumber: 3 } });
    expect(reader.readNext(appId, 'a', 5)).toMatchObject({ terminal: false });
    expect(() => reader.readNext(appId, 'a', 1)).toThrow(
      expect.objectContaining({
        code: 'EVENT_CURSOR_EXPIRED',
        trpcDetails: expect.objectContaining({
          oldestAvailableSequenceNumber: 3,
          latestSequenceNumber: 5,
        }),
      }),
    );
  }
  const small = openStore({ events: 100, bytes: 10 });
  small.create('a');
  small.report('a', 'run.output_text.done', text);
  expect(small.store.readNext(appId, 'a', 1)).toMatchObject({ event: { sequenceNumber: 2 } });
});

test.each([
  [[], 'is empty'],
  [[0, 1], 'starts before sequence 1'],
  [[1, 3], 'has a gap'],
  [[1, 2], 'is stale'],
])('a journal of %o does not fit a response with 3 events: it %s', (numbers, fault) => {
  const entries = numbers.map((sequenceNumber) => ({ sequenceNumber }));
  expect(() => verifyResponseJournal('a', 3, entries)).toThrow(fault);
});

test('ten thousand stored events are read again with one query for all of them', () => {
  const { database, open, create, report } = openStore();
  create('a');
  const fill = database.transaction(() => {
    for (let index = 1; index < 10_000; index += 1) report('a', 'run.output_text.done', text);
  });
  fill();
  const store = open();
  const prepare = vi.spyOn(database, 'prepare');
  let count = 0;
  while (store.readNext(appId, 'a', count).event) count += 1;
  expect(count).toBe(10_000);
  // The other one finds the response.
  expect(prepare).toHaveBeenCalledTimes(2);
});

test('only ended responses without a session are pruned, the oldest first', () => {
  const { database, create, report } = openStore();
  for (const id of ['a', 'b', 'c', 'd']) create(id);
  for (const [id, second] of [
    ['a', 3],
    ['b', 1],
    ['c', 2],
  ] as const) {
    report(id, 'run.cancelled', { completedAt: `2026-12-29T10:00:0${second}.000Z` });
  }
  const pruner = new ResponsePruner({
    forApp: () => database,
    opened: () => new Map([[appId, database]]),
  });
  const all = { completedBefore: Date.parse('2026-12-30'), limit: 2 };
  const session = { appId, appSessionId: 'notes' };
  database
    .prepare(
      `INSERT INTO agent_sessions (id, kind, status, state_json, revision, created_at, updated_at)
       VALUES ('notes', 'agentDock', 'active', 'null', 1, '', '')`,
    )
    .run();
  expect(pruner.pruneTerminalResponses(all)).toEqual([]);
  database.exec('DELETE FROM agent_sessions');
  expect(pruner.pruneTerminalResponses(all)).toEqual(['b', 'c']);
  vi.useFakeTimers({ now: all.completedBefore + 24 * 60 * 60 * 1000 });
  onTestFinished(() => void vi.useRealTimers());
  onTestFinished(pruner.start(silentLogger));
  vi.advanceTimersByTime(6 * 60 * 60 * 1000);
  expect(pruner.pruneTerminalResponses(all)).toEqual([]);
  expect(pruner.hasNonterminalAppSessionResponses(session)).toBe(true);
});
