import { expect, it } from 'vitest';
import { Lease } from '#main/lib/system/lease.ts';
import { measureUsage, quotaRejection } from '#shared/memory/cloud-quota.ts';
import type { CloudRecord } from '#shared/memory/cloud-records.ts';
import { withCloudMemoryDeadline } from '../deadline.ts';
import { CloudMemoryError } from '../errors.ts';
import { CloudMemoryClient } from './cloud-memory-client.ts';
import { type CloudAnswer, type CloudRequest, createCloudRequest } from './request.ts';
import { assertCoreProjection, type CloudSnapshot } from './snapshot.ts';

type Answer = Partial<CloudAnswer> | Error;

const owner = { user_id: 'ann', org_id: '' };
const state = { view_version: 'v1', owner, dataset_id: 'd1' };
const file = (path: string) => ({ path, entries: [], content: '', updated_at: null });
const core = { files: [file('/MEMORY.md'), file('/USER.md')] };
const idOf = (digit: string) => `mem_${digit.repeat(32)}`;
const record = (digit: string, more: Partial<CloudRecord> = {}): CloudRecord => ({
  id: idOf(digit),
  version: '1',
  scope: 'memory',
  memory: 'x',
  metadata: {},
  ...more,
});
const page = (items: CloudRecord[], next_cursor: string | null, view_version = 'v1') => ({
  data: { items, next_cursor, view_version },
});

/** Creates a client that gets the answers in turn, and then the last one for ever. */
function createClient(...answers: Answer[]) {
  const requests: CloudRequest[] = [];
  const client = new CloudMemoryClient(async (request) => {
    const answer = answers[Math.min(requests.length, answers.length - 1)]!;
    requests.push(request);
    if (answer instanceof Error) throw answer;
    return { status: 200, data: undefined, etag: undefined, ...answer };
  }, owner);
  return { client, requests };
}

type Use = (client: CloudMemoryClient) => Promise<unknown>;
const readState: Use = (client) => client.state('"v1"');
const readCore: Use = (client) => client.core();
const list: Use = (client) => client.listView({}, true);
const stranger = { ...owner, user_id: 'bob' };

it.each<[string, Use, Answer[]]>([
  ['INVALID_STATE_ETAG', readState, [{ status: 304, etag: 'W/"v1"' }]],
  ['INVALID_NOT_MODIFIED', readState, [{ status: 304, etag: '"v2"' }]],
  ['INVALID_STATE_STATUS', readState, [{ status: 202, etag: '"v1"' }]],
  ['INVALID_STATE_ETAG', readState, [{ data: state, etag: 'v1' }]],
  ['STATE_VIEW_MISMATCH', readState, [{ data: state, etag: '"v2"' }]],
  ['STATE_OWNER_MISMATCH', readState, [{ data: { ...state, owner: stranger }, etag: '"v1"' }]],
  ['MISSING_ETAG', readCore, [{ data: core }]],
  ['WEAK_CORE_ETAG', readCore, [{ data: core, etag: 'W/"c"' }]],
  ['INVALID_NOT_MODIFIED', readCore, [{ status: 304, etag: '"c"' }]],
  ['INVALID_CORE_FILES', readCore, [{ data: { files: core.files.slice(1) }, etag: '"c"' }]],
  [
    'INVALID_CORE_FILES',
    readCore,
    [{ data: { files: [...core.files, core.files[0]] }, etag: '"c"' }],
  ],
  ['LIST_VIEW_MISMATCH', list, [page([record('1')], 'a'), page([record('2')], null, 'v2')]],
  ['EMPTY_LIST_PAGE', list, [page([], 'a')]],
  ['DUPLICATE_MEMORY_ID', list, [page([record('1')], 'a')]],
  ['REPEATED_CURSOR', list, [page([record('1')], 'a'), page([record('2')], 'a')]],
  ['INVALID_MEMORY_ID', (client) => client.get(idOf('A')), []],
  ['MEMORY_VERSION_MISMATCH', (client) => client.get(idOf('1'), '2'), [{ data: record('1') }]],
  [
    'VIEW_CHANGED',
    (client) => client.synchronizedSnapshot(undefined),
    [new CloudMemoryError('VIEW_CHANGED', { status: 412 })],
  ],
])('refuses an answer with %s', async (code, use, answers) => {
  const { client, requests } = createClient(...answers);
  await expect(use(client)).rejects.toMatchObject({ code });
  const sent = { VIEW_CHANGED: 3, INVALID_MEMORY_ID: 0 }[code];
  expect(requests).toHaveLength(sent ?? answers.length + Number(code === 'DUPLICATE_MEMORY_ID'));
});

it('keeps an unchanged snapshot, and reports other conflicts at once', async () => {
  const previous = { viewVersion: 'v1', publishedState: state } as CloudSnapshot;
  const unchanged = createClient({ status: 304, etag: '"v1"' });
  expect(await unchanged.client.synchronizedSnapshot(previous)).toBe(previous);
  expect(unchanged.requests[0]!.headers).toMatchObject({ 'If-None-Match': '"v1"' });
  const refused = createClient(new CloudMemoryError('INVALID_ARGUMENT', { status: 409 }));
  await expect(refused.client.synchronizedSnapshot(previous)).rejects.toThrow('INVALID_ARGUMENT');
  expect(refused.requests).toHaveLength(1);
});

