import { eq } from 'drizzle-orm';
import { beforeEach, expect, test, vi } from 'vitest';
import { chats } from '#main/lib/data/chats/schema.ts';
import { getDatabase, writeTransaction } from '#main/lib/data/db/database.ts';
import { runMetadataWrite } from '#main/lib/data/db/metadata-write.ts';
import { localProjects } from '#main/lib/data/projects/schema.ts';
import { scheduledTasks, taskRunLogs } from '#main/lib/data/scheduled-tasks/schema.ts';
import { createTestConversation } from '#test/conversation.ts';
import { openTestDatabase } from '#test/database.ts';
import { testIdentityScope } from '#test/identity.ts';
import { toPublicProjectId } from '../mobile-remote/project-ids.ts';
import type { ReportOutcome } from './metadata-reports.ts';
import { metadataSyncBatch } from './schema.ts';
import { DesktopMetadataSyncRepository, type ReportBatch } from './sync-repository.ts';

const { identityKey } = testIdentityScope();
let time = Date.UTC(2026, 0);
let repository: DesktopMetadataSyncRepository;

beforeEach(() => {
  openTestDatabase();
  repository = createRepository();
  repository.register();
  repository.startCapture();
});

function createRepository(
  deviceId = 'desk',
  onCaptureFailed?: () => void,
): DesktopMetadataSyncRepository {
  const scope = {
    authority: 'test',
    userId: 'user',
    orgId: null,
    identityKey,
    industry: 'standard',
    namespace: 'standard',
    isolated: true,
    authorizationId: '',
    deviceId,
  };
  return new DesktopMetadataSyncRepository({ scope, now: () => time, onCaptureFailed });
}

function update(id: string, values: Partial<typeof chats.$inferInsert>): void {
  const statement = getDatabase().update(chats).set(values).where(eq(chats.id, id));
  runMetadataWrite(getDatabase(), 'chats', statement);
}

function createProject(id: string, rootPaths: string): void {
  const project = { id, name: id, icon: 'folder', iconColor: 'gray', identityKey, rootPaths };
  const statement = getDatabase().insert(localProjects).values(project);
  runMetadataWrite(getDatabase(), 'localProjects', statement);
}

/** Settles the next reports and returns what they said. */
function settleNext(outcome: ReportOutcome = { kind: 'confirmed' }): string[] {
  const batch = repository.claim(100);
  if (!batch) return [];
  repository.settle(
    batch,
    batch.operations.map(() => outcome),
  );
  return describe(batch);
}

function describe({ operations }: ReportBatch): string[] {
  return operations.map(({ item }) =>
    [item.action, item.type === 'session' ? item.session_title : item.session_project_name]
      .filter(Boolean)
      .join(' '),
  );
}

test('a change is recorded with the transaction that makes it, and only if others see it', () => {
  const { chatId } = createTestConversation({ name: 'Draft' });
  update(chatId, { name: 'First' });
  update(chatId, { name: 'Second' });
  expect(settleNext()).toEqual(['upsert Second']);
  update(chatId, { branch: 'main' });
  const failing = (): never =>
    writeTransaction(() => {
      update(chatId, { name: 'Lost' });
      throw new Error('Rolled back');
    });
  expect(failing).toThrow('Rolled back');
  expect(settleNext()).toEqual([]);

  update(chatId, { deletedAt: new Date() });
  update(chatId, { deletedAt: new Date(1) });
  expect(settleNext()).toEqual(['delete']);
  update(chatId, { deletedAt: null });
  expect(settleNext()).toEqual(['upsert Second']);
});

