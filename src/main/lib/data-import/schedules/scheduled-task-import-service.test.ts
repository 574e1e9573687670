import { existsSync } from 'node:fs';
import { expect, test } from 'vitest';
import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { DataImportRecordRepository } from '#main/lib/data/imports/import-records.ts';
import { taskRunLogs } from '#main/lib/data/scheduled-tasks/schema.ts';
import { IdentityCronRepository } from '#main/lib/scheduled-tasks/task-repository.ts';
import { BUILTIN_MIGRATION_SOURCES } from '#shared/profile/plugin-kinds/migration-source.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { createHalvoStrategy } from '../halvo/halvo-strategy.ts';
import type { HalvoSource } from '../sources/source-paths.ts';
import { createHalvoData } from '../test/halvo-data.ts';
import type { ImportedScheduledTask, ImportSchedulesRequest } from '../workflow/types.ts';
import { createTaskImport } from '../workflow/test/task-import-fixture.ts';
import { ScheduledTaskImportService } from './scheduled-task-import-service.ts';

const records = new DataImportRecordRepository();
const listTasks = () =>
  new IdentityCronRepository(getDatabase(), requireChatIdentityScope()).listAll();
const listRuns = () => getDatabase().select().from(taskRunLogs).all();

test('an import brings every schedule and run of Halvo once, and switches on only those that are right', () =>
  runWithTestIdentity(async () => {
    openTestDatabase();
    const home = temporaryDirectory();
    createHalvoData(home);
    const enabled: string[] = [];
    const schedules = new ScheduledTaskImportService(records, (id) => void enabled.push(id));
    const { run } = createTaskImport(temporaryDirectory(), { schedules });
    const strategy = createHalvoStrategy({ home, applicationData: home });
    const halvo = BUILTIN_MIGRATION_SOURCES.find(({ id }) => id === 'halvo') as HalvoSource;
    const importAll = async () => {
      await using source = (await strategy.open(halvo, new AbortController().signal))!;
      return run(source);
    };
    const { counts, failure } = await importAll();
    expect(failure).toBeUndefined();
    expect(counts).toMatchObject({ chats: 15, scheduledTasks: 5, scheduledRuns: 5 });
    const tasks = listTasks();
    const running = tasks.filter((task) => task.enabled);
    expect(running.map(({ name }) => name).toSorted()).toEqual(['daily 汇总', 'once 汇总']);
    expect(running.map(({ id }) => id).toSorted()).toEqual(enabled.toSorted());
    expect(running.every(({ nextRunAt }) => nextRunAt! > Date.now())).toBe(true);
    const { cwd } = JSON.parse(tasks[0]!.payload) as { cwd: string };
    expect(existsSync(cwd)).toBe(true);
    expect((await importAll()).counts).toMatchObject({
      chats: 0,
      scheduledTasks: 0,
      scheduledRuns: 0,
    });
    expect([listTasks().length, listRuns().length]).toEqual([5, 5]);
    // No folder is prepared for a schedule that is here already.
    expect((await importAll()).counts.projects).toBe(0);

    // Without its record, as after the repair of a damaged database, a schedule is found by its runs.
    const daily = tasks.find(({ name }) => name.startsWith('daily'))!;
    await using source = (await strategy.open(halvo, new AbortController().signal))!;
    const { sourceInstance } = source;
    const entityType = 'scheduled_task';
    const entry = { sourceInstance, capability: 'tasks', entityType, sourceId: 'daily' } as const;
    records.remove(entry);
    expect((await importAll()).counts).toMatchObject({ scheduledTasks: 0, scheduledRuns: 0 });
    expect(records.get(entry)).toMatchObject({ targetId: daily.id, state: 'committed' });
  }));

test('refuses a schedule that is no schedule, and switches off one that may not run', () =>
  runWithTestIdentity(async () => {
    openTestDatabase();
    const payload = { kind: 'agentTurn', message: 'Go', agreedAccess: 'full', model: 'gone' };
    const definitions: Record<string, [schedule: object, payload?: object]> = {
      good: [{ kind: 'every', everyMs: 3_600_000 }],
      frequent: [{ kind: 'every', everyMs: 1 }],
      past: [{ kind: 'at', at: '2020-01-01' }],
      silent: [
        { kind: 'cron', expr: '0 9 * * *' },
        { ...payload, message: ' ' },
      ],
      expression: [{ kind: 'cron', expr: 'daily' }],
      endless: [{ kind: 'every', everyMs: 'often' }],
      other: [{ kind: 'cron', expr: '0 9 * * *' }, { kind: 'systemEvent' }],
      images: [
        { kind: 'cron', expr: '0 9 * * *' },
        { ...payload, images: '/etc/passwd' },
      ],
    };
    const tasks = Object.entries(definitions).map(
      ([name, [schedule, ownPayload = payload]]): ImportedScheduledTask => ({
        sourceKey: name,
        sourceId: name,
        workspaceSourceKey: 'w',
        name,
        description: null,
        enabled: true,
        deleteAfterRun: null,
        missedRunPolicy: 'prompt',
        schedule: JSON.stringify(schedule),
        payload: JSON.stringify(ownPayload),
        sourceChatSourceKey: null,
        sourceSubChatSourceKey: null,
        createdAt: 0,
        updatedAt: 0,
        deletedAt: null,
      }),
    );
    const issues: string[] = [];
    const workspace = async () => ({ projectId: 'p', path: '/w' });
    const request: ImportSchedulesRequest = {
      sourceInstance: 'other',
      tasks,
      runs: [],
      targets: { workspace, chat: () => undefined, subChat: () => undefined },
      counts: { scheduledTasks: 0, scheduledRuns: 0 },
      addIssue: ({ item }) => void issues.push(item),
      checkpoint: async () => {},
    };
    const service = new ScheduledTaskImportService(records, () => {});
    await service.importSchedules(request);
    expect(request.counts).toEqual({ scheduledTasks: 4, scheduledRuns: 0 });
    const stored = listTasks().map(({ name, enabled, nextRunAt }) => [
      name,
      enabled && nextRunAt !== null,
    ]);
    expect(Object.fromEntries(stored)).toEqual({
      good: true,
      frequent: false,
      past: false,
      silent: false,
    });
    expect(issues).toEqual(['frequent', 'silent', 'expression', 'endless', 'other', 'images']);
    // What was agreed in the other program does not count here.
    expect(JSON.parse(listTasks()[0]!.payload)).toEqual({
      kind: 'agentTurn',
      message: 'Go',
      cwd: '/w',
    });
  }));
