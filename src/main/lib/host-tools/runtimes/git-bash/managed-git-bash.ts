import { existsSync, readFileSync, realpathSync } from 'node:fs';
import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import type { GitBashOptions } from '#main/lib/system/platform/git-bash.ts';
import { runProgram } from '#main/lib/system/run-program.ts';
import { isPathInside } from '#platform/system/path-inside.ts';
import { renameWithRetry } from '#platform/system/rename-retry.ts';
import { delay } from '#shared/async/abort.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { DownloadManager } from '../downloads/download-manager.ts';
import { scannerRenameRetry } from '../installation.ts';
import { reuseLegacyRuntime } from '../legacy-runtime.ts';
import { tryPreparationLock } from '../preparation-lock.ts';
import { extractWithDefenderRetry } from './extraction.ts';

const lockWaitMs = 600_000;
const lockPollMs = 500;
const markerName = '.installation-state';
const programs = ['bin/bash.exe', 'cmd/git.exe'];
const managedRoot = 'vzx/runtime/git';
const cliRoot = 'bin/git';
const legacyLayout = {
  required: ['bin', 'cmd', 'usr/bin'],
  optional: [
    ...['lib', 'libexec', 'share'].map((name) => `usr/${name}`),
    ...['bin', 'lib', 'libexec', 'share', 'ssl/certs', 'etc/ssl/certs/ca-bundle.crt'].map(
      (name) => `mingw64/${name}`,
    ),
  ],
};
const releaseSchema = z.object({ url: z.string(), sha256: z.string().regex(/^[\da-f]{64}$/i) });

type Preparation =
  | { status: 'idle' }
  | { status: 'running'; promise: Promise<string> }
  | { status: 'succeeded'; bashPath: string }
  | { status: 'failed'; message: string };

interface Deps {
  platform: NodeJS.Platform;
  home: string;
  getAgentHome: () => string;
  getLegacyRoot: () => string | undefined;
  findSystemGitBashPath: (options: GitBashOptions) => string | null;
  /** Holds "7za.exe", and "git-bash.json" with the archive's `url` and `sha256`. */
  resourceDirectory: string;
  downloads: Pick<DownloadManager, 'download'>;
  wait?: (milliseconds: number) => Promise<void>;
  log: CategoryLogger;
}

/** Finds the bash for the Windows sandbox, and installs a copy of Git for Windows if there is none. */
export class ManagedGitBash {
  readonly #deps: Deps;
  #preparation: Preparation = { status: 'idle' };

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  get preparation(): Readonly<Preparation> {
    return this.#preparation;
  }

  findVzxGitBashPathSync(): string | null {
    const { platform, findSystemGitBashPath, log } = this.#deps;
    if (platform !== 'win32') return null;
    const system = findSystemGitBashPath({
      requireMsysCompatibility: true,
      allowCandidate: (file) => !this.#isInManagedGitRoot(file),
      onIncompatible: (file) =>
        log.warn('Skipping incompatible VZX Bash candidate', {
          path: file,
          reason: 'msys_path_probe_failed',
        }),
    });
    return system ?? this.#findCliManagedGitBashPath() ?? this.#findManagedGitBashPath() ?? null;
  }

