import { type ArchiveContents, finalReportReserve, toRedactedJson } from './archive-contents.ts';
import type { CollectorConfiguration } from './collector-configuration.ts';
import {
  type FatalArtifact,
  getFatalArtifactDirectories,
  listFatalArtifacts,
  sanitizeNodeReport,
} from './crash-dumps.ts';
import type { SourceDirectories } from './source-directories.ts';

const maxNodeReports = 3;

interface Options {
  userData: string;
  configuration: CollectorConfiguration;
  /** Dumps hold memory, so the user has to want them. */
  withCrashDump?: boolean;
}

/** Adds what crashes have left behind to an archive, and an inventory of it. */
export class FatalArtifactCollector {
  readonly #contents: ArchiveContents;
  readonly #directories: SourceDirectories;
  readonly #options: Options;
  readonly #inventory: Record<string, unknown> = {};

  constructor(contents: ArchiveContents, directories: SourceDirectories, options: Options) {
    this.#contents = contents;
    this.#directories = directories;
    this.#options = options;
  }

  async collect(): Promise<void> {
    await this.#addNodeReports();
    await this.#addLatestCrashDump();
    this.#contents.addJson('fatal-artifacts/inventory.json', this.#inventory, 'critical');
  }

  async #addNodeReports(): Promise<void> {
    const { nodeReports } = getFatalArtifactDirectories(this.#options.userData);
    const reports = await this.#listFatalArtifacts(nodeReports, '.json');
    this.#inventory.node_reports = reports.map(describeArtifact);
    for (const { name, fullPath } of reports.slice(0, maxNodeReports)) {
      const zipPath = `fatal-artifacts/node-reports/${name}`;
      await this.#contents.addFile({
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
  async #addLatestCrashDump(): Promise<void> {
    const { crashDumps } = getFatalArtifactDirectories(this.#options.userData);
    const dumps = await this.#listFatalArtifacts(crashDumps, '.dmp');
    this.#inventory.crash_dumps = dumps.map(describeArtifact);
    const [dump] = dumps;
    this.#inventory.crash_dump_attachment = dump
      ? await this.#attachCrashDump(dump)
      : { status: 'missing', reason: 'no archived crash dump' };
  }

  async #attachCrashDump({ name, fullPath, size }: FatalArtifact): Promise<object> {
    const { softPackageSize, hardPackageSize, crashDumpMaxSize } = this.#options.configuration;
    const { rawSize } = this.#contents;
    const left = Math.max(0, hardPackageSize - rawSize - finalReportReserve);
    const budget = Math.min(crashDumpMaxSize, rawSize >= softPackageSize ? 0 : left);
    const zipPath = `fatal-artifacts/crash-dumps/${name}`;
    const facts = { name, path: zipPath, size_bytes: size, max_size_bytes: crashDumpMaxSize };
    let reason = size > budget ? 'too large for the package' : undefined;
    if (!this.#options.withCrashDump) reason = 'not wanted by the user';
    if (!reason) {
      const errorCount = this.#contents.errors.length;
      await this.#contents.addFile({
        sourcePath: fullPath,
        zipPath,
        rule: { maxSize: 0 },
        priority: 'standard',
        sanitize: ({ content }) => content,
      });
      reason = this.#contents.errors.slice(errorCount)[0];
    }
    return reason ? { status: 'skipped', ...facts, reason } : { status: 'included', ...facts };
  }

  async #listFatalArtifacts(directory: string, extension: string): Promise<FatalArtifact[]> {
    try {
      return await listFatalArtifacts(directory, extension);
    } catch (error) {
      this.#directories.noteError(`stat ${directory}`, error);
      return [];
    }
  }
}

function describeArtifact({ name, size, modifiedAt }: FatalArtifact): object {
  return { name, size_bytes: size, modified_at: new Date(modifiedAt).toISOString() };
}
