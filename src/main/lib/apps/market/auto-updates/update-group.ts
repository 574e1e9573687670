import { lstat, mkdir, readdir, readFile, rm } from 'node:fs/promises';
import path from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import * as z from 'zod';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { describeAppAccess, findNewAccess } from '#shared/apps/access.ts';
import { compareRuntimeVersions } from '#shared/apps/versions.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { withDeadline } from '#shared/async/deadline.ts';
import { CodedError } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';
import type { PackageInspection } from '../../packages/inspect.ts';
import { describeInstalledAccess } from '../../packages/management/installed-access.ts';
import { readStableFile } from '../../packages/management/local-archives.ts';
import type { OriginVerification } from '../../packages/signatures/origin-verification.ts';
import type { InstallCandidate } from '../../packages/store/install-package.ts';
import {
  type AppAutoUpdater,
  AutoUpdateDecisionError,
  type CapturedContext,
  classifyAutoUpdateFailure,
  isSameVersion,
  isSelected,
  type RunScope,
  type UpdateBaseline,
} from './auto-updater.ts';

const baselineSchema = z.object({
  appId: z.string(),
  installationId: z.string(),
  operationId: z.string(),
  version: z.string(),
  archiveSha256: z.string(),
});

const candidateSchema = z.object({
  baseline: baselineSchema,
  release: z.object({
    releaseId: z.string().optional(),
    version: z.string(),
    archiveSha256: z.string(),
    sizeBytes: z.number(),
    nkappRawMeta: z.record(z.string(), z.unknown()),
  }),
  sourceId: z.string(),
  downloadedAt: z.number(),
});

/** A downloaded update that waits for the next start of the application. */
type UpdateCandidate = z.infer<typeof candidateSchema>;

/** Where the updates of an identity's applications go. */
export interface AutoUpdateTarget<Result> {
  /** Holds the downloaded updates. */
  readonly directory: string;
  /** Replaces an installed version. No application runs yet. */
  readonly install: (
    archivePath: string,
    options: {
      readonly expectedInstallation: UpdateBaseline;
      readonly expectedArchiveSha256: string;
      readonly originVerification: OriginVerification;
      readonly beforeCommit: (candidate: InstallCandidate) => Promise<void>;
      /** Runs last before the new version becomes the current one. */
      readonly assertCurrent: () => void;
    },
  ) => Promise<Result>;
}

interface GroupDeps {
  readonly updater: AppAutoUpdater;
  /** Finds out who has signed a package. */
  readonly verifyOrigin: (archivePath: string, signal: AbortSignal) => Promise<OriginVerification>;
  readonly readInstalled: () => readonly UpdateBaseline[];
  readonly now?: () => number;
  readonly random?: () => number;
}

/**
 * Downloads updates in the background, and installs them when the application starts the next time. Users never lose what
 * they are doing in an application to its update.
 */
export class AppUpdateGroup {
  readonly #deps: GroupDeps;
  readonly #now: () => number;

  constructor(deps: GroupDeps) {
    this.#deps = deps;
    this.#now = deps.now ?? Date.now;
  }

  /** Looks for updates from now on, until disposed. */
  bind({ directory }: Pick<AutoUpdateTarget<unknown>, 'directory'>): Dispose {
    const { updater, random = Math.random } = this.#deps;
    const { initialDelayMs, intervalMs } = updater.limits;
    let timer: NodeJS.Timeout;
    let isBound = true;
    const schedule = (delay: number): void => {
      // Not all devices ask the source at the same time.
      timer = setTimeout(() => void run(), delay * (1 + random() / 10)).unref();
    };
    const run = async (): Promise<void> => {
      await this.download(directory);
      if (isBound) schedule(intervalMs);
    };
    schedule(initialDelayMs);
    return () => {
      isBound = false;
      clearTimeout(timer);
      updater.advanceEpoch();
    };
  }

