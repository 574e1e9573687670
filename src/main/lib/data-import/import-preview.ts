import { setImmediate } from 'node:timers/promises';
import { DataImportRecordRepository } from '#main/lib/data/imports/import-records.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { ImportFailure, ImportPreview } from '#shared/data-import/import-page.ts';
import { taskRanges } from '#shared/data-import/records.ts';
import { errorMessage } from '#shared/errors.ts';
import type { AvailableSource } from './available-sources.ts';
import { toImportFailure } from './import-outcome.ts';
import { createMemoryImport, createResourceImport } from './resources/create-imports.ts';
import { summarizeTaskCandidatesForRange } from './sources/task-ranges.ts';
import type { DataImportSource, ImportCandidate } from './workflow/types.ts';

const log = createCategoryLogger('DataImport');

type TaskPreview = Omit<ImportPreview, 'resources' | 'memories' | 'failures'>;

const noTasks: TaskPreview = {
  ranges: [],
  projects: [],
  newCounts: { tasks: 0, schedules: 0 },
  importedTaskCount: 0,
};

/** Reads what a source has, and what of it is here already. */
export async function readImportPreview(
  { id, strategy }: AvailableSource,
  signal: AbortSignal,
): Promise<ImportPreview> {
  const readTasks = async (): Promise<TaskPreview> => {
    await using source = await strategy.tasks.open(signal);
    return source ? previewTasks(source, signal) : noTasks;
  };
  const readResources = async () => createResourceImport().list(await strategy.findResources());
  const readMemories = () =>
    createMemoryImport(strategy.findMemory).listImportableWorkspaceMemories();

  const failures = new Map<string, ImportFailure>();
  const orElse = async <Part>(part: Promise<Part>, fallback: Part): Promise<Part> => {
    try {
      return await part;
    } catch (error) {
      log.warn('Failed to read what can be imported', {
        source: id,
        error: errorMessage(error),
      });
      const failure = toImportFailure(error);
      failures.set(failure.code, failure);
      return fallback;
    }
  };
  const [tasks, resources, memories] = await Promise.all([
    orElse(readTasks(), noTasks),
    orElse(readResources(), []),
    orElse(readMemories(), []),
  ]);
  return { ...tasks, resources, memories, failures: [...failures.values()] };
}

async function previewTasks(source: DataImportSource, signal: AbortSignal): Promise<TaskPreview> {
  const candidates = await source.scanTasks(signal);
  const records = new DataImportRecordRepository();
  const keyOf = ({ entityType, sourceId }: { entityType: string; sourceId: string }): string =>
    `${entityType}:${sourceId}`;
  const imported = new Set(
    records
      .findBySourceIdentities(source.sourceInstance, 'tasks', candidates)
      .filter(({ state }) => state === 'committed')
      .map(keyOf),
  );
  await setImmediate();
  const fresh = candidates.filter((candidate) => !imported.has(keyOf(candidate)));
  const count = (list: readonly ImportCandidate[], ...types: ImportCandidate['entityType'][]) =>
    list.filter(({ entityType, excluded }) => !excluded && types.includes(entityType)).length;
  const all = count(candidates, 'chat', 'scheduled_task');
  const now = new Date();
  const projects = (await source.listProjects?.()) ?? [];
  return {
    ranges: taskRanges.map((range) => summarizeTaskCandidatesForRange(fresh, range, now)),
    newCounts: { tasks: count(fresh, 'chat'), schedules: count(fresh, 'scheduled_task') },
    importedTaskCount: all - count(fresh, 'chat', 'scheduled_task'),
    projects: projects
      .map((project) => {
        const own = fresh.filter(({ scopeProjectId }) => scopeProjectId === project.projectId);
        return { ...project, taskCount: count(own, 'chat') };
      })
      .filter(({ taskCount }) => taskCount > 0),
  };
}
