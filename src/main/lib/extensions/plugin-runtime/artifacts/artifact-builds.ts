import { lstat, readdir, rename } from 'node:fs/promises';
import path from 'node:path';
import { delay } from '#shared/async/abort.ts';
import { errorCode } from '#shared/errors.ts';
import { isMissingPathError } from '../runtime-paths.ts';
import { type ArtifactMarker, readArtifactMarker } from './artifact-files.ts';

export const temporaryArtifactPrefix = '.build-';
const temporaryArtifactPattern = /^\.build-[A-Za-z0-9]{6}$/;
const maxExaminedPerSweep = 64;
export const staleArtifactAgeMs = 60 * 60_000;
const publishRetryDelaysMs = [10, 30, 100, 300];

export interface SweepResult {
  removedCount: number;
  failedCount: number;
  /** The directories that are left to a later sweep. */
  deferredCount: number;
}

interface SweepDeps {
  remove: (directory: string) => Promise<void>;
  now?: () => number;
}

/** Removes the builds that a crash has left behind. */
export async function cleanupStaleTemporaryArtifactsOnce(
  cacheRoot: string,
  { remove, now = Date.now }: SweepDeps,
): Promise<SweepResult> {
  const result: SweepResult = { removedCount: 0, failedCount: 0, deferredCount: 0 };
  const entries = await readdir(cacheRoot, { withFileTypes: true }).catch((error: unknown) => {
    if (isMissingPathError(error)) return [];
    throw error;
  });
  const candidates = entries.filter(
    (entry) => entry.isDirectory() && temporaryArtifactPattern.test(entry.name),
  );
  result.deferredCount = Math.max(0, candidates.length - maxExaminedPerSweep);
  for (const { name } of candidates.slice(0, maxExaminedPerSweep)) {
    const directory = path.join(cacheRoot, name);
    try {
      if (now() - (await lstat(directory)).mtimeMs < staleArtifactAgeMs) continue;
      await remove(directory);
      result.removedCount += 1;
    } catch (error) {
      if (!isMissingPathError(error)) result.failedCount += 1;
    }
  }
  return result;
}

/** Bounds how many artifacts are built at a time, and sweeps each cache root once. */
export class ArtifactBuilds {
  readonly #sweeps = new Map<string, Promise<SweepResult>>();
  readonly #sweep: SweepDeps;
  readonly #limit: number;
  #running = 0;
  readonly #waiting: (() => void)[] = [];

  constructor({ limit = 4, ...sweep }: SweepDeps & { limit?: number }) {
    this.#limit = limit;
    this.#sweep = sweep;
  }

  async withPermit<Result>(work: () => Promise<Result>): Promise<Result> {
    if (this.#running >= this.#limit) {
      await new Promise<void>((resolve) => this.#waiting.push(resolve));
    } else {
      this.#running += 1;
    }
    try {
      return await work();
    } finally {
      // A waiting caller takes over the permit.
      const next = this.#waiting.shift();
      if (next) next();
      else this.#running -= 1;
    }
  }

  cleanupStaleTemporaryArtifacts(cacheRoot: string): Promise<SweepResult> {
    const root = path.resolve(cacheRoot);
    const known = this.#sweeps.get(root);
    if (known) return known;
    const sweep = this.withPermit(() => cleanupStaleTemporaryArtifactsOnce(root, this.#sweep));
    this.#sweeps.set(root, sweep);
    sweep.catch(() => this.#sweeps.delete(root));
    return sweep;
  }
}

interface PublishSystem {
  platform: NodeJS.Platform;
  rename: (source: string, target: string) => Promise<void>;
  readMarker: typeof readArtifactMarker;
  retryDelaysMs: readonly number[];
}

/** Moves a finished build into place. Returns "joined" if another build has published the same artifact. */
export async function publishArtifact(
  temporaryDir: string,
  artifactDir: string,
  expected: ArtifactMarker,
  system: Partial<PublishSystem> = {},
): Promise<'built' | 'joined'> {
  const { platform = process.platform, retryDelaysMs = publishRetryDelaysMs } = system;
  const { rename: renameOnce = rename, readMarker = readArtifactMarker } = system;
  let markerError: unknown;
  for (let attempt = 0; ; attempt++) {
    try {
      await renameOnce(temporaryDir, artifactDir);
      return 'built';
    } catch (renameError) {
      if (!isPublishCompetition(renameError, platform)) throw renameError;
      try {
        if (await readMarker(artifactDir, expected)) return 'joined';
      } catch (error) {
        if (platform !== 'win32' || !isPublishCompetition(error, platform)) throw error;
        markerError = error;
      }
      const pause = retryDelaysMs[attempt];
      if (pause === undefined) throw markerError ?? renameError;
      await delay(pause);
    }
  }
}

function isPublishCompetition(error: unknown, platform: NodeJS.Platform): boolean {
  const code = errorCode(error) ?? '';
  // Windows reports a target that exists, or that is being written, as a refused access.
  const windowsCodes = platform === 'win32' ? ['EPERM', 'EACCES', 'EBUSY'] : [];
  return ['EEXIST', 'ENOTEMPTY', ...windowsCodes].includes(code);
}