  /** Downloads the updates of the installed applications. */
  download(directory: string): Promise<void> {
    const { updater, readInstalled } = this.#deps;
    return updater.run('periodic', async (scope) => {
      await removeOldFiles(directory, this.#now() - updater.limits.candidateTtlMs);
      const context = updater.captureContext();
      if (!context) return;
      const apps = readInstalled().filter((app) => isSelected(context.policy, app));
      for (const app of apps.slice(0, updater.limits.maxAppsPerRun)) {
        try {
          await this.#downloadUpdate(directory, context, app, scope);
        } catch (error) {
          updater.log('app-failed', { appId: app.appId, ...classifyAutoUpdateFailure(error) });
        }
      }
    });
  }

  async #downloadUpdate(
    directory: string,
    context: CapturedContext,
    app: UpdateBaseline,
    { signal, epoch }: RunScope,
  ): Promise<void> {
    const { updater } = this.#deps;
    const { appId } = app;
    const assertCurrent = (): void => updater.assertCurrent(context, app, epoch);
    assertCurrent();
    const offered = await withDeadline(
      updater.limits.operationTimeoutMs,
      (limit) => updater.query(context, app, limit),
      { signal },
    );
    if (!offered) return;
    const release = updater.stableRelease(offered, app);
    const known = await readCandidate(directory, appId);
    if (
      known?.release.archiveSha256 === release.archiveSha256 &&
      isSameVersion(known.baseline, app)
    ) {
      return;
    }
    assertCurrent();
    const archive = await context.downloader.download(appId, release, { signal });
    assertCurrent();
    const { installationId, operationId, version, archiveSha256 } = app;
    const candidate: UpdateCandidate = {
      baseline: { appId, installationId, operationId, version, archiveSha256 },
      release,
      sourceId: context.sourceId ?? '',
      downloadedAt: this.#now(),
    };
    await mkdir(directory, { recursive: true, mode: 0o700 });
    // A candidate counts only with its description, which is written last.
    await removeCandidate(directory, appId);
    await writeFileAtomic(archiveOf(directory, appId), archive);
    await writeFileAtomic(descriptionOf(directory, appId), JSON.stringify(candidate));
    updater.log('downloaded', { appId, version: release.version });
  }

