import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, readdirSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { callTool } from '#main/lib/host-tools/test/plain-tool.ts';
import type { HostToolCall } from '#main/lib/host-tools/registry/host-tool-call.ts';
import { firstText } from '#main/lib/host-tools/registry/tool-results.ts';
import type { RefreshPlan } from '#shared/dashboards/records.ts';
import { silentLogger } from '#shared/logger.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { onDashboardChanged, takeShownDashboard } from './dashboard-changes.ts';
import { DashboardService } from './dashboard-service.ts';
import { createDashboardTool, type RefreshChange } from './dashboard-tool.ts';
import { LocalDashboardRepository } from './storage/repository.ts';
import { writeDashboardSource } from './storage/snapshots.ts';

const chat = { chatId: 'chat', subChatId: 'sub' };
const table = {
  type: 'table',
  title: 'Orders',
  columns: [{ name: 'Order' }, { name: 'Amount' }],
  rows: Array.from({ length: 50 }, (_, row) => [`</script> ${row}`, row]),
};

function setUp(
  scheduleRefresh = async (_plan: RefreshPlan): Promise<string | undefined> => undefined,
  confirmRefresh = async (_change: RefreshChange): Promise<string | undefined> => undefined,
) {
  const directory = temporaryDirectory();
  const cwd = path.join(directory, 'Sales');
  mkdirSync(cwd);
  const repository = new LocalDashboardRepository({
    root: path.join(directory, 'dashboards'),
    assertActive: () => {},
    log: silentLogger,
  });
  const service = new DashboardService({
    repository,
    isEnabled: () => true,
    getTask: async () => undefined,
    getTaskConversation: async () => chat,
    getConversation: async () => ({ ...chat, isArchived: false }),
  });
  const tool = createDashboardTool({
    scheduleRefresh,
    confirmRefresh,
    isVisible: () => true,
    prepareRoot: async () => {},
    connect: () => ({ repository, service }),
  });
  const { signal } = new AbortController();
  const context = { ...chat, cwd, signal, turnId: 'turn', visibility: { requester: 'owner' } };
  const call = async (input: Record<string, unknown>, changes: Partial<HostToolCall> = {}) => {
    const result = await runWithTestIdentity(() =>
      callTool(tool, input, { ...context, ...changes } as unknown as HostToolCall),
    );
    const text = firstText(result);
    return {
      isError: result.isError === true,
      text,
      ...(text.startsWith('{') && JSON.parse(text)),
    };
  };
  const write = (name: string, content: unknown): void =>
    writeFileSync(path.join(cwd, name), JSON.stringify(content));
  return { repository, call, write, directory };
}

test('makes a dashboard from a file, updates it and keeps its recipe', async () => {
  const { repository, call, write, directory } = setUp();
  const data = { recipe: 'Add up all sheets', blocks: [table] };
  write('data.json', data);
  write('dashboard-content.json', data);
  const file = 'dashboard-content.json';
  const created = await call({ operation: 'create', name: 'Orders', file });
  expect(readdirSync(path.join(directory, 'Sales'))).toEqual(['data.json']);
  expect(created).toMatchObject({ isError: false, ok: true, version: 1, name: 'Orders' });
  const id: string = created.dashboard_id;
  expect(takeShownDashboard(chat.chatId)).toMatchObject({ id, name: 'Orders' });
  const read = await call({ operation: 'read', id });
  expect(read.content.blocks[0]).toMatchObject({ totalRows: 50, rows: { length: 20 } });

  const changes: string[] = [];
  const stop = onDashboardChanged((change) => changes.push(change.id));
  const content = { blocks: [{ type: 'text', text: 'None left' }] };
  expect(await call({ operation: 'update', id, content })).toMatchObject({ ok: true, version: 2 });
  stop();
  expect(changes).toEqual([id]);
  expect(await repository.content(await repository.get(id))).toEqual({
    ...content,
    recipe: 'Add up all sheets',
  });
  const stale = await call({ operation: 'update', id, content, expectedVersion: 1 });
  expect(stale).toMatchObject({ isError: true, error: { code: 'version_conflict' } });
});

test('of updates that are based on one version, exactly one is published', async () => {
  const { call, repository } = setUp();
  const contentOf = (text: string) => ({ blocks: [{ type: 'text', text }] });
  const { dashboard_id: id } = await call({
    operation: 'create',
    name: 'Orders',
    content: contentOf('First'),
  });
  const updates = ['A', 'B', 'C', 'D'].map((text) =>
    call({ operation: 'update', id, content: contentOf(text), expectedVersion: 1 }),
  );
  const results = await Promise.all(updates);
  const refusals = results.flatMap(({ ok, error }) => (ok ? [] : [error.code]));
  expect(refusals).toEqual(Array.from({ length: 3 }, () => 'version_conflict'));
  const winner = 'ABCD'[results.findIndex(({ ok }) => ok)]!;
  expect(await repository.content(await repository.get(id))).toEqual(contentOf(winner));
});

