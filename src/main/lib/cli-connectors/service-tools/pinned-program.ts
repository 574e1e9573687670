import { chmod, copyFile, mkdir, mkdtemp, readFile, rm, stat } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { sha256OfFile } from '#main/lib/system/digest.ts';
import { removeAbandoned } from '#main/lib/system/temporary-directory.ts';
import { renameWithRetry } from '#platform/system/rename-retry.ts';
import { SingleFlight } from '#shared/async/single-flight.ts';
import { errorCode, errorMessage } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';

interface Deps<Artifact> {
  /** Begins the file name, which ends with the system and the architecture. */
  name: string;
  version: string;
  /** What to fetch for each system, such as "linux_amd64". */
  artifacts: Readonly<Record<string, Artifact>>;
  getDirectory: () => string;
  /** Puts the program into an empty directory and returns its path. Must check the digest of what it has fetched. */
  fetch: (artifact: Artifact, directory: string) => Promise<string>;
  platform?: NodeJS.Platform;
  arch?: string;
  log: CategoryLogger;
}

const updateRetryMs = 60 * 60_000;
const recordSchema = z.object({ version: z.string(), sha256: z.string() });

export interface InstalledProgram {
  file: string;
  version: string;
}

/**
 * A program of another maker in the one version that this release of the application is made for. All users of the
 * computer share it. A program that was changed since its installation is never run.
 */
export class PinnedProgram<Artifact> {
  readonly #deps: Deps<Artifact>;
  readonly #key: string;
  readonly #installations = new SingleFlight<string, InstalledProgram>();
  /** An update that has failed is not downloaded again before. */
  #nextUpdateTime = 0;
  /** What the file was like when its digest was computed last. */
  #verified: { stamp: string; isValid: boolean } | undefined;

  constructor(deps: Deps<Artifact>) {
    this.#deps = deps;
    this.#key = getPlatformKey(deps.platform, deps.arch);
  }

  /** False if there is no such program for this system. */
  get isSupported(): boolean {
    return Object.hasOwn(this.#deps.artifacts, this.#key);
  }

  get isInstalling(): boolean {
    return this.#installations.isRunning(this.#key);
  }

  /** Returns the installed program, of whichever version, or undefined if it is missing or damaged. */
  async find(): Promise<InstalledProgram | undefined> {
    const file = this.#file;
    try {
      const record = recordSchema.safeParse(parseJson(await readFile(`${file}.json`, 'utf8')));
      if (!record.success) return undefined;
      const { version, sha256 } = record.data;
      const { size, mtimeMs } = await stat(file);
      const stamp = [size, mtimeMs, sha256].join(':');
      if (this.#verified?.stamp !== stamp) {
        this.#verified = { stamp, isValid: (await sha256OfFile(file)) === sha256 };
      }
      return this.#verified.isValid ? { file, version } : undefined;
    } catch (error) {
      if (errorCode(error) === undefined) throw error;
      return undefined;
    }
  }

  /** Returns the program, and installs it if it is missing. An outdated one is replaced in the background. */
  async ensure(): Promise<InstalledProgram> {
    const installed = await this.find();
    if (!installed) return this.install();
    if (installed.version !== this.#deps.version && Date.now() >= this.#nextUpdateTime) {
      this.install().catch((error: unknown) => {
        this.#nextUpdateTime = Date.now() + updateRetryMs;
        const { name, log } = this.#deps;
        log.warn('Failed to update a command-line tool', { name, error: errorMessage(error) });
      });
    }
    return installed;
  }

  install(): Promise<InstalledProgram> {
    return this.#installations.run(this.#key, () => this.#install());
  }

  async #install(): Promise<InstalledProgram> {
    const { name, version, artifacts, getDirectory, fetch, log } = this.#deps;
    const artifact = artifacts[this.#key];
    if (artifact === undefined) throw new Error(`There is no ${name} for this system`);
    const directory = getDirectory();
    await mkdir(directory, { recursive: true });
    await removeAbandoned(directory, `.${name}-`);
    // Beside the target, so that the program can be renamed into its place.
    const work = await mkdtemp(path.join(directory, `.${name}-`));
    try {
      const download = path.join(work, 'download');
      await mkdir(download);
      const program = path.join(work, name);
      await copyFile(await fetch(artifact, download), program);
      await chmod(program, 0o755);
      const record = { version, sha256: await sha256OfFile(program) };
      await renameWithRetry(program, this.#file);
      await writeFileAtomic(`${this.#file}.json`, JSON.stringify(record));
      log.info('Command-line tool installed', { name, version });
      return { file: this.#file, version };
    } finally {
      await rm(work, { recursive: true, force: true, maxRetries: 3 });
    }
  }

  get #file(): string {
    const { name, getDirectory } = this.#deps;
    const suffix = this.#key.startsWith('windows') ? '.exe' : '';
    return path.join(getDirectory(), `${name}-${this.#key.replace('_', '-')}${suffix}`);
  }
}

const systems: Partial<Record<NodeJS.Platform, string>> = { win32: 'windows' };
const architectures: Readonly<Record<string, string>> = { x64: 'amd64' };

function getPlatformKey(platform = process.platform, arch: string = process.arch): string {
  return `${systems[platform] ?? platform}_${architectures[arch] ?? arch}`;
}
