import { beforeEach, expect, test } from 'vitest';
import { createServiceClient } from '#main/auth/api/service-client.ts';
import { silentLogger as log } from '#shared/logger.ts';
import type { InstalledSkill } from '#shared/skills/skill-records.ts';
import { createTestConversation } from '#test/conversation.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import { createEnvCollectors, pushEnvMetadata } from './environment-metadata.ts';
import { RcImportError, uploadEventsInBatches } from './history-import.ts';
import { parseResults, RegisteredSessions, toDescriptor } from './registered-sessions.ts';
import {
  findRcMapping,
  getRcCatchupWatermark,
  getRcRemoteSessionIdBySubChatId,
  markRcImportCommitted,
  markRcImportFailed,
  putRcMapping,
  startRcImport,
} from './session-mapping.ts';

beforeEach(() => void openTestDatabase());

function register(remoteSessionId: string, lastBrokerEventSeq: number | null = null): string {
  const conversation = runWithTestIdentity(() => createTestConversation());
  putRcMapping(remoteSessionId, { ...conversation, cwd: '/work', lastBrokerEventSeq });
  return conversation.subChatId;
}

test('a conversation keeps what is known of its import when it is registered again', () => {
  const subChatId = register('old', 9);
  markRcImportCommitted('old', { lastSyncedSeq: 4, lastPublishedMsgId: 'm4', brokerEventSeq: 5 });
  expect(findRcMapping('old')?.lastBrokerEventSeq).toBe(9);
  markRcImportCommitted('old', { lastSyncedSeq: 5, brokerEventSeq: 12 });
  markRcImportCommitted('old', { lastSyncedSeq: 6, brokerEventSeq: 0 });
  expect(findRcMapping('old')?.lastBrokerEventSeq).toBe(12);

  const mapping = { subChatId, chatId: 'chat', cwd: '/new', lastBrokerEventSeq: null };
  putRcMapping('', mapping);
  putRcMapping('old', mapping);
  expect(getRcCatchupWatermark('old')).toMatchObject({
    lastSyncedSeq: 6,
    lastPublishedMsgId: 'm4',
    importStatus: 'committed',
  });

  // Another remote session has no messages yet.
  putRcMapping('new', mapping);
  expect(getRcRemoteSessionIdBySubChatId(subChatId)).toBe('new');
  expect(getRcCatchupWatermark('old')).toBeUndefined();
  expect(getRcCatchupWatermark('new')).toMatchObject({ lastSyncedSeq: -1, importStatus: null });
});

test('one import runs at a time', () => {
  register('remote');
  const importId = startRcImport('remote')!;
  expect(getRcCatchupWatermark('remote')).toMatchObject({ importId, importMode: 'full' });
  expect(startRcImport('remote')).toBeUndefined();
  markRcImportFailed('remote', { importId: 'another', error: '' });
  expect(startRcImport('remote')).toBeUndefined();
  markRcImportFailed('remote', { importId, error: 'offline' });
  expect(findRcMapping('remote')).toMatchObject({ importStatus: 'failed', importError: 'offline' });
  expect(startRcImport('remote')).toBeDefined();
});

test('the service learns each change of a title and of the folders once', () =>
  runWithTestIdentity(async () => {
    const sent: unknown[] = [];
    let isDown = true;
    const [a, watched] = [register('r0'), register('r1')];
    const sessions = new RegisteredSessions({
      client: createServiceClient({
        baseUrl: 'https://remote.test/api',
        errorCodes: { default: 'INVALID_REQUEST' },
        createSession: () => ({
          async request({ path, json }) {
            if (isDown) throw new Error('offline');
            sent.push([path, json]);
            return { status: 200, headers: new Headers(), data: {}, requestId: undefined };
          },
        }),
      }),
      listRegisterableSessions: () =>
        [a, watched, 'unknown'].map((subChatId) => ({ subChatId, additionalDirectories: [] })),
      isAttached: (subChatId) => subChatId === watched,
      log,
    });
    const sync = (...paths: string[]) => sessions.syncWorkspaceDirsForRegisteredSession(a, paths);
    const rename = (title: string) => sessions.syncTitleForRegisteredSession(a, title);
    await sync('/x', '/y');
    await rename('Report');
    isDown = false;
    await sync('/x', '/y');
    await sync('/x', '/y');
    await sync('/y', '/x');
    await sessions.reconcileRegisteredWorkspaceDirs();
    for (const title of ['Report', ' Report ', ' ']) await rename(title);
    const directories = (...paths: string[]) => [
      'sessions/r0',
      { additional_directories: paths.map((path) => ({ path })) },
    ];
    expect(sent).toEqual([
      directories('/x', '/y'),
      directories('/y', '/x'),
      directories(),
      ['sessions/r0', { title: 'Report', is_ai_title_generated: true }],
    ]);
  }));