it('reads the management view conditionally only for the same dataset and with a strong tag', async () => {
  const management = {
    limit_bytes: 1,
    hard_limit_bytes: 2,
    used_bytes: 0,
    total_bytes: 0,
    verified: true,
  };
  const files = core.files.map(({ path }) => ({ path, management }));
  const data = { files, base_core_etag: '"c"' };
  const { client, requests } = createClient(
    { data, etag: 'W/"m"' },
    { data, etag: '"m"' },
    { status: 304, etag: '"m"' },
    { data, etag: '"m"' },
  );
  await client.readCoreManagement(undefined, 'd1');
  const view = await client.readCoreManagement(undefined, 'd1');
  expect(await client.readCoreManagement(undefined, 'd1')).toBe(view);
  await client.readCoreManagement(undefined, 'd2');
  expect(requests.map(({ headers }) => headers?.['If-None-Match'])).toEqual([
    undefined,
    undefined,
    '"m"',
    undefined,
  ]);
});

it.each([
  [{ can_write: true, blocked_reason: null }, 'allowed'],
  [{ can_write: true, blocked_reason: 'organization_sync_disabled' }, 'blocked'],
  [{ can_write: false }, 'unavailable'],
])('takes %j as %s', async (capabilities, expected) => {
  const { client } = createClient({ data: { capabilities, context: owner } });
  expect(await client.readOrganizationAuthorization()).toBe(expected);
  const foreign = createClient({ data: { capabilities, context: stranger } });
  await expect(foreign.client.readOrganizationAuthorization()).rejects.toMatchObject({
    code: 'CONFIG_OWNER_MISMATCH',
  });
});

it('tells a service without personas from a failure', async () => {
  const read = (code: string, status: number) =>
    createClient(new CloudMemoryError(code, { status })).client.readPersonaConfig();
  expect(await read('X', 405)).toBeUndefined();
  expect(await read('INVALID_ARGUMENT', 400)).toBeUndefined();
  await expect(read('X', 400)).rejects.toThrow('X');
});

it('compares the core with the records', () => {
  const source = { path: '/MEMORY.md', from: 1, lines: 1, view_version: 'v1' };
  const placed = record('1', { source });
  const entries = [{ memory_id: placed.id, version: '1', from: 1, lines: 1 }];
  const listed = { files: [{ ...file('/MEMORY.md'), entries }] };
  assertCoreProjection(listed, '"v1"', [placed, record('2')]);
  const changed = 'CORE_LIST_VIEW_CHANGED';
  expect(() => assertCoreProjection(core, '"v1"', [placed])).toThrow(changed);
  expect(() => assertCoreProjection(listed, '"v2"', [placed])).toThrow(changed);
  expect(() => assertCoreProjection(listed, '"v1"', [])).toThrow(changed);
});

it.each([
  [[90, 120], [95, 110], { rule: 'hard_cap', used_bytes: 110, limit_bytes: 100 }],
  [[90, 95], [85, 95], undefined],
  [[70, 70], [81, 81], { rule: 'normal', used_bytes: 81, limit_bytes: 80 }],
  [[70, 70], [80, 100], undefined],
])('judges a change from %j to %j', (before, after, expected) => {
  const usage = ([used_bytes = 0, total_bytes = 0]: number[]) => ({ used_bytes, total_bytes });
  const limits = { limit_bytes: 80, hard_limit_bytes: 100 };
  const rejection = quotaRejection('user', usage(before), usage(after), limits);
  expect(rejection).toEqual(expected && { scope: 'user', ...expected });
  expect(measureUsage([{ memory: '茶', metadata: { importance: 'critical' } }])).toEqual(
    usage([0, 7]),
  );
});

it.each(['http://memory.test', 'https://me@memory.test', 'https://memory.test?a=1'])(
  'refuses to speak to %s',
  (address) => {
    const context = { fetch, lease: new Lease() };
    expect(() => createCloudRequest(undefined as never, address, context)).toThrow(
      'requires an HTTPS base URL',
    );
  },
);

it('aborts with the reason of the caller, or when the time is up', async () => {
  const reason = new Error('stopped');
  const read = (signal: AbortSignal) =>
    new Promise<never>((_resolve, reject) => {
      if (signal.aborted) reject(signal.reason as Error);
      signal.addEventListener('abort', () => reject(signal.reason as Error));
    });
  await expect(withCloudMemoryDeadline(AbortSignal.abort(reason), 1000, read)).rejects.toBe(reason);
  const alive = setInterval(() => {}, 1000);
  await expect(withCloudMemoryDeadline(undefined, 1, read)).rejects.toThrow('deadline exceeded');
  clearInterval(alive);
});

it('reads the texts in full that the list has shortened, each version once', async () => {
  const short = { memory: 'Lik', truncated: true };
  const persona = new CloudMemoryError('X', { status: 404 });
  const { client, requests } = createClient(
    { data: core, etag: '"c"' },
    page([record('1', short), record('2')], null),
    { data: record('1', { memory: 'Likes tea' }) },
    persona,
    { status: 304, etag: '"c"' },
    page([record('1', short), record('2', { version: '2' })], null),
    persona,
  );
  const first = await client.snapshot(undefined, undefined, state);
  expect(first.records).toEqual([record('1', { memory: 'Likes tea' }), record('2')]);
  const second = await client.snapshot(first, undefined, state);
  expect(second.records[0]).toEqual(first.records[0]);
  expect(requests).toHaveLength(7);
});
