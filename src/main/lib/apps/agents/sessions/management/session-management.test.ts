import { describe, expect, it } from 'vitest';
import { openDatabase } from '../../database/agent-database.ts';
import type { AgentOutputItem, AgentResponse } from '../../response-model.ts';
import { AgentSessionService } from '../own-agent/agent-sessions.ts';
import { readListQuery } from './requests.ts';
import { SessionManagementRepository } from './session-management.ts';
import { AppSessionIndex } from './session-index.ts';
import type { SessionSummary } from './summaries.ts';
import { createResponse, storeResponse } from './test/stored-responses.ts';

const appId = 'com.example.follow-ups';

function openSessions(...ids: string[]) {
  const database = openDatabase(':memory:', appId);
  const sessions = new AgentSessionService(database);
  for (const id of ids) sessions.create({ id, agent: { source: 'host' }, state: null });
  let time = Date.now();
  /** Stores a response, or the next state of the one with this id. */
  const respond = (sessionId: string, id: string, change: Partial<AgentResponse> = {}): void => {
    time += 1000;
    const createdAt = new Date(time).toISOString();
    storeResponse(database, appId, createResponse(id, { sessionId, createdAt, ...change }));
  };
  return { database, respond, management: new SessionManagementRepository(database, appId) };
}

function say(text: string): AgentOutputItem[] {
  const content = [{ type: 'output_text' as const, text, annotations: [] }];
  return [{ id: 'message', type: 'message', role: 'assistant', status: 'completed', content }];
}

function summarize(source: { sourceVersion: string; sourceResponseId: string }): SessionSummary {
  return {
    overview: 'A reminder for Ann',
    goal: '',
    completed: [],
    nextSteps: ['Send it'],
    artifacts: [],
    updatedAt: new Date().toISOString(),
    sourceVersion: source.sourceVersion,
    sourceResponseId: source.sourceResponseId,
  };
}

const withCode = (code: string) => expect.objectContaining({ code });