test('a change that cannot be recorded is made all the same', () => {
  const { chatId } = createTestConversation({ name: 'Draft' });
  const onCaptureFailed = vi.fn<() => void>();
  createRepository('desk', onCaptureFailed).startCapture();
  getDatabase().$client.exec('DROP TABLE desktop_metadata_v2_sync_operation');
  update(chatId, { name: 'Letter' });
  expect(onCaptureFailed).toHaveBeenCalledOnce();
  const stored = getDatabase().select().from(chats).where(eq(chats.id, chatId)).get();
  expect([stored?.name, repository.pendingDirectoryLocalIds()]).toEqual(['Letter', []]);
});

test('what changed while nothing was recorded is found afterwards', () => {
  const kept = createTestConversation({ name: 'Kept' }).chatId;
  const run = createTestConversation({ name: 'Run' }).chatId;
  const gone = createTestConversation({ name: 'Gone' }).chatId;
  createTestConversation({ name: 'Of somebody else', owner: 'stranger' });
  const scan = (): void => {
    repository.recheckScope();
    while (repository.capturePage(2));
  };
  scan();
  expect(settleNext().toSorted()).toEqual(['upsert Gone', 'upsert Kept', 'upsert Run']);
  expect(repository.initializationProgress().phase).toBe('completed');

  getDatabase().update(chats).set({ name: 'Renamed' }).where(eq(chats.id, kept)).run();
  getDatabase().delete(chats).where(eq(chats.id, gone)).run();
  const task = { id: 'backup', identityKey, name: 'Backup', schedule: '{}', payload: '{}' };
  getDatabase().insert(scheduledTasks).values(task).run();
  getDatabase()
    .insert(taskRunLogs)
    .values({ taskId: 'backup', chatId: run, runAt: 1, status: 'ok' })
    .run();
  scan();
  expect(settleNext().toSorted()).toEqual(['delete', 'delete', 'upsert Renamed']);
});

test('reports that were on their way are repeated unchanged after a restart', () => {
  const { chatId } = createTestConversation({ name: 'Letter' });
  update(chatId, { name: 'Letter 2' });
  const sent = repository.claim(10);
  expect(repository.hasUnsettledReports()).toBe(true);
  time += 60_000;
  repository = createRepository();
  repository.register();
  const repeated = repository.claim(10);
  expect(repeated?.operations).toEqual(sent?.operations);
  // A newer state says everything that the lost report said.
  update(chatId, { name: 'Letter 3' });
  repository.settle(repeated!, []);
  expect(settleNext()).toEqual(['upsert Letter 3']);
  expect(repository.hasUnsettledReports()).toBe(false);
  expect(getDatabase().select().from(metadataSyncBatch).all()).toEqual([]);
});

test('a failed report waits, and the user can retry one that was refused', () => {
  const { chatId } = createTestConversation({ name: 'Letter' });
  update(chatId, { name: 'Letter 2' });
  settleNext({ kind: 'retry', code: 'METADATA_SYNC_UNAVAILABLE' });
  expect([settleNext(), repository.nextDueAt()]).toEqual([[], time + 2000]);
  repository.retryNow();
  settleNext({ kind: 'blocked', code: 'METADATA_REPORT_REJECTED' });
  repository.retryFailedLocalTasks();
  const failure = { id: chatId, errorCode: 'METADATA_REPORT_REJECTED' };
  expect([settleNext(), repository.failedLocalTasks()]).toEqual([[], [failure]]);
  update(chatId, { name: 'Letter 3' });
  const replacement = 'unapplied-content';
  settleNext({ kind: 'blocked', code: 'METADATA_REPORT_REJECTED', replacement });
  expect(repository.blockedReportIds()).toEqual([chatId]);
  repository.retryFailedLocalTasks();
  expect(settleNext()).toEqual(['upsert Letter 3']);
});