test('a conversation is described by what is known of it', () => {
  const context = { client_type: 'devizovev', local_session_id: 'a' };
  const empty = { localSessionId: 'a', cwd: '', additionalDirectories: [] };
  expect(toDescriptor(empty, '')).toEqual({ local_session_id: 'a', context });
  const lastActiveAt = new Date(0);
  const session = { ...empty, lastActiveAt, cwd: '/work', additionalDirectories: ['/x'] };
  expect(toDescriptor(session, 'desk')).toEqual({
    local_session_id: 'a',
    last_active_at: '1970-01-01T00:00:00.000Z',
    context: { ...context, cwd: '/work', machine_name: 'desk' },
    additional_directories: [{ path: '/x' }],
  });
});

test('only valid results of a registration count', () => {
  const created = { local_session_id: 'a', session_id: 'r', status: 'created', error: 1 };
  const failed = { local_session_id: 'b', status: 'failed', error: 'full' };
  const invalid = [null, { status: 'created' }, { ...created, status: 'unknown' }];
  expect(parseResults({ results: [created, ...invalid, failed] })).toEqual([
    { localSessionId: 'a', sessionId: 'r', status: 'created' },
    { localSessionId: 'b', sessionId: '', status: 'failed', error: 'full' },
  ]);
  expect(parseResults([])).toEqual([]);
});

const resplit = (batchMaxEvents?: number) =>
  new RcImportError('resplit', batchMaxEvents === undefined ? {} : { batchMaxEvents });
const transient = () => new RcImportError('transient');

test.each([
  ['halves a batch that is too large', [resplit()], [4, 2, 2, 2, 2, 2], 10],
  ['never enlarges it', [resplit(10)], [4, 3, 3, 3, 1], 10],
  ['repeats a batch after a transient failure', [transient(), transient()], [4, 4, 4, 4, 2], 10],
  ['gives up after five attempts', Array.from({ length: 5 }, transient), [4, 4, 4, 4, 4], 'Error'],
  ['gives up on a refused event', [resplit(1), resplit()], [4, 1], 'Error'],
  ['gives up on any other failure', [new Error('bug')], [4], 'Error'],
])('the import %s', async (_name, failures, expectedSizes, expected) => {
  const sizes: number[] = [];
  const waits: number[] = [];
  const queue = [...failures];
  let uploaded = 0;
  const client = {
    async uploadBatch(_remoteSessionId: string, events: readonly object[]) {
      sizes.push(events.length);
      const failure = queue.shift();
      if (failure) throw failure;
      uploaded += events.length;
      return uploaded;
    },
  };
  const events = Array.from({ length: 10 }, () => ({}));
  const sleep = async (milliseconds: number) => void waits.push(milliseconds);
  const limits = { batchMaxEvents: 4 };
  const upload = uploadEventsInBatches(client, 'remote', events, limits, { sleep });
  expect(await upload.catch(() => 'Error')).toBe(expected);
  expect(sizes).toEqual(expectedSizes);
  for (const [index, wait] of waits.entries()) expect(Math.floor(wait / 500)).toBe(2 ** index);
});

test('the service learns what remote clients can offer, as far as it is known', async () => {
  const skill = { folderName: '', name: 'pdf', description: 'Reads', source: 'user' } as const;
  const collectors = createEnvCollectors({
    listSkills: async () =>
      [
        { ...skill, disabled: false },
        { ...skill, disabled: true },
      ] as InstalledSkill[],
    queryConnectors: () => Promise.reject(new Error('closed')),
    listPlugins: async () => [
      { folderName: 'sales', name: 'Sales', description: '', skills: [{ name: 'offer' }] },
    ],
    log,
  });
  const patches: unknown[] = [];
  const client = {
    patchMetadata: async (...patch: unknown[]) => {
      if (patches.push(patch) > 1) throw new Error('offline');
    },
  };
  expect(await pushEnvMetadata(client, 'desk', collectors, log)).toEqual({ ok: true });
  const replace = (path: string, value: object[]) => ({ op: 'replace', path, value });
  expect(patches).toEqual([
    [
      'desk',
      [
        replace('/skills', [{ id: 'pdf', name: 'pdf', description: 'Reads', source: 'user' }]),
        replace('/connectors', []),
        replace('/plugins', [{ id: 'sales', name: 'Sales', description: '', skills: ['offer'] }]),
      ],
    ],
  ]);
  const failed = { ok: false, error: 'offline' };
  expect(await pushEnvMetadata(client, 'desk', collectors, log)).toEqual(failed);
});
