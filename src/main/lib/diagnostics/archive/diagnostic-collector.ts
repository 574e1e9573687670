import { stat } from 'node:fs/promises';
import path from 'node:path';
import { encodeTranscriptProjectDirectory } from '#platform/agent-sdk/session/transcript-paths.ts';
import { errorMessage } from '#shared/errors.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import { ArchiveContents, toRedactedJson } from './archive-contents.ts';
import { type CollectorConfiguration, defaultConfiguration } from './collector-configuration.ts';
import { FatalArtifactCollector } from './fatal-artifacts.ts';
import { LogCollector, type LogSources } from './log-collector.ts';
import type { generateNetworkDiagnosticReport } from './network-report.ts';
import { SourceDirectories, toZipPath } from './source-directories.ts';
import type { SourceContent } from './source-files.ts';
import type { DiagnosticArchiveOptions } from './types.ts';

/** What the network has recorded in memory, the latest records last. */
interface NetworkRecords {
  getState: () => unknown;
  getAttempts: (count: number) => unknown[];
  getStreamEvents: (count: number) => unknown[];
  getRuntimeEvents: (count: number) => unknown[];
  getProbes: (count: number) => unknown[];
  generateReport: () => ReturnType<typeof generateNetworkDiagnosticReport>;
}

export interface DiagnosticSources extends LogSources {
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

const maxNetworkRecords = 200;
const maxProbes = 10;

/** Collects what one diagnostic archive holds. What cannot be read is noted and left out. */
export class DiagnosticCollector {
  readonly contents: ArchiveContents;
  readonly #options: DiagnosticArchiveOptions;
  readonly #sources: DiagnosticSources;
  readonly #configuration: CollectorConfiguration;
  readonly #directories: SourceDirectories;
  readonly #logs: LogCollector;
  readonly #workDir: string;

  constructor(
    options: DiagnosticArchiveOptions & { listOnly?: boolean },
    sources: DiagnosticSources,
    configuration: Partial<CollectorConfiguration> = {},
  ) {
    this.#options = options;
    this.#sources = sources;
    this.#configuration = { ...defaultConfiguration, ...configuration };
    this.#workDir = options.workDir || process.cwd();
    this.contents = new ArchiveContents(this.#configuration, options.listOnly === true);
    this.#directories = new SourceDirectories(this.contents.errors);
    this.#logs = new LogCollector(this.contents, this.#directories, sources, this.#configuration);
  }

  /** Runs all steps once, the most useful content first. */
  async collect(): Promise<void> {
    await this.#collectAgentTraceDiagnostics();
    await this.#collectTrajectory();
    await this.#collectDeliveries();
    this.#collectCollaboration();
    this.#collectRemoteConnectionCoordination();
    await this.#collectNetworkDiagnostics();
    await this.#logs.collectRootLogs();
    await this.#logs.collectRunLogs();
    for (const { path: source, zipPath } of this.#options.includePaths ?? [])
      await this.#collectExtraPath(source, zipPath);
    await this.#logs.collectUpdaterLogs();
    await this.#collectProjectSettings();
    await this.#logs.collectAppLogs();
    await this.#logs.collectEngineLogs();
    const { withCrashDump } = this.#options;
    await new FatalArtifactCollector(this.contents, this.#directories, {
      userData: this.#sources.userData,
      configuration: this.#configuration,
      withCrashDump,
    }).collect();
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
      this.#directories.noteError('read the agent trajectory', error);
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
      this.#directories.noteError('read the workbench deliveries', error);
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
    const logged = await this.#logs.readNetworkAttempts(maxNetworkRecords);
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

  async #collectExtraPath(source: string, zipPath: string): Promise<void> {
    const rule = this.#configuration.extraFile;
    try {
      const found = await stat(source);
      if (!found.isDirectory()) {
        await this.contents.addFile({ sourcePath: source, zipPath, rule, priority: 'standard' });
        return;
      }
    } catch (error) {
      this.#directories.noteError(`stat ${source}`, error);
      return;
    }
    for (const { file } of await this.#directories.listFiles(source)) {
      await this.contents.addFile({
        sourcePath: file,
        zipPath: toZipPath(zipPath, path.relative(source, file)),
        rule,
        priority: 'standard',
        root: source,
      });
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
        included_run_ids: [...this.#logs.runIds],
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
}

/** Without their structure, nothing tells the values of an environment from the other settings. */
function redactSettings({ content }: SourceContent): Buffer<ArrayBuffer> | undefined {
  const settings = parseJson(content.toString());
  return isRecord(settings) ? toRedactedJson(settings) : undefined;
}