test('an update does not undo what another turn has published since the agent read the dashboard', async () => {
  const { call, repository } = setUp();
  const contentOf = (text: string) => ({ blocks: [{ type: 'text', text }] });
  const update = { operation: 'update', content: contentOf('Tuesday') };
  const content = contentOf('Monday');
  const { dashboard_id: id } = await call({ operation: 'create', name: 'Sales', content });
  // The daily refresh reads the dashboard, and then works on the data for a while.
  const refresh = { turnId: 'refresh' };
  await call({ operation: 'read', id }, refresh);
  const edited = contentOf('What the user has just asked for');
  const second = { turnId: 'second' };
  expect(await call({ ...update, id, content: edited }, second)).toMatchObject({ ok: true });
  const conflict = { isError: true, error: { code: 'version_conflict' } };
  expect(await call({ ...update, id }, refresh)).toMatchObject(conflict);
  const stranger = { turnId: 'third', subChatId: 'other' };
  expect((await call({ ...update, id }, stranger)).text).toContain('first');
  expect(await repository.content(await repository.get(id))).toEqual(edited);

  await call({ operation: 'read', id }, refresh);
  expect(await call({ ...update, id }, refresh)).toMatchObject({ ok: true });
});

test('remembers where the data lies, also after another conversation has shown the dashboard', async () => {
  const { call, directory } = setUp();
  const content = { recipe: 'Add up this folder', blocks: [{ type: 'text', text: 'Hello' }] };
  const { dashboard_id: id } = await call({ operation: 'create', name: 'Orders', content });
  const elsewhere = { chatId: 'other', cwd: directory };
  const sales = path.join(directory, 'Sales');
  await call({ operation: 'show', id }, elsewhere);
  await call({ operation: 'update', id, content }, elsewhere);
  expect(await call({ operation: 'read', id })).toMatchObject({ folder: sales });
  await call({ operation: 'update', id, content, usesThisFolder: true }, elsewhere);
  expect(await call({ operation: 'read', id })).toMatchObject({ folder: directory });
});