describe('The sessions of an application’s agent', () => {
  it('change only if they are as the caller saw them', () => {
    const { management } = openSessions('a', 'b', 'c');
    const update = (sessionId: string, expectedRevision: number, change: object) =>
      management.batchUpdate([{ sessionId, expectedRevision, ...change }])[0]!;
    const results = management.batchUpdate([
      { sessionId: 'missing', expectedRevision: 0, pinned: true },
      { sessionId: 'a', expectedRevision: 0, pinned: true, title: ' Reminder ' },
      { sessionId: 'b', expectedRevision: 0, pinned: true },
      { sessionId: 'c', expectedRevision: 3, archived: true },
    ]);
    expect(results.map(({ errorCode }) => errorCode)).toEqual([
      'SESSION_NOT_FOUND',
      null,
      null,
      'REVISION_CONFLICT',
    ]);
    // Pinning "b" has moved "a" down.
    expect(results[1]!.entry).toMatchObject({
      title: 'Reminder',
      pinned: true,
      managementRevision: 2,
    });
    expect(results[2]!.entry).toMatchObject({ pinned: true, managementRevision: 1 });
    expect(management.readPinOrder()).toEqual(['b', 'a']);

    management.reindexPinnedOrder(['a', 'b', 'c']);
    management.reindexPinnedOrder(['a', 'b']);
    expect(['a', 'b', 'c'].map((id) => management.require(id).managementRevision)).toEqual([
      3, 2, 0,
    ]);
    expect(update('a', 3, { pinned: false }).entry).toMatchObject({
      pinned: false,
      pinnedAt: null,
    });
    expect(management.require('b').managementRevision).toBe(3);
    expect(update('b', 3, { archived: true }).entry!.archivedAt).not.toBeNull();
  });

  it('are listed by view, page by page', () => {
    const { respond, management } = openSessions('a', 'b', 'c', 'd');
    respond('a', 'r1');
    respond('b', 'r2', { status: 'failed' });
    respond('c', 'r3', { status: 'in_progress' });
    management.batchUpdate([
      { sessionId: 'a', expectedRevision: 0, pinned: true },
      { sessionId: 'd', expectedRevision: 0, archived: true },
    ]);
    const list = (query: object) => {
      const { data, nextCursor } = management.list(readListQuery(query), ['d']);
      return [data.map(({ id }) => id).join(), nextCursor] as const;
    };
    expect(list({})).toEqual(['a,c,b', null]);
    expect(list({ view: 'attention' })).toEqual(['a,b', null]);
    expect(list({ view: 'pinned' })).toEqual(['a', null]);
    expect(list({ view: 'archived' })).toEqual(['d', null]);
    expect(list({ agentId: appId })).toEqual(['', null]);
    const pages: string[] = [];
    const cursors: string[] = [];
    for (let cursor: string | null | undefined; cursor !== null;) {
      const [ids, next] = list({ view: 'all', limit: 1, cursor });
      pages.push(ids);
      if (next) cursors.push(next);
      cursor = next;
    }
    expect(() => list({ cursor: cursors[0] })).toThrow('cursor is invalid for this query');
    expect(pages).toEqual(['a', 'c', 'b', 'd']);
  });

  it('are unread until the user has read the latest response', () => {
    const { respond, management } = openSessions('a');
    const read = () => management.require('a');
    expect(read()).toMatchObject({ activity: null, hasContent: false });
    respond('a', 'r1', { status: 'waiting_interaction' });
    expect(read().activity).toMatchObject({ attention: 'interaction', unread: false });
    respond('a', 'r1', { latestSequenceNumber: 2 });
    const { version } = read().activity!;
    expect(management.markRead('a', 'r1:1').activity).toMatchObject({ attention: 'unread' });
    expect(management.markRead('a', version).activity).toMatchObject({ attention: null });
    respond('a', 'r2', { status: 'failed' });
    expect(read().activity).toMatchObject({ attention: 'error', unread: true, responseId: 'r2' });
    expect(read().managementRevision).toBe(0);
  });

  it('are summarised from what was said last', () => {
    const { database, respond, management } = openSessions('a');
    expect(management.readSummarySource('a')).toBeNull();
    const output: AgentOutputItem[] = [
      { id: 'call', type: 'tool_call', name: 'Search', status: 'completed' },
      { id: 'f', type: 'artifact', artifact: { id: 'f', name: 'Letter', providerId: 'files' } },
    ];
    respond('a', 'r1', { output });
    respond('a', 'r2', { output: say('x'.repeat(9000)) });
    const source = management.readSummarySource('a')!;
    expect(
      source.evidence.map(({ id, text }) => [id, text.length > 100 ? text.length : text]),
    ).toEqual([
      ['r1:user:0', 'Ask r1'],
      ['r1:assistant:0', 'Search: completed'],
      ['r1:assistant:1', 'Letter · files:f'],
      ['r2:user:0', 'Ask r2'],
      ['r2:assistant:0', 8000],
    ]);
    const { sourceVersion } = source;
    const wrong = summarize({ ...source, sourceResponseId: 'r1' });
    expect(() => management.saveSummary('a', sourceVersion, wrong)).toThrow('does not match');
    const summary = summarize(source);
    expect(management.saveSummary('a', sourceVersion, summary)).toMatchObject({
      summary,
      summaryStale: false,
      managementRevision: 0,
    });
    respond('a', 'r3', { status: 'in_progress' });
    expect(management.readSummarySource('a')).toBeNull();
    expect(management.saveSummary('a', sourceVersion, summary)).toBeNull();
    expect(management.require('a').summaryStale).toBe(true);

    for (let index = 4; index < 10; index += 1)
      respond('a', `r${index}`, { output: say('y'.repeat(9000)) });
    const { evidence } = management.readSummarySource('a')!;
    expect(evidence.reduce((length, { text }) => length + text.length, 0)).toBe(48_000);
    database.exec("UPDATE agent_responses SET response_json = '{}' WHERE id = 'r9'");
    expect(() => management.readSummarySource('a')).toThrow(withCode('STORAGE_CORRUPTED'));
  });

  it('are listed in the order of their creation, once they exist', () => {
    const { database } = openSessions('a', 'b', 'c');
    database.exec("UPDATE agent_sessions SET created_at = '2026-01-01T00:00:00.000Z'");
    database.exec("UPDATE agent_sessions SET kind = 'desk' WHERE id = 'c'");
    const index = new AppSessionIndex(database);
    expect(index.list({ limit: 1 })).toEqual({ ids: ['b'], hasMore: true });
    expect(index.list({ limit: 1, startingAfter: 'b' })).toEqual({ ids: ['a'], hasMore: false });
    expect(() => index.list({ limit: 1, startingAfter: 'c' })).toThrow('outside this application');
    expect(() => index.list({ limit: 101 })).toThrow('Invalid Session page limit');
  });
});
