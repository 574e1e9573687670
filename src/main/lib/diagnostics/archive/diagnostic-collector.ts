import type { Dirent } from 'node:fs';
import { lstat, readdir, realpath, stat } from 'node:fs/promises';
import path from 'node:path';
import { encodeTranscriptProjectDirectory } from '#platform/agent-sdk/session/transcript-paths.ts';
import { errorCode, errorMessage } from '#shared/errors.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import {
  ArchiveContents,
  finalReportReserve,
  type PackageLimits,
  toRedactedJson,
} from './archive-contents.ts';
import {
  type FatalArtifact,
  getFatalArtifactDirectories,
  listFatalArtifacts,
  sanitizeNodeReport,
} from './crash-dumps.ts';
import {
  getHarnessLogDirectories,
  readRunIds,
  sanitizeHarnessLog,
  scanHarnessLogFiles,
} from './engine-logs.ts';
import {
  extractNetworkAttemptsFromLogContent,
  type generateNetworkDiagnosticReport,
} from './network-report.ts';
import {
  hasRegularPath,
  type ReadRule,
  readSourceFile,
  type SourceContent,
} from './source-files.ts';
import type { DiagnosticArchiveOptions } from './types.ts';
import { versionsFileName } from './versions-file.ts';

/** What the network has recorded in memory, the latest records last. */
interface NetworkRecords {
  getState: () => unknown;
  getAttempts: (count: number) => unknown[];
  getStreamEvents: (count: number) => unknown[];
  getRuntimeEvents: (count: number) => unknown[];
  getProbes: (count: number) => unknown[];
  generateReport: () => ReturnType<typeof generateNetworkDiagnosticReport>;
}

export interface DiagnosticSources {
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
  getMachineId: () => string;
  readTraceDiagnostics: (sessionId: string) => Promise<object | undefined>;
  /** Returns what the agent did in the latest turns of a conversation. */
  readTrajectory: (subChatId: string) => Promise<object[]>;
  /** Returns what the conversation's turns on workbenches have delivered. */
  readDeliveries: (subChatId: string) => Promise<readonly object[]>;
  /** Returns undefined if the collaboration runtime was never in use. */
  readCollaboration: () => object | undefined;
  /** Returns null without a device gateway identity. */
  readRemoteConnections: () => unknown[] | null;
  network: NetworkRecords;
}

export interface CollectorConfiguration extends PackageLimits {
  historicalRunLog: ReadRule;
  appRuntimeLog: ReadRule;
  updaterLog: ReadRule;
  projectSettings: ReadRule;
  extraFile: ReadRule;
  /** The number of earlier launches whose logs are taken, besides those of this one. */
  earlierRunCount: number;
  appRuntimeLogMaxFiles: number;
  recentUpdaterDayCount: number;
  updaterLogTotalMax: number;
  crashDumpMaxSize: number;
}

const megabyte = 1024 * 1024;
const logTail = { mode: 'tail', completeLines: true } as const;

/** Removing the secrets from a megabyte blocks the process for about 30 ms, so no more is taken of one file. */
const defaultConfiguration: CollectorConfiguration = {
  softPackageSize: 32 * megabyte,
  hardPackageSize: 64 * megabyte,
  historicalRunLog: { maxSize: megabyte, headSize: megabyte / 8, completeLines: true },
  appRuntimeLog: { ...logTail, maxSize: megabyte },
  updaterLog: { ...logTail, maxSize: megabyte },
  projectSettings: { mode: 'head', completeLines: true, maxSize: megabyte },
  extraFile: { ...logTail, maxSize: megabyte },
  earlierRunCount: 2,
  appRuntimeLogMaxFiles: 20,
  recentUpdaterDayCount: 3,
  updaterLogTotalMax: 4 * megabyte,
  crashDumpMaxSize: 16 * megabyte,
};

const harnessLogMax = megabyte;
const harnessRootBudget = 4 * megabyte;
const attemptLogTail: ReadRule = { ...logTail, maxSize: 2 * megabyte };
const maxAttemptLogs = 3;
const maxNetworkRecords = 200;
const maxProbes = 10;
const maxNodeReports = 3;
const mainLogName = /^main(?:[.-].*)?\.log$/i;
const appLogName = /^\d{4}-\d{2}-\d{2}\.\d+\.jsonl$/;

/** Collects what one diagnostic archive holds. What cannot be read is noted and left out. */
export class DiagnosticCollector {
  readonly contents: ArchiveContents;
  readonly #options: DiagnosticArchiveOptions;
  readonly #sources: DiagnosticSources;
  readonly #configuration: CollectorConfiguration;
  readonly #logs: string;
  readonly #workDir: string;
  readonly #runIds = new Set<string>();
  readonly #inventory: Record<string, unknown> = {};

