import { expect, test } from 'vitest';
import { silentLogger as log } from '#shared/logger.ts';
import type { DirectoryCall } from './directory-provider.ts';
import {
  createRemoteTaskDirectoryProvider,
  RemoteTaskDiagnosticLog,
} from './remote-directory-provider.ts';

const scope = { runtimeId: 'test', generation: 1 };

function setUp() {
  const sent: string[] = [];
  const counts = [
    { device_id: 'laptop', session_id: 'a', unread_count: 2, last_event_seq: 7 },
    { device_id: 'laptop', session_id: 'b', unread_count: 1 },
    { device_id: 'other', session_id: 'a', unread_count: 9 },
  ];
  const answers: Record<string, unknown> = {
    '/api/chat-sessions/a': {
      id: 'a',
      name: 'Taxes',
      session_status: 'idle',
      agent_id: 'agent',
      pinned: false,
      unread_count: 0,
      created_at: '2026-01-01T00:00:00Z',
      updated_at: '2026-01-01T00:00:00Z',
    },
    '/api/sessions/remote-unread': {
      version: 1,
      items: counts.map((item) => ({ ...item, event_stream_id: 'log', revision: 3 })),
    },
    '/api/sessions/remote-unread/read': { status: 'ok', read_version: 4 },
  };
  const call: DirectoryCall = async (_request, { path, json }, schema) => {
    sent.push(path + (json ? JSON.stringify(json) : ''));
    return schema.parse(answers[path]);
  };
  const state = { isCurrent: true };
  const request = { signal: new AbortController().signal, isCurrent: () => state.isCurrent };
  const provider = createRemoteTaskDirectoryProvider({
    call,
    deviceId: 'laptop',
    scope: () => scope,
    log,
  });
  return { provider, request, sent, state };
}

test('counts and reads what another computer has not shown yet', async () => {
  const { provider, request, sent, state } = setUp();
  const unread = await provider.unread(request);
  expect(unread.map(({ taskId, count }) => [taskId, count])).toEqual([
    ['a', 2],
    ['b', 1],
  ]);
  expect(await provider.get(request, 'a')).toMatchObject({ title: 'Taxes', unreadCount: 2 });
  await provider.markRead(request, ['a']);
  expect(sent.at(-1)).toContain(
    '{"device_id":"laptop","session_id":"a","event_stream_id":"log","revision":3}',
  );
  const { length } = sent;
  await expect(provider.markRead(request, ['b'])).rejects.toThrow('PROTOCOL_UNSUPPORTED');
  state.isCurrent = false;
  await expect(provider.unread(request)).rejects.toThrow('STALE_CONTEXT');
  expect(sent).toHaveLength(length);
});

test('logs each title of a task once, without control characters', () => {
  const written: unknown[] = [];
  const titles = new RemoteTaskDiagnosticLog(({ title, titleState, titleTruncated }) =>
    written.push([title, titleState, titleTruncated]),
  );
  for (const title of ['a\nb', 'a\nb', '\u2028', '😀'.repeat(200)])
    titles.record({ scope, deviceId: 'laptop', sessionId: 's', title });
  expect(written).toEqual([
    ['a b', 'available', false],
    ['', 'empty', false],
    ['😀'.repeat(160), 'available', true],
  ]);
});