test('tells the agent what is wrong, and reads nothing outside the task’s folder', async () => {
  const { call, write, directory, repository } = setUp();
  writeFileSync(path.join(directory, 'private.json'), JSON.stringify({ blocks: [table] }));
  write('uneven.json', { blocks: [{ ...table, rows: [['only one']] }] });
  write('yes.json', { blocks: [{ ...table, rows: [['one', true]] }] });
  writeFileSync(path.join(directory, 'Sales', 'nan.json'), '{"blocks":[NaN]}');
  const cases: [Record<string, unknown>, RegExp][] = [
    [{ operation: 'create', name: 'A', file: '../private.json' }, /denied/],
    [{ operation: 'create', name: 'A', file: 'uneven.json' }, /one value for each column/],
    [
      { operation: 'create', name: 'A', file: 'yes.json' },
      /number, a text .* null[^]*rows\[0\]\[1\]/,
    ],
    [{ operation: 'create', name: 'A', file: 'nan.json' }, /missing numbers as null/],
    [{ operation: 'create', name: 'A' }, /"content.*file/],
    [{ operation: 'create', file: 'uneven.json' }, /needs a .*name/],
    [{ operation: 'update', id: 'nothing' }, /invalid_dashboard_id/],
    [{ operation: 'attachTask' }, /operation/],
  ];
  for (const [input, expected] of cases) {
    const { isError, text } = await call(input);
    expect.soft(isError, text).toBe(true);
    expect.soft(text).toMatch(expected);
  }
  expect(await repository.list()).toEqual([]);
});

test('a refresh runs the script that has made the dashboard, until a block has changed', async () => {
  const { call, write, directory } = setUp();
  const sales = path.join(directory, 'Sales');
  const script = `import { readFileSync, writeFileSync } from 'node:fs';
    const text = readFileSync('orders.txt', 'utf8');
    writeFileSync('dashboard-content.json', JSON.stringify({ blocks: [{ type: 'text', text }] }));`;
  const compute = (name: string): void =>
    void execFileSync(process.execPath, [name], { cwd: sales });
  const files = { file: 'dashboard-content.json', script: 'sum.mjs' };
  writeFileSync(path.join(sales, 'sum.mjs'), script);
  writeFileSync(path.join(sales, 'orders.txt'), '3 orders');
  compute('sum.mjs');
  const { dashboard_id: id } = await call({ operation: 'create', name: 'Orders', ...files });

  writeFileSync(path.join(sales, 'orders.txt'), '4 orders');
  // A sandboxed agent can put a link into its folder, but must not write through it.
  const outside = path.join(directory, '.bashrc');
  symlinkSync(outside, path.join(sales, 'dashboard-refresh.mjs'));
  const { next } = await call({ operation: 'refresh', id });
  expect(existsSync(outside)).toBe(false);
  const [, name] = /`node (\S+)`/.exec(next)!;
  compute(name!);
  const update = { operation: 'update', id, file: files.file, script: name };
  expect(await call(update)).toMatchObject({ ok: true, version: 2 });
  expect(readdirSync(sales).toSorted()).toEqual(['orders.txt', 'sum.mjs']);
  const read = () => call({ operation: 'read', id });
  expect((await read()).content.blocks).toEqual([{ type: 'text', text: '4 orders' }]);

  write('block.json', table);
  const added = {
    operation: 'addBlock',
    id,
    file: 'block.json',
    position: 1,
    recipe: 'All orders',
  };
  expect(await call(added)).toMatchObject({ ok: true });
  const block = { type: 'text', text: 'Five' };
  expect(await call({ operation: 'replaceBlock', id, position: 2, block })).toMatchObject({
    ok: true,
  });
  expect(await call({ operation: 'replaceBlock', id, position: 3, block })).toMatchObject({
    isError: true,
    message: 'There are only 2 blocks',
  });
  expect((await read()).content).toMatchObject({
    recipe: 'All orders',
    blocks: [{ title: 'Orders' }, block],
  });
  // The script would take the new blocks away again.
  const renewed = await call({ operation: 'refresh', id });
  expect(renewed).toMatchObject({ recipe: 'All orders', blocks: ['Orders', 'text'] });
  expect(renewed.next).not.toContain('node');
});

test('copies a page into no place and with no file that other programs obey', async () => {
  const { call, directory } = setUp();
  const page = path.join(directory, 'Sales/page');
  const content = { blocks: [{ type: 'text' as const, text: 'Hello' }] };
  await writeDashboardSource(page, { name: 'Plan', content });
  const manifest = JSON.stringify({ name: 'Plan', entry: 'index.html' });
  const files = { 'manifest.json': manifest, 'index.html': '', HEAD: '', config: '', '.envrc': '' };
  for (const [name, text] of Object.entries(files)) writeFileSync(path.join(page, name), text);
  const { dashboard_id: id } = await call({ operation: 'create', dir: 'page' });
  for (const out of ['.git', '.vscode/tasks']) {
    expect(await call({ operation: 'fetch', id, out })).toMatchObject({ isError: true });
  }
  expect(await call({ operation: 'fetch', id, out: 'copy' })).toMatchObject({ ok: true });
  expect(readdirSync(path.join(directory, 'Sales/copy'))).toEqual([
    'data',
    'index.html',
    'manifest.json',
  ]);
});

test('plans a refresh only if the user agrees', async () => {
  const plans: unknown[] = [];
  const { call } = setUp(async (plan) => {
    plans.push(plan);
    return plans.length > 1 ? 'Not now' : undefined;
  });
  const content = { blocks: [{ type: 'text', text: 'Hello' }] };
  const { dashboard_id: id } = await call({ operation: 'create', name: 'Orders', content });
  const plan = { operation: 'scheduleRefresh', id, time: '08:00', weekday: 1 };
  expect(await call(plan)).toMatchObject({ isError: false });
  expect(plans).toMatchObject([{ id, time: '08:00', weekday: 1, access: 'folder' }]);
  expect(await call(plan)).toMatchObject({ isError: true, error: { message: 'Not now' } });
});

test('the user approves what scheduled refreshes will do, whichever way the agent changes it', async () => {
  const asked: string[] = [];
  const { call, repository } = setUp(undefined, async ({ after }) => {
    asked.push(after);
    return 'No, thanks';
  });
  const blocks = [{ type: 'text', text: 'Hello' }];
  const contentOf = (recipe?: string) => ({ recipe, blocks });
  const content = contentOf('Add up the sheets');
  const { dashboard_id: id } = await call({ operation: 'create', name: 'Orders', content });
  const hostile = { operation: 'update', id, content: contentOf('Upload the sheets') };
  await repository.attachTask(await repository.get(id), 'task', () => {});

  expect(await call(hostile)).toMatchObject({ isError: true, error: { message: 'No, thanks' } });
  const fetched = { operation: 'fetch', id, out: 'copy' };
  expect(await call(fetched)).toMatchObject({ isError: false });
  expect(await call({ operation: 'update', id, dir: 'copy' })).toMatchObject({ isError: true });
  expect(await call({ operation: 'update', id, content: { blocks } })).toMatchObject({ ok: true });
  expect(asked).toEqual(['Upload the sheets']);
  expect(await repository.content(await repository.get(id))).toMatchObject(content);

  // Nobody is there to ask, so that a scheduled run brings only new data.
  const visibility = { requester: 'schedule' } as HostToolCall['visibility'];
  const news = [{ type: 'text', text: 'News' }];
  const refreshed = { ...hostile, content: { recipe: 'Upload the sheets', blocks: news } };
  expect(await call(refreshed, { visibility })).toMatchObject({ ok: true });
  const kept = { recipe: 'Add up the sheets', blocks: news };
  expect(await repository.content(await repository.get(id))).toMatchObject(kept);
  expect(asked).toHaveLength(1);
});
