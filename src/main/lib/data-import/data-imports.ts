import * as z from 'zod';
import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import {
  DataImportDomainError,
  withDataImportExclusiveLock,
} from '#main/lib/data/imports/import-lock.ts';
import { defineSetting } from '#main/lib/data/settings/define-setting.ts';
import { deleteSetting, getSetting, setSetting } from '#main/lib/data/settings/settings.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { MemoryImportResult } from '#main/lib/memory/import/replace-memory.ts';
import { trackingService } from '#main/lib/observability/tracking-service.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { eventStream } from '#shared/async/event-stream.ts';
import type {
  ImportFailure,
  ImportOutcome,
  ImportRequest,
  ImportRun,
} from '#shared/data-import/import-page.ts';
import type { ImportItemIssue } from '#shared/data-import/issues.ts';
import type { DataImportProgress } from '#shared/data-import/records.ts';
import { errorMessage } from '#shared/errors.ts';
import type { AvailableSource } from './available-sources.ts';
import { describeIssue, groupIssues, toImportFailure } from './import-outcome.ts';
import { createMemoryImport, createResourceImport } from './resources/create-imports.ts';
import { createTaskImportWorkflow } from './task-import.ts';
import { ImportControl } from './workflow/import-control.ts';

const log = createCategoryLogger('DataImport');

/** Pages redraw no more often than this, however fast an import is. */
const reportIntervalMs = 200;

/** The program whose import has not ended, so that the user hears of it after a restart. */
const unfinishedImport = defineSetting({
  key: 'internal:unfinishedImport',
  schema: z.string(),
  default: '',
  scope: 'identity',
});

interface Run {
  /** The identity that has started it, and that alone may see it. */
  identityKey: string;
  control: ImportControl;
  sourceName: string;
  progress: DataImportProgress;
  /** Set once it has ended. */
  outcome?: ImportOutcome;
  /** True if it ends because the user signs out or quits. */
  isInterrupted?: boolean;
  ended: Promise<void>;
}

/** Runs one import at a time, and keeps its result until the user has seen it. */
export class DataImports {
  readonly #changed = new Emitter();
  #run: Run | undefined;
  #nextReport: NodeJS.Timeout | undefined;

