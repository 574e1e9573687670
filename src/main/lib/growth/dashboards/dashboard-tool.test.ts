import { mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import type { HostToolCall } from '#main/lib/host-tools/registry/host-tool-call.ts';
import { firstText } from '#main/lib/host-tools/registry/tool-results.ts';
import type { AgentTurnEvent } from '#shared/chat-session/agent-turn-events.ts';
import { silentLogger } from '#shared/logger.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { AgentScheduleChanges } from './agent-schedule.ts';
import { onDashboardChanged, takeShownDashboard } from './dashboard-changes.ts';
import { DashboardService } from './dashboard-service.ts';
import { createDashboardTool } from './dashboard-tool.ts';
import type { RefreshTask } from './schedule-change.ts';
import { LocalDashboardRepository } from './storage/repository.ts';

const chat = { chatId: 'chat', subChatId: 'sub' };
const table = {
  type: 'table',
  title: 'Orders',
  columns: [{ name: 'Order' }, { name: 'Amount' }],
  rows: Array.from({ length: 50 }, (_, row) => [`</script> ${row}`, row]),
};

function setUp({ schedules }: { schedules?: AgentScheduleChanges } = {}) {
  const directory = temporaryDirectory();
  const cwd = path.join(directory, 'Sales');
  mkdirSync(cwd);
  const repository = new LocalDashboardRepository({
    root: path.join(directory, 'dashboards'),
    assertActive: () => {},
    log: silentLogger,
  });
  const tasks = new Map<string, RefreshTask>();
  const service = new DashboardService({
    repository,
    isEnabled: () => true,
    getTask: async (id) => tasks.get(id),
    getTaskConversation: async () => chat,
    getConversation: async () => ({ ...chat, isArchived: false }),
  });
  const tool = createDashboardTool({
    schedules,
    isVisible: () => true,
    prepareRoot: async () => {},
    connect: () => ({ repository, service }),
  });
  const { signal } = new AbortController();
  const context = { ...chat, cwd, signal, turnId: 'turn', visibility: { requester: 'owner' } };
  const call = async (input: Record<string, unknown>, changes: Partial<HostToolCall> = {}) => {
    const result = await runWithTestIdentity(() =>
      tool.run(input, { ...context, ...changes } as unknown as HostToolCall),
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
  return { repository, tasks, call, write, directory };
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

test('connects a scheduled task only after the other tool has reported it in the same turn', async () => {
  const schedules = new AgentScheduleChanges();
  const { repository, tasks, call } = setUp({ schedules });
  const observe = (event: object): void =>
    schedules.observe(chat.subChatId, { turnId: 'turn', ...event } as AgentTurnEvent);
  const content = { blocks: [{ type: 'text', text: 'Hello' }] };
  const { dashboard_id: id } = await call({ operation: 'create', name: 'Orders', content });
  const taskId = '0195c0de-0000-7000-8000-000000000001';
  const schedule = { kind: 'every', everyMs: 60_000 } as const;
  const completion = {
    operation: 'completeScheduleChange',
    id,
    taskId,
    mutation: { action: 'add', job: { schedule } },
  };
  observe({ type: 'turn.started' });
  expect(await call({ operation: 'prepareScheduleChange', id })).toMatchObject({ taskId: null });
  tasks.set(taskId, {
    id: taskId,
    sessionNamespace: 'ecommerce',
    message: `Refresh ${id}`,
    enabled: true,
    schedule,
    directories: [],
  });
  const early = await call(completion);
  expect(early).toMatchObject({ isError: true, code: 'conflict' });
  expect(early.recovery).toMatch(/^Verify preparation/);

  const tool = { id: 'call', name: 'mcp__host__nuvikwork_cron_manage_job' };
  observe({ type: 'tool.started', call: tool });
  observe({
    type: 'tool.completed',
    callId: 'call',
    result: { success: true, task: { id: taskId } },
  });
  expect(await call(completion)).toMatchObject({ isError: false, scheduledTaskId: taskId });
  expect((await repository.get(id)).scheduledTaskId).toBe(taskId);
});
