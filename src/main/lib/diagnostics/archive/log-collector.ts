import { lstat, readdir, realpath } from 'node:fs/promises';
import path from 'node:path';
import { errorMessage } from '#shared/errors.ts';
import type { ArchiveContents } from './archive-contents.ts';
import { type CollectorConfiguration, logTail, megabyte } from './collector-configuration.ts';
import {
  getHarnessLogDirectories,
  readRunIds,
  sanitizeHarnessLog,
  scanHarnessLogFiles,
} from './engine-logs.ts';
import { extractNetworkAttemptsFromLogContent } from './network-report.ts';
import { type SourceDirectories, toZipPath } from './source-directories.ts';
import { hasRegularPath, type ReadRule, readSourceFile } from './source-files.ts';
import { versionsFileName } from './versions-file.ts';

const harnessLogMax = megabyte;
const harnessRootBudget = 4 * megabyte;
const attemptLogTail: ReadRule = { ...logTail, maxSize: 2 * megabyte };
const maxAttemptLogs = 3;
const mainLogName = /^main(?:[.-].*)?\.log$/i;
const appLogName = /^\d{4}-\d{2}-\d{2}\.\d+\.jsonl$/;

export interface LogSources {
  userData: string;
  agentHome: string;
  /** The data of the user's applications, undefined if nobody is signed in. */
  appData: string | undefined;
  /** Returns whether a task is the user's, since all accounts share the engines' files. */
  isOwnTask: (chatId: string) => boolean;
  /** The log directory of this launch has this name. It may be empty. */
  launchId: string;
  /** The logs that start-up writes before the others can be written. */
  userDataLogs: readonly string[];
}

/** Adds the logs of the application, its updater, its engines and its apps to an archive. */
export class LogCollector {
  /** The runs of engines that the collected logs name. */
  readonly runIds = new Set<string>();
  readonly #contents: ArchiveContents;
  readonly #directories: SourceDirectories;
  readonly #sources: LogSources;
  readonly #configuration: CollectorConfiguration;
  readonly #logs: string;

  constructor(
    contents: ArchiveContents,
    directories: SourceDirectories,
    sources: LogSources,
    configuration: CollectorConfiguration,
  ) {
    this.#contents = contents;
    this.#directories = directories;
    this.#sources = sources;
    this.#configuration = configuration;
    this.#logs = path.join(sources.userData, 'logs');
  }