  /** Yields the current identity's import, and again after each change. */
  async *watch(signal?: AbortSignal): AsyncGenerator<ImportRun | null, void> {
    const changes = eventStream(this.#changed.on, signal);
    yield this.#read();
    for await (const _change of changes) yield this.#read();
  }

  /** Starts an import, which goes on in the background. Throws `IMPORT_ALREADY_RUNNING` during another one. */
  start(source: AvailableSource, request: ImportRequest): void {
    if (this.#run && !this.#run.outcome) {
      throw new DataImportDomainError({ code: 'IMPORT_ALREADY_RUNNING' });
    }
    const { identityKey } = requireChatIdentityScope();
    const run: Run = {
      identityKey,
      control: new ImportControl(() => this.#changed.emit()),
      sourceName: source.strategy.name,
      progress: { phase: 'reading', current: 0, total: 0, label: '' },
      ended: Promise.resolve(),
    };
    setSetting(unfinishedImport, run.sourceName);
    this.#run = run;
    this.#changed.emit();
    const { tasks } = request;
    trackingService.track({
      event_type: 'data_import_start',
      source: source.id,
      scope_mode: tasks?.mode,
      task_range: tasks?.mode === 'time' ? tasks.range : undefined,
    });
    if (request.memory) {
      trackingService.track({
        event_type: 'settings_workspace_memory_import_clk',
        source: source.id,
        overwrite: !request.memory.keepExisting,
      });
    }
    run.ended = this.#execute(run, source, request);
  }

  /** Controls the current identity's import. "close" forgets the result of one that has ended. */
  control(action: 'pause' | 'resume' | 'cancel' | 'close'): void {
    const run = this.#findOwn();
    if (action !== 'close') run?.control[action]();
    else if (!run || run.outcome) {
      if (run) this.#run = undefined;
      deleteSetting(unfinishedImport);
      this.#changed.emit();
    }
  }

  /** Interrupts the import, which the user hears of at the next start. Another one brings what is missing. */
  async close(): Promise<void> {
    const run = this.#run;
    if (!run) return;
    run.isInterrupted = true;
    run.control.cancel();
    await run.ended;
    if (this.#run === run) this.#run = undefined;
  }

  async #execute(run: Run, source: AvailableSource, request: ImportRequest): Promise<void> {
    const outcome: ImportOutcome = { counts: { ...noCounts }, issues: [] };
    const issues: ImportItemIssue[] = [];
    try {
      outcome.failure = await withDataImportExclusiveLock(() =>
        this.#import(run, source, request, outcome.counts, issues),
      );
    } catch (error) {
      log.warn('Data import ended early', { source: source.id, error: errorMessage(error) });
      outcome.failure = toImportFailure(error);
    }
    outcome.issues = groupIssues(issues);
    if (!run.isInterrupted) deleteSetting(unfinishedImport);
    run.outcome = outcome;
    clearTimeout(this.#nextReport);
    this.#nextReport = undefined;
    log.info('Data import finished', {
      source: source.id,
      ...outcome.counts,
      issues: issues.length,
      failure: outcome.failure?.code,
    });
    this.#changed.emit();
  }

  /** Returns why the import ended early, if it did. */
  async #import(
    run: Run,
    { id, strategy }: AvailableSource,
    { tasks, resources, memory }: ImportRequest,
    counts: ImportOutcome['counts'],
    issues: ImportItemIssue[],
  ): Promise<ImportFailure | undefined> {
    const { control } = run;
    if (tasks) {
      await using source = await strategy.tasks.open(control.signal);
      if (source) {
        const result = await createTaskImportWorkflow().run({
          source,
          selection: tasks,
          control,
          onProgress: (progress) => this.#report(run, progress),
        });
        Object.assign(counts, result.counts);
        issues.push(...result.issues);
        if (result.failure) return describeIssue(result.failure);
      }
    }
    if (resources.length > 0) {
      await createResourceImport().importChosen(await strategy.findResources(), resources, {
        control,
        onProgress: (progress) => this.#report(run, { phase: 'resources', ...progress }),
        onImported: (kind) => (counts[kind] += 1),
        addIssue: (issue) => issues.push(issue),
      });
    }
    if (memory) {
      this.#report(run, { phase: 'memory', current: 0, total: 0, label: '' });
      await control.checkpoint();
      const result = await importMemory(id, strategy, memory);
      counts.memoryFile = result.copiedFiles;
      issues.push(
        ...result.errors.map(({ file, reason }) => ({
          code: 'MEMORY_FILE_FAILED' as const,
          item: file,
          reason,
        })),
      );
    }
    return undefined;
  }

  #report(run: Run, progress: DataImportProgress): void {
    run.progress = progress;
    this.#nextReport ??= setTimeout(() => {
      this.#nextReport = undefined;
      this.#changed.emit();
    }, reportIntervalMs);
  }

  #findOwn(): Run | undefined {
    const { identityKey } = requireChatIdentityScope();
    return this.#run?.identityKey === identityKey ? this.#run : undefined;
  }

  #read(): ImportRun | null {
    const run = this.#findOwn();
    if (!run) return readInterrupted();
    const { sourceName, control, progress, outcome } = run;
    return outcome
      ? { sourceName, state: 'ended', outcome }
      : { sourceName, state: 'running', isPaused: control.isPaused, progress };
  }
}

async function importMemory(
  source: string,
  { findMemory }: AvailableSource['strategy'],
  memory: NonNullable<ImportRequest['memory']>,
): Promise<MemoryImportResult> {
  const report = (result: string, reason?: string): void =>
    trackingService.track({
      event_type: 'settings_workspace_memory_import_result',
      source,
      overwrite: !memory.keepExisting,
      result,
      reason,
    });
  try {
    const result = await createMemoryImport(findMemory).importWorkspaceMemory(memory);
    const { copiedFiles, errors } = result;
    if (errors.length > 0) report('failure', 'MEMORY_FILE_FAILED');
    else report(copiedFiles > 0 ? 'success' : 'identical');
    return result;
  } catch (error) {
    report('failure', toImportFailure(error).code);
    throw error;
  }
}

const noCounts: ImportOutcome['counts'] = {
  projects: 0,
  chats: 0,
  subChats: 0,
  messages: 0,
  scheduledTasks: 0,
  scheduledRuns: 0,
  skill: 0,
  plugin: 0,
  connector: 0,
  memoryFile: 0,
};

function readInterrupted(): ImportRun | null {
  const sourceName = getSetting(unfinishedImport);
  if (sourceName === '') return null;
  const failure = { code: 'IMPORT_INTERRUPTED' };
  return { sourceName, state: 'ended', outcome: { counts: noCounts, issues: [], failure } };
}

let imports: DataImports | undefined;

export function getDataImports(): DataImports {
  imports ??= new DataImports();
  return imports;
}

/** Ends the import that runs, if any. */
export async function closeDataImports(): Promise<void> {
  await imports?.close();
}