  /** Installs the downloaded updates, as far as the time allows. Returns the results of the installations. */
  async applyStartupUpdates<Result>(
    target: AutoUpdateTarget<Result>,
    deadline: number,
  ): Promise<Result[]> {
    const { updater } = this.#deps;
    const results: Result[] = [];
    const candidates = await listCandidates(target.directory);
    if (candidates.length === 0) return results;
    const apply = async (scope: RunScope): Promise<void> => {
      const context = updater.captureContext();
      if (!context) return;
      for (const candidate of candidates) {
        // Other groups keep their updates in the same directory.
        if (candidate.sourceId !== context.sourceId) continue;
        const { appId } = candidate.baseline;
        scope.signal.throwIfAborted();
        let isDecided = true;
        try {
          results.push(await this.#applyUpdate(target, context, candidate, scope));
          updater.log('installed', { appId, version: candidate.release.version });
        } catch (error) {
          scope.signal.throwIfAborted();
          const failure = classifyAutoUpdateFailure(error);
          updater.log('app-failed', { appId, ...failure });
          isDecided = ['source-unverified', 'consent-required'].includes(failure.reason);
        }
        await rm(archiveOf(target.directory, appId), { force: true });
        // With its description, an update that is refused or does not start is not downloaded again.
        if (!isDecided) await rm(descriptionOf(target.directory, appId), { force: true });
      }
    };
    await updater.run('startup', apply, Math.max(0, deadline - this.#now()));
    return results;
  }

  async #applyUpdate<Result>(
    { directory, install }: AutoUpdateTarget<Result>,
    context: CapturedContext,
    { baseline, release, downloadedAt }: UpdateCandidate,
    { epoch, signal, commit }: RunScope,
  ): Promise<Result> {
    const { updater, verifyOrigin } = this.#deps;
    // An installation that has begun is finished also after the time limit. Otherwise it would begin at each start.
    const assertCurrent = (): void => updater.assertCurrent(context, baseline, epoch);
    if (this.#now() - downloadedAt > updater.limits.candidateTtlMs) {
      throw new AutoUpdateDecisionError('context-changed');
    }
    assertCurrent();
    updater.stableRelease(release, baseline);
    const file = archiveOf(directory, baseline.appId);
    const archive = await readAutoUpdateFile(file, updater.limits.maxArchiveBytes);
    if (sha256Hex(archive) !== release.archiveSha256) throw invalidArchive();
    const originVerification = await verifyOrigin(file, signal);
    // Only the user can decide to trust any other package.
    if (originVerification.origin !== 'official') {
      throw new AutoUpdateDecisionError('source-unverified');
    }
    assertCurrent();
    return commit(() =>
      install(file, {
        originVerification,
        expectedInstallation: baseline,
        expectedArchiveSha256: release.archiveSha256,
        async beforeCommit({ inspection, previous }) {
          assertStartupArchive(inspection, { baseline, release });
          const known = previous ? await describeInstalledAccess(previous) : [];
          const access = describeAppAccess(inspection.rawManifest, inspection.toolPageServers);
          if (findNewAccess(access, known).length === 0) return;
          throw new AutoUpdateDecisionError('consent-required');
        },
        assertCurrent,
      }),
    );
  }
}

function assertStartupArchive(
  inspection: PackageInspection,
  { baseline, release }: Pick<UpdateCandidate, 'baseline' | 'release'>,
): void {
  const { manifest, archiveSha256, archiveSizeBytes, rawManifest } = inspection;
  const isRelease =
    manifest.id === baseline.appId &&
    manifest.version === release.version &&
    archiveSha256 === release.archiveSha256 &&
    archiveSizeBytes === release.sizeBytes &&
    isDeepStrictEqual(rawManifest, release.nkappRawMeta) &&
    compareRuntimeVersions(release.version, baseline.version) > 0;
  if (!isRelease) throw invalidArchive();
}

function invalidArchive(): CodedError {
  const message = 'Startup update archive does not match its release';
  return new CodedError('NKAPP_UPDATE_ARCHIVE_INVALID', { message });
}

/** Reads a downloaded update. Throws if it is too large or changes meanwhile. */
function readAutoUpdateFile(file: string, maxBytes: number): Promise<Buffer> {
  return readStableFile(file, {
    maxBytes,
    refuse: (problem) =>
      new Error(problem === 'changed' ? 'auto-update-file-changed' : 'auto-update-file-limit'),
  });
}

const archiveOf = (directory: string, appId: string): string =>
  path.join(directory, `${appId}.nkapp`);
const descriptionOf = (directory: string, appId: string): string =>
  path.join(directory, `${appId}.json`);

async function listCandidates(directory: string): Promise<UpdateCandidate[]> {
  const names: string[] = await readdir(directory).catch(() => []);
  const ids = names
    .filter((name) => name.endsWith('.json'))
    .map((name) => name.slice(0, -5))
    .filter((appId) => names.includes(`${appId}.nkapp`));
  const found = await Promise.all(ids.map((appId) => readCandidate(directory, appId)));
  return found.filter((candidate) => candidate !== undefined);
}

async function readCandidate(
  directory: string,
  appId: string,
): Promise<UpdateCandidate | undefined> {
  const text = await readFile(descriptionOf(directory, appId), 'utf8').catch(() => '');
  const { data } = candidateSchema.safeParse(parseJson(text));
  return data?.baseline.appId === appId ? data : undefined;
}

/** Deletes updates that nobody has installed in time, and what interrupted downloads have left. */
async function removeOldFiles(directory: string, before: number): Promise<void> {
  for (const name of await readdir(directory).catch(() => [])) {
    const file = path.join(directory, name);
    const stats = await lstat(file).catch(() => undefined);
    if (stats && stats.mtimeMs < before) await rm(file, { force: true }).catch(() => {});
  }
}

async function removeCandidate(directory: string, appId: string): Promise<void> {
  await rm(descriptionOf(directory, appId), { force: true });
  await rm(archiveOf(directory, appId), { force: true });
}