  async collectRootLogs(): Promise<void> {
    const rule = this.#configuration.historicalRunLog;
    for (const sourcePath of [path.join(this.#logs, 'main.log'), ...this.#sources.userDataLogs]) {
      const zipPath = `devizovev/root/${path.basename(sourcePath)}`;
      await this.#contents.addFile({ sourcePath, zipPath, rule, priority: 'standard' });
    }
    const sourcePath = path.join(this.#sources.userData, versionsFileName);
    await this.#contents.addFile({
      sourcePath,
      zipPath: versionsFileName,
      rule,
      priority: 'standard',
    });
  }

  /** Adds the logs of this launch and of the ones before it, in which the trouble may have begun. */
  async collectRunLogs(): Promise<void> {
    const { launchId } = this.#sources;
    // The names begin with the time of the launch.
    const earlier = (await this.#directories.listDirectories(this.#logs))
      .map(({ name }) => name)
      .filter((name) => /^\d{4}-\d{2}-\d{2}T/.test(name) && name !== launchId)
      .toSorted()
      .toReversed()
      .slice(0, this.#configuration.earlierRunCount);
    for (const run of launchId ? [launchId, ...earlier] : earlier) {
      const root = path.join(this.#logs, run);
      for (const { file, name } of await this.#directories.listFiles(root)) {
        if (!name.endsWith('.log')) continue;
        await this.#contents.addFile({
          sourcePath: file,
          zipPath: toZipPath('devizovev/runs', run, path.relative(root, file)),
          rule: this.#configuration.historicalRunLog,
          priority: 'standard',
          root,
        });
      }
    }
  }

  async collectUpdaterLogs(): Promise<void> {
    const { recentUpdaterDayCount, updaterLogTotalMax, updaterLog } = this.#configuration;
    const updater = path.join(this.#logs, 'updater');
    const days = (await this.#directories.listDirectories(updater))
      .filter(({ name }) => !name.startsWith('.'))
      .slice(0, recentUpdaterDayCount);
    let budget = updaterLogTotalMax;
    for (const { name } of days) {
      for (const log of ['launcher.log', 'install.log']) {
        if (budget <= 0) return;
        const size = this.#contents.rawSize;
        await this.#contents.addFile({
          sourcePath: path.join(updater, name, log),
          zipPath: `devizovev/updater/${name}/${log}`,
          rule: { ...updaterLog, maxSize: Math.min(updaterLog.maxSize, budget) },
          priority: 'standard',
          root: updater,
        });
        budget -= this.#contents.rawSize - size;
      }
    }
  }

  async collectAppLogs(): Promise<void> {
    const { appData: root } = this.#sources;
    if (root === undefined) return;
    const logs: { app: string; name: string; modifiedAt: number }[] = [];
    for (const { name: app } of await this.#directories.listDirectories(root)) {
      const directory = path.join(root, app, 'logs');
      try {
        if (!(await lstat(directory)).isDirectory()) continue;
        for (const name of await readdir(directory)) {
          if (!appLogName.test(name)) continue;
          const file = path.join(directory, name);
          const found = await lstat(file).catch((error: unknown) =>
            this.#directories.noteError(`stat app log ${file}`, error),
          );
          if (found?.isFile()) logs.push({ app, name, modifiedAt: found.mtimeMs });
        }
      } catch (error) {
        this.#directories.noteError(`stat app logs ${directory}`, error);
      }
    }
    const latest = logs.toSorted((a, b) => b.modifiedAt - a.modifiedAt);
    for (const { app, name } of latest.slice(0, this.#configuration.appRuntimeLogMaxFiles)) {
      await this.#contents.addFile({
        sourcePath: path.join(root, app, 'logs', name),
        zipPath: `nuvikwork/apps/${app}/${name}`,
        rule: this.#configuration.appRuntimeLog,
        priority: 'optional',
        root,
      });
    }
  }

  async #listEngineLogRoots(): Promise<string[]> {
    const directories = getHarnessLogDirectories(this.#sources.agentHome);
    const roots = directories.map((root) => realpath(root).catch(() => ''));
    return [...new Set(await Promise.all(roots))].filter(Boolean);
  }

  async collectEngineLogs(): Promise<void> {
    for (const root of await this.#listEngineLogRoots()) await this.#collectEngineLogs(root);
  }

  async #collectEngineLogs(root: string): Promise<void> {
    const contents = this.#contents;
    let budget = harnessRootBudget;
    const files = await scanHarnessLogFiles(root, (message) => contents.errors.push(message));
    for (const { zipPath, sourcePath, size } of files) {
      const [folder, chatId = ''] = path.relative(root, sourcePath).split(path.sep);
      if (folder === 'config' && !this.#sources.isOwnTask(chatId)) continue;
      try {
        if (budget <= 0) contents.reportSkipped(zipPath, size, 'harness log byte budget');
        else if (!(await hasRegularPath(root, sourcePath)))
          contents.reportSkipped(zipPath, size, 'harness log symbolic link');
        else {
          const maxSize = Math.min(harnessLogMax, budget);
          budget -= Math.min(size, maxSize);
          await contents.addFile({
            sourcePath,
            zipPath,
            rule: { ...logTail, maxSize },
            priority: 'optional',
            root,
            sanitize: ({ content }) => {
              const log = sanitizeHarnessLog(content);
              for (const id of readRunIds(log.toString())) this.runIds.add(id);
              return log;
            },
          });
        }
      } catch (error) {
        this.#directories.noteError(`collect harness log ${sourcePath}`, error);
      }
    }
  }

  /** Reads the latest requests that the logs of this launch record, the latest last. */
  async readNetworkAttempts(max: number): Promise<Record<string, unknown>[]> {
    const { launchId } = this.#sources;
    if (!launchId) return [];
    const files = await this.#directories.listFiles(path.join(this.#logs, launchId));
    const logs = files.filter(({ name }) => mainLogName.test(name)).slice(0, maxAttemptLogs);
    const attempts: Record<string, unknown>[] = [];
    for (const { file } of logs.toReversed()) {
      try {
        const { content } = await readSourceFile(file, attemptLogTail);
        attempts.push(...extractNetworkAttemptsFromLogContent(content.toString(), max));
      } catch (error) {
        this.#contents.errors.push(`collect network attempts from ${file}: ${errorMessage(error)}`);
      }
    }
    return attempts.slice(-max);
  }
}