  constructor(
    options: DiagnosticArchiveOptions & { listOnly?: boolean },
    sources: DiagnosticSources,
    configuration: Partial<CollectorConfiguration> = {},
  ) {
    this.#options = options;
    this.#sources = sources;
    this.#configuration = { ...defaultConfiguration, ...configuration };
    this.#logs = path.join(sources.userData, 'logs');
    this.#workDir = options.workDir || process.cwd();
    this.contents = new ArchiveContents(this.#configuration, options.listOnly === true);
  }

  /** Runs all steps once, the most useful content first. */
  async collect(): Promise<void> {
    await this.#collectAgentTraceDiagnostics();
    await this.#collectTrajectory();
    await this.#collectDeliveries();
    this.#collectCollaboration();
    this.#collectRemoteConnectionCoordination();
    await this.#collectNetworkDiagnostics();
    await this.#collectRootLogs();
    await this.#collectRunLogs();
    for (const { path: source, zipPath } of this.#options.includePaths ?? [])
      await this.#collectExtraPath(source, zipPath);
    await this.#collectUpdaterLogs();
    await this.#collectProjectSettings();
    await this.#collectAppLogs();
    for (const root of await this.#listHarnessLogRoots()) await this.#collectHarnessLogs(root);
    await this.#collectNodeReports();
    await this.#collectLatestCrashDump();
    this.contents.addJson('fatal-artifacts/inventory.json', this.#inventory, 'critical');
    this.#collectMetadata();
  }

  async #collectAgentTraceDiagnostics(): Promise<void> {
    const { sessionId } = this.#options;
    if (!sessionId || this.contents.isListOnly) return;
    try {
      const found = await this.#sources.readTraceDiagnostics(sessionId);
      const zipPath = 'session/agent-trace-diagnostics.json';
      const content = found && toRedactedJson(found, true);
      if (content)
        this.contents.addContent(zipPath, content, 'critical', 'agent trace package budget');
    } catch {
      this.contents.errors.push('Agent trace diagnostics unavailable for selected session');
    }
  }

  async #collectTrajectory(): Promise<void> {
    const { localConversation } = this.#options;
    if (!localConversation || this.contents.isListOnly) return;
    try {
      const turns = await this.#sources.readTrajectory(localConversation.subChatId);
      if (turns.length > 0) this.contents.addJson('session/agent-trajectory.json', turns);
    } catch (error) {
      this.#noteError('read the agent trajectory', error);
    }
  }

  async #collectDeliveries(): Promise<void> {
    const { localConversation } = this.#options;
    if (!localConversation || this.contents.isListOnly) return;
    try {
      const deliveries = await this.#sources.readDeliveries(localConversation.subChatId);
      if (deliveries.length > 0)
        this.contents.addJson('session/workbench-deliveries.json', deliveries);
    } catch (error) {
      this.#noteError('read the workbench deliveries', error);
    }
  }

  #collectCollaboration(): void {
    const snapshot = this.#sources.readCollaboration();
    if (snapshot) this.contents.addJson('collaboration/runtime.json', snapshot);
  }