test('a directory that ignores each version costs no request after the other, and blocks nothing for good', () => {
  const { chatId } = createTestConversation({ name: '' });
  update(chatId, { name: 'Draft' });
  const heldMs = Date.UTC(9999, 11, 31, 23, 59, 59, 999);
  for (let round = 0; round < 2; round++)
    expect(settleNext({ kind: 'ignored', heldMs })).toEqual(['upsert Draft']);
  expect(settleNext()).toEqual([]);
  time += 10 * 60_000;
  const batch = repository.claim(1)!;
  expect(batch.operations[0]?.item.updated_at).toMatch(/^2026-/);
  repository.settle(batch, [{ kind: 'confirmed' }]);
  update(chatId, { name: 'Letter' });
  expect(settleNext()).toEqual(['upsert Letter']);
});

test('reports that lacked a sign-in continue with the next one', () => {
  const { chatId } = createTestConversation();
  update(chatId, { name: 'Letter' });
  settleNext({ kind: 'blocked', code: 'METADATA_AUTHORIZATION_REQUIRED' });
  repository.resumeBatches(['METADATA_REPORT_REJECTED']);
  expect(settleNext()).toEqual([]);
  repository.register();
  expect(settleNext()).toEqual(['upsert Letter']);
});

test('a project whose folders cannot be reported is tried again', () => {
  createProject('broken', 'no list');
  createProject('relative', '["work"]');
  createProject('sound', '["/work"]');
  expect(settleNext()).toEqual(['upsert sound']);
  expect(repository.nextDueAt()).toBe(time + 30_000);
  const repaired = getDatabase().update(localProjects).set({ rootPaths: '[]' });
  repaired.where(eq(localProjects.id, 'broken')).run();
  time += 30_000;
  repository.retryIssues();
  expect(settleNext()).toEqual(['upsert broken']);
});

test('other devices know entries by ids that do not depend on the database', () => {
  const { chatId } = createTestConversation();
  createProject('project', '[]');
  expect(repository.ensureSessionIdentity(chatId)).toBe(chatId);
  expect(repository.ensureProjectIdentity('project')).toBe(toPublicProjectId('project'));
  expect(() => repository.ensureSessionIdentity('none')).toThrow('METADATA_SESSION_NOT_FOUND');
  expect(() => repository.ensureProjectIdentity('none')).toThrow('METADATA_PROJECT_NOT_FOUND');
  expect(() => createRepository('other').ensureSessionIdentity(chatId)).toThrow(
    'METADATA_SCOPE_NOT_REGISTERED',
  );
  expect(() => createRepository(' desk').register()).toThrow('METADATA_DEVICE_INVALID');
});

test('the directory is compared with what it should show', () => {
  const { chatId } = createTestConversation();
  const other = createTestConversation().chatId;
  update(chatId, { name: 'Letter' });
  update(other, { name: 'Old', archivedAt: new Date() });
  const overlays = () => [
    repository.pendingDirectoryLocalIds(),
    repository.incrementalDirectoryLocalIds(),
  ];
  expect([repository.sharedSessionPinId(chatId), overlays()]).toEqual([
    undefined,
    [[chatId], [chatId]],
  ]);
  settleNext();
  const row = {
    type: 'session',
    id: chatId,
    source: 'desktop',
    device_id: 'desk',
    name: 'Letter',
    metadata: {},
    pinned: false,
    created_at: '',
    updated_at: '',
  } as const;
  expect(repository.acceptDirectoryEntity({ ...row, device_id: 'laptop' })).toBe(false);
  expect(repository.acceptDirectoryEntity(row)).toBe(true);
  expect([repository.sharedSessionPinId(chatId), overlays()]).toEqual([chatId, [[], []]]);
  expect(() => repository.sharedSessionPinId(other)).toThrow('METADATA_ITEM_UNAVAILABLE');
  expect(repository.countMappedDirectorySessions([chatId, chatId, 'none'])).toBe(1);
  const many = Array.from({ length: 101 }, () => 'none');
  expect(() => repository.countMappedDirectorySessions(many)).toThrow('DIRECTORY_QUERY_INVALID');
  update(chatId, { name: 'Letter 2' });
  expect(overlays()).toEqual([[], [chatId]]);
});