  /** Returns the managed bash. Concurrent callers share one run, and a call after a failure tries again. */
  prepareManagedGitBash(): Promise<string> {
    if (this.#preparation.status === 'running') return this.#preparation.promise;
    const promise = this.#installManagedGitWithLock();
    this.#preparation = { status: 'running', promise };
    promise.then(
      (bashPath) => (this.#preparation = { status: 'succeeded', bashPath }),
      (error: unknown) => (this.#preparation = { status: 'failed', message: errorMessage(error) }),
    );
    return promise;
  }

  async #installManagedGitWithLock(): Promise<string> {
    const { getAgentHome, log, wait = delay } = this.#deps;
    const deadline = Date.now() + lockWaitMs;
    while (Date.now() < deadline) {
      const found = this.#findCliManagedGitBashPath();
      if (found) return found;
      const release = tryPreparationLock(
        path.join(getAgentHome(), 'vzx/runtime/.locks/git-bash.sqlite'),
      );
      if (release) return this.#install().finally(release);
      log.info('Waiting for another process to prepare managed Git Bash');
      await wait(lockPollMs);
    }
    throw new Error('Timed out waiting for another process to prepare Git Bash');
  }

  async #install(): Promise<string> {
    const found = this.#findCliManagedGitBashPath();
    if (found) return found;
    const root = this.#getManagedGitRoot();
    const isInstalled = this.#findManagedGitBashPath() && (await validateGitBashInstallation(root));
    if (!isInstalled && !(await this.#reuseLegacyGit())) await this.#download();
    return bashOf(root);
  }

  async #reuseLegacyGit(): Promise<boolean> {
    const { getLegacyRoot, home, log } = this.#deps;
    const legacyRoot = getLegacyRoot();
    if (!legacyRoot) return false;
    for (const relativeRoot of [cliRoot, managedRoot]) {
      const source = path.join(legacyRoot, relativeRoot);
      const readState = () => (relativeRoot === managedRoot ? readMarker(source) : undefined);
      const state = readState();
      if (state === 'pending') continue;
      const isReused = await reuseLegacyRuntime({
        home,
        log,
        source,
        layout: legacyLayout,
        destination: this.#getManagedGitRoot(),
        validate: async (candidate) => {
          if (readState() !== state)
            throw new Error('The installation changed while it was copied');
          await assertUsable(candidate);
        },
        install: (candidate) => this.#publish(candidate),
      });
      if (isReused) return true;
    }
    return false;
  }

  async #download(): Promise<void> {
    const { resourceDirectory, downloads } = this.#deps;
    const manifest = await readFile(path.join(resourceDirectory, 'git-bash.json'), 'utf8');
    const { url, sha256: expectedSha256 } = releaseSchema.parse(JSON.parse(manifest));
    const staging = await mkdtemp(`${this.#getManagedGitRoot()}-`);
    try {
      const archive = path.join(staging, 'git.7z');
      const candidate = path.join(staging, 'git');
      const { success, error } = await downloads.download(url, archive, {
        expectedSha256,
        silent: true,
        scene: 'git-bash',
      });
      if (!success) throw new Error(error);
      await extractWithDefenderRetry(
        path.join(resourceDirectory, '7za.exe'),
        archive,
        candidate,
        this.#deps,
      );
      await assertUsable(candidate);
      await this.#publish(candidate);
    } finally {
      await rm(staging, { recursive: true, force: true, maxRetries: 3 });
    }
  }

  async #publish(candidate: string): Promise<void> {
    const root = this.#getManagedGitRoot();
    await writeFile(path.join(candidate, markerName), 'ready');
    await rm(root, { recursive: true, force: true, maxRetries: 3 });
    await mkdir(path.dirname(root), { recursive: true });
    await renameWithRetry(candidate, root, scannerRenameRetry);
  }

  #getManagedGitRoot(): string {
    return path.join(this.#deps.getAgentHome(), managedRoot);
  }

  #isInManagedGitRoot(file: string): boolean {
    const isInside = (resolve: (file: string) => string): boolean =>
      isPathInside(resolve(this.#getManagedGitRoot()).toLowerCase(), resolve(file).toLowerCase());
    try {
      return isInside((entry) => entry) || isInside(realpathSync.native);
    } catch {
      return false;
    }
  }

  #findCliManagedGitBashPath(): string | undefined {
    const root = path.join(this.#deps.getAgentHome(), cliRoot);
    return hasPrograms(root) ? bashOf(root) : undefined;
  }

  #findManagedGitBashPath(): string | undefined {
    const root = this.#getManagedGitRoot();
    return hasPrograms(root) && readMarker(root) !== 'pending' ? bashOf(root) : undefined;
  }
}

async function validateGitBashInstallation(root: string): Promise<boolean> {
  if (!hasPrograms(root)) return false;
  const runs = programs.map((file) =>
    runProgram(path.join(root, file), ['--version'], { timeout: 5000, maxOutput: 0 }),
  );
  return (await Promise.all(runs)).every(({ exitCode }) => exitCode === 0);
}

async function assertUsable(root: string): Promise<void> {
  if (!(await validateGitBashInstallation(root)))
    throw new Error('The copy of Git Bash does not run');
}

function hasPrograms(root: string): boolean {
  return programs.every((file) => existsSync(path.join(root, file)));
}

function bashOf(root: string): string {
  return path.join(root, 'bin', 'bash.exe');
}

function readMarker(root: string): string | undefined {
  const file = path.join(root, markerName);
  return existsSync(file) ? readFileSync(file, 'utf8').trim() : undefined;
}