  #collectRemoteConnectionCoordination(): void {
    const read = (): object => {
      try {
        const targets = this.#sources.readRemoteConnections();
        return targets
          ? { available: true, targets }
          : { available: false, code: 'NO_GATEWAY_IDENTITY' };
      } catch {
        return { available: false, code: 'DIAGNOSTICS_UNAVAILABLE' };
      }
    };
    const zipPath = 'collaboration/remote-connection-coordination.json';
    this.contents.addJson(zipPath, { schemaVersion: 1, ...read() }, 'critical');
  }

  async #collectNetworkDiagnostics(): Promise<void> {
    if (this.contents.isListOnly) return;
    const { network } = this.#sources;
    const { contents } = this;
    contents.addJson('network/network-state.json', network.getState());
    // The log also has the attempts that are no longer in memory, but only failures by default.
    const logged = await this.#collectRecentNetworkAttemptsFromLogs(maxNetworkRecords);
    const attempts = new Map<string, unknown>();
    for (const attempt of [...logged, ...network.getAttempts(maxNetworkRecords)])
      attempts.set(JSON.stringify(attempt), attempt);
    const latest = [...attempts.values()].slice(-maxNetworkRecords);
    contents.addJsonLines('network/recent-attempts.jsonl', latest);
    const streams = network.getStreamEvents(maxNetworkRecords);
    contents.addJsonLines('network/recent-streams.jsonl', streams);
    const events = network.getRuntimeEvents(maxNetworkRecords);
    contents.addJsonLines('network/recent-runtime-events.jsonl', events);
    contents.addJson('network/probe-results.json', network.getProbes(maxProbes));
    try {
      const report = await network.generateReport();
      contents.addJson('network/env-summary.json', report.envSummary);
      contents.addJson('network/region-cache.json', report.regionCache);
      contents.addJson('network/dns-cache-summary.json', report.dnsCacheSummary);
      contents.addJson('network/route-table.json', report.routeTable);
    } catch (error) {
      contents.errors.push(`collect network diagnostic report: ${errorMessage(error)}`);
    }
  }

  /** Reads the latest requests that the logs of this launch record, the latest last. */
  async #collectRecentNetworkAttemptsFromLogs(max: number): Promise<Record<string, unknown>[]> {
    const { launchId } = this.#sources;
    if (!launchId) return [];
    const files = await this.#listFiles(path.join(this.#logs, launchId));
    const logs = files.filter(({ name }) => mainLogName.test(name)).slice(0, maxAttemptLogs);
    const attempts: Record<string, unknown>[] = [];
    for (const { file } of logs.toReversed()) {
      try {
        const { content } = await readSourceFile(file, attemptLogTail);
        attempts.push(...extractNetworkAttemptsFromLogContent(content.toString(), max));
      } catch (error) {
        this.contents.errors.push(`collect network attempts from ${file}: ${errorMessage(error)}`);
      }
    }
    return attempts.slice(-max);
  }

  async #collectRootLogs(): Promise<void> {
    const rule = this.#configuration.historicalRunLog;
    for (const sourcePath of [path.join(this.#logs, 'main.log'), ...this.#sources.userDataLogs]) {
      const zipPath = `devizovev/root/${path.basename(sourcePath)}`;
      await this.contents.addFile({ sourcePath, zipPath, rule, priority: 'standard' });
    }
    const sourcePath = path.join(this.#sources.userData, versionsFileName);
    await this.contents.addFile({
      sourcePath,
      zipPath: versionsFileName,
      rule,
      priority: 'standard',
    });
  }

  /** Adds the logs of this launch and of the ones before it, in which the trouble may have begun. */
  async #collectRunLogs(): Promise<void> {
    const { launchId } = this.#sources;
    // The names begin with the time of the launch.
    const earlier = (await this.#listDirectories(this.#logs))
      .map(({ name }) => name)
      .filter((name) => /^\d{4}-\d{2}-\d{2}T/.test(name) && name !== launchId)
      .toSorted()
      .toReversed()
      .slice(0, this.#configuration.earlierRunCount);
    for (const run of launchId ? [launchId, ...earlier] : earlier) {
      const root = path.join(this.#logs, run);
      for (const { file, name } of await this.#listFiles(root)) {
        if (!name.endsWith('.log')) continue;
        await this.contents.addFile({
          sourcePath: file,
          zipPath: toZipPath('devizovev/runs', run, path.relative(root, file)),
          rule: this.#configuration.historicalRunLog,
          priority: 'standard',
          root,
        });
      }
    }
  }

  async #collectExtraPath(source: string, zipPath: string): Promise<void> {
    const rule = this.#configuration.extraFile;
    try {
      const found = await stat(source);
      if (!found.isDirectory()) {
        await this.contents.addFile({ sourcePath: source, zipPath, rule, priority: 'standard' });
        return;
      }
    } catch (error) {
      this.#noteError(`stat ${source}`, error);
      return;
    }
    for (const { file } of await this.#listFiles(source)) {
      await this.contents.addFile({
        sourcePath: file,
        zipPath: toZipPath(zipPath, path.relative(source, file)),
        rule,
        priority: 'standard',
        root: source,
      });
    }
  }

  async #collectUpdaterLogs(): Promise<void> {
    const { recentUpdaterDayCount, updaterLogTotalMax, updaterLog } = this.#configuration;
    const updater = path.join(this.#logs, 'updater');
    const days = (await this.#listDirectories(updater))
      .filter(({ name }) => !name.startsWith('.'))
      .slice(0, recentUpdaterDayCount);
    let budget = updaterLogTotalMax;
    for (const { name } of days) {
      for (const log of ['launcher.log', 'install.log']) {
        if (budget <= 0) return;
        const size = this.contents.rawSize;
        await this.contents.addFile({
          sourcePath: path.join(updater, name, log),
          zipPath: `devizovev/updater/${name}/${log}`,
          rule: { ...updaterLog, maxSize: Math.min(updaterLog.maxSize, budget) },
          priority: 'standard',
          root: updater,
        });
        budget -= this.contents.rawSize - size;
      }
    }
  }

  /** A project may come from anybody, so its settings count only if no link leads out of it. */
  async #collectProjectSettings(): Promise<void> {
    const projects = new Set([this.#workDir, this.#options.originalWorkDir || this.#workDir]);
    for (const root of projects) {
      for (const kind of ['settings', 'settings.local']) {
        await this.contents.addFile({
          sourcePath: path.join(root, '.dovri', `${kind}.json`),
          zipPath: `config/project-${kind}.json`,
          rule: this.#configuration.projectSettings,
          priority: 'optional',
          root,
          sanitize: redactSettings,
        });
      }
    }
  }

  async #collectAppLogs(): Promise<void> {
    const { appData: root } = this.#sources;
    if (root === undefined) return;
    const logs: { app: string; name: string; modifiedAt: number }[] = [];
    for (const { name: app } of await this.#listDirectories(root)) {
      const directory = path.join(root, app, 'logs');
      try {
        if (!(await lstat(directory)).isDirectory()) continue;
        for (const name of await readdir(directory)) {
          if (!appLogName.test(name)) continue;
          const file = path.join(directory, name);
          const found = await lstat(file).catch((error: unknown) =>
            this.#noteError(`stat app log ${file}`, error),
          );
          if (found?.isFile()) logs.push({ app, name, modifiedAt: found.mtimeMs });
        }
      } catch (error) {
        this.#noteError(`stat app logs ${directory}`, error);
      }
    }
    const latest = logs.toSorted((a, b) => b.modifiedAt - a.modifiedAt);
    for (const { app, name } of latest.slice(0, this.#configuration.appRuntimeLogMaxFiles)) {
      await this.contents.addFile({
        sourcePath: path.join(root, app, 'logs', name),
        zipPath: `nuvikwork/apps/${app}/${name}`,
        rule: this.#configuration.appRuntimeLog,
        priority: 'optional',
        root,
      });
    }
  }

  async #listHarnessLogRoots(): Promise<string[]> {
    const directories = getHarnessLogDirectories(this.#sources.agentHome);
    const roots = directories.map((root) => realpath(root).catch(() => ''));
    return [...new Set(await Promise.all(roots))].filter(Boolean);
  }

  async #collectHarnessLogs(root: string): Promise<void> {
    const { contents } = this;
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
              for (const id of readRunIds(log.toString())) this.#runIds.add(id);
              return log;
            },
          });
        }
      } catch (error) {
        this.#noteError(`collect harness log ${sourcePath}`, error);
      }
    }
  }

  async #collectNodeReports(): Promise<void> {
    const { nodeReports } = getFatalArtifactDirectories(this.#sources.userData);
    const reports = await this.#listFatalArtifacts(nodeReports, '.json');
    this.#inventory.node_reports = reports.map(describeArtifact);
    for (const { name, fullPath } of reports.slice(0, maxNodeReports)) {
      const zipPath = `fatal-artifacts/node-reports/${name}`;
      await this.contents.addFile({
        sourcePath: fullPath,
        zipPath,
        rule: { maxSize: 0 },
        priority: 'optional',
        sanitize: ({ content }) => {
          const report = sanitizeNodeReport(content);
          return report && toRedactedJson(report);
        },
      });
    }
  }

  /** Adds the latest crash dump whole or not at all, if the other content has left enough space. */
  async #collectLatestCrashDump(): Promise<void> {
    const { crashDumps } = getFatalArtifactDirectories(this.#sources.userData);
    const dumps = await this.#listFatalArtifacts(crashDumps, '.dmp');
    this.#inventory.crash_dumps = dumps.map(describeArtifact);
    const [dump] = dumps;
    this.#inventory.crash_dump_attachment = dump
      ? await this.#attachCrashDump(dump)
      : { status: 'missing', reason: 'no archived crash dump' };
  }

  async #attachCrashDump({ name, fullPath, size }: FatalArtifact): Promise<object> {
    const { softPackageSize, hardPackageSize, crashDumpMaxSize } = this.#configuration;
    const { rawSize } = this.contents;
    const left = Math.max(0, hardPackageSize - rawSize - finalReportReserve);
    const budget = Math.min(crashDumpMaxSize, rawSize >= softPackageSize ? 0 : left);
    const zipPath = `fatal-artifacts/crash-dumps/${name}`;
    const facts = { name, path: zipPath, size_bytes: size, max_size_bytes: crashDumpMaxSize };
    let reason = size > budget ? 'too large for the package' : undefined;
    if (!this.#options.withCrashDump) reason = 'not wanted by the user';
    if (!reason) {
      const errorCount = this.contents.errors.length;
      await this.contents.addFile({
        sourcePath: fullPath,
        zipPath,
        rule: { maxSize: 0 },
        priority: 'standard',
        sanitize: ({ content }) => content,
      });
      reason = this.contents.errors.slice(errorCount)[0];
    }
    return reason ? { status: 'skipped', ...facts, reason } : { status: 'included', ...facts };
  }

  #collectMetadata(): void {
    const { contents } = this;
    const { sessionId, originalWorkDir, localConversation, taskDiagnostics } = this.#options;
    const { softPackageSize, hardPackageSize } = this.#configuration;
    contents.addJson(
      'metadata.json',
      {
        collected_at: new Date().toISOString(),
        work_dir: this.#workDir,
        original_work_dir: originalWorkDir || this.#workDir,
        project_id: encodeTranscriptProjectDirectory(this.#workDir),
        session_id: sessionId || null,
        chat_id: localConversation?.chatId ?? null,
        sub_chat_id: localConversation?.subChatId ?? null,
        devizovev_session_id: this.#sources.launchId,
        included_run_ids: [...this.#runIds],
        package_limits: { soft_size_bytes: softPackageSize, hard_size_bytes: hardPackageSize },
        raw_size_bytes: contents.rawSize,
        total_files: contents.entries.size + 1,
        errors: contents.errors,
        machine_id: this.#readMachineId(),
        ...(taskDiagnostics && { task: taskDiagnostics }),
      },
      'critical',
    );
  }

  #readMachineId(): string {
    try {
      return this.#sources.getMachineId() || 'unknown';
    } catch {
      return 'unknown';
    }
  }

  /** Lists the directories in a directory, the last modified first. Links do not count. */
  async #listDirectories(parent: string): Promise<{ name: string }[]> {
    const entries = await this.#readDirectory(parent);
    const directories = await Promise.all(
      entries
        .filter((entry) => entry.isDirectory())
        .map(async ({ name }) => {
          const found = await lstat(path.join(parent, name)).catch(() => undefined);
          return { name, modifiedAt: found?.mtimeMs ?? 0 };
        }),
    );
    return directories.toSorted((a, b) => b.modifiedAt - a.modifiedAt);
  }

  /** Lists all files below a directory, the last modified first. */
  async #listFiles(root: string): Promise<{ file: string; name: string; modifiedAt: number }[]> {
    const files: { file: string; name: string; modifiedAt: number }[] = [];
    const visit = async (directory: string): Promise<void> => {
      for (const entry of await this.#readDirectory(directory)) {
        const file = path.join(directory, entry.name);
        if (entry.isDirectory()) await visit(file);
        else {
          const found = await lstat(file).catch(() => undefined);
          files.push({ file, name: entry.name, modifiedAt: found?.mtimeMs ?? 0 });
        }
      }
    };
    await visit(root);
    return files.toSorted((a, b) => b.modifiedAt - a.modifiedAt);
  }

  async #readDirectory(directory: string): Promise<Dirent[]> {
    try {
      return await readdir(directory, { withFileTypes: true });
    } catch (error) {
      this.#noteError(`stat ${directory}`, error);
      return [];
    }
  }

  async #listFatalArtifacts(directory: string, extension: string): Promise<FatalArtifact[]> {
    try {
      return await listFatalArtifacts(directory, extension);
    } catch (error) {
      this.#noteError(`stat ${directory}`, error);
      return [];
    }
  }

  /** Notes a failure, but not that something is missing. */
  #noteError(what: string, error: unknown): undefined {
    if (errorCode(error) !== 'ENOENT') this.contents.errors.push(`${what}: ${errorMessage(error)}`);
  }
}

/** Without their structure, nothing tells the values of an environment from the other settings. */
function redactSettings({ content }: SourceContent): Buffer<ArrayBuffer> | undefined {
  const settings = parseJson(content.toString());
  return isRecord(settings) ? toRedactedJson(settings) : undefined;
}

function describeArtifact({ name, size, modifiedAt }: FatalArtifact): object {
  return { name, size_bytes: size, modified_at: new Date(modifiedAt).toISOString() };
}

function toZipPath(...parts: string[]): string {
  return parts.join('/').replaceAll('\\', '/');
}
