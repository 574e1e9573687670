import { expect, it } from 'vitest';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { taskRunLogs } from '#main/lib/data/scheduled-tasks/schema.ts';
import { sessionUnreadReportRepository } from '#main/lib/desktop/unread/report-repository.ts';
import { createTestConversation } from '#test/conversation.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import {
  type LocalUnreadEvidence,
  readTurnsFromReceipt,
  unreadCandidate,
} from './remote-unread.ts';
import { migrateLegacySharedUnread, waitForLocalSidebarReads } from './shared-migration.ts';
import { listRegisteredSharedChatOwners } from './shared-owners.ts';
import { listSessionUnreadCandidates, listSessionUnreadIdentities } from './unread-candidates.ts';

const turns = (count: number) =>
  Array.from({ length: count }, (_, index) => ({ turn_id: `turn-${index}` }));
const local: LocalUnreadEvidence = {
  sessionId: 'session',
  eventStreamId: 'stream',
  terminalSeq: 9,
  unreadTurns: turns(70),
};
const remote = { event_stream_id: 'stream', revision: 4 };

it('tells the sync service what it does not know yet', () => {
  const update = unreadCandidate(local, { ...remote, covered_seq: 3 });
  expect(update).toMatchObject({ through_seq: 9, expected_revision: 4, unread: true });
  expect(update?.unread_turns).toHaveLength(64);

  const read = { ...local, unreadTurns: [] };
  expect(unreadCandidate(read, { ...remote, last_event_seq: 8 })).toEqual({
    session_id: 'session',
    event_stream_id: 'stream',
    through_seq: 9,
    expected_revision: 4,
    unread: false,
  });
  for (const nothing of [
    unreadCandidate({ ...local, terminalSeq: 0 }),
    unreadCandidate(local, { ...remote, event_stream_id: 'other' }),
    unreadCandidate(local, { ...remote, covered_seq: 9 }),
    unreadCandidate(read, { ...remote, last_event_seq: 12 }),
    unreadCandidate({ ...read, unknownTurns: turns(1) }),
  ]) {
    expect(nothing).toBeUndefined();
  }
});

it('takes over which turns another device has read', () => {
  const some = { ...local, unreadTurns: turns(3), unknownTurns: [{ turn_id: 'old' }] };
  const receipt = {
    session_id: 'session',
    turns: [
      { turn_id: 'turn-0', status: 'already_read', read_version: 1 },
      { turn_id: 'turn-1', status: 'already_read', read_version: 'x' },
      { turn_id: 'turn-2', status: 'unread', read_version: 1 },
    ],
  };
  expect(readTurnsFromReceipt(some, receipt)).toEqual(['turn-0']);
  expect(readTurnsFromReceipt(some, { ...receipt, session_id: 'other' })).toEqual([]);
  const covered = { ...remote, covered_seq: 9 };
  expect(readTurnsFromReceipt(some, { ...receipt, state: covered })).toHaveLength(4);
  const elsewhere = { ...covered, event_stream_id: 'other' };
  expect(readTurnsFromReceipt(some, { ...receipt, state: elsewhere })).toEqual([]);
});

it('offers scheduled runs for display but not for the sync service', () => {
  openTestDatabase();
  const { chatId: plain } = createTestConversation();
  const { chatId: run } = createTestConversation();
  createTestConversation({ archivedAt: new Date() });
  createTestConversation({ owner: 'bob' });
  getDatabase().$client.pragma('foreign_keys = OFF');
  getDatabase()
    .insert(taskRunLogs)
    .values({ taskId: 'task', chatId: run, runAt: 1, status: 'ok' })
    .run();
  const identity = { findPublic: (id: string) => (id === plain ? 'public' : undefined) };
  runWithTestIdentity(() => {
    expect(
      listSessionUnreadCandidates(identity)
        .map(({ chatId }) => chatId)
        .sort(),
    ).toEqual([plain, run].sort());
    expect(listSessionUnreadCandidates(identity, 'sync')).toEqual([
      { chatId: plain, sessionId: 'public' },
    ]);
    const isPending = () =>
      listSessionUnreadIdentities(identity).map(({ pendingReport }) => pendingReport);
    sessionUnreadReportRepository.add(plain, 'public');
    expect(isPending()).toEqual([true]);
    sessionUnreadReportRepository.settle('public');
    expect(isPending()).toEqual([false]);
  });
});

it('finds the accounts of shared data, whichever tables exist', () => {
  const database = openTestDatabase();
  expect(listRegisteredSharedChatOwners('standard', database)).toEqual([]);
  const columns = '(user_id TEXT, org_id TEXT, isolated INTEGER, namespace TEXT)';
  database.$client.exec(`DROP TABLE IF EXISTS desktop_metadata_v2_sync_bootstrap;
    CREATE TABLE desktop_metadata_v2_sync_bootstrap ${columns};
    INSERT INTO desktop_metadata_v2_sync_bootstrap VALUES
      ('ann', NULL, 0, 'standard'), ('bob', NULL, 1, 'standard'), ('eve', NULL, 0, 'other')`);
  expect(listRegisteredSharedChatOwners('standard', database)).toEqual([
    { userId: 'ann', orgId: null },
  ]);
  database.$client.exec(`CREATE TABLE cloud_sync_bootstrap ${columns};
    INSERT INTO cloud_sync_bootstrap VALUES ('ann', NULL, 0, 'standard'), ('ann', 'o', 0, 'standard')`);
  expect(listRegisteredSharedChatOwners('standard', database)).toHaveLength(2);
});

it('brings the marks of shared tasks up to date, once for everybody who waits', async () => {
  const database = openTestDatabase();
  const { chatId } = createTestConversation({ identityKey: null });
  const projection = { eventStreamId: 'a', terminalSeq: 3, taskReadThrough: 0, revision: 1 };
  const insert = database.$client.prepare(
    'INSERT INTO desktop_unread_state VALUES (?, ?, ?, 0, 0)',
  );
  insert.run(chatId, 'projection', JSON.stringify(projection));
  insert.run(chatId, 'local-read', JSON.stringify({ eventStreamId: 'a', taskReadThrough: 3 }));
  const options = { captureOwner: () => 'ann' };
  await Promise.all([
    waitForLocalSidebarReads(database, options),
    waitForLocalSidebarReads(database, options),
  ]);
  const read = database.$client
    .prepare(
      "SELECT value ->> 'taskReadThrough' FROM desktop_unread_state WHERE key = 'projection'",
    )
    .pluck();
  expect(read.get()).toBe(3);
  const { signal } = new AbortController();
  expect(await migrateLegacySharedUnread(signal, options, database)).toBe(0);

  let owner = 'ann';
  const switching = waitForLocalSidebarReads(database, {
    captureOwner: () => owner,
    migrate: async () => {
      owner = 'bob';
      return 0;
    },
  });
  // The finished migration of the same account is good enough, so nothing starts.
  await switching;
  expect(owner).toBe('ann');
});
