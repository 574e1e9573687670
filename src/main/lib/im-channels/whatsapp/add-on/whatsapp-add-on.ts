import { readFileSync } from 'node:fs';
import { copyFile, mkdir, readdir, rm } from 'node:fs/promises';
import { createRequire } from 'node:module';
import path from 'node:path';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { pathExists } from '#main/lib/system/path-exists.ts';
import type { RunProgram } from '#main/lib/system/run-program.ts';
import { renameWithRetry } from '#platform/system/rename-retry.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import type { WhatsAppAddOnState } from '#shared/im-channels/whatsapp-set-up.ts';
import type { CategoryLogger } from '#shared/logger.ts';

interface Deps {
  /** Holds the package and its lock file, which pins every file by its digest. */
  manifestDirectory: string;
  /** Where the add-on is installed, each version in a directory of its own. */
  directory: string;
  /** Returns the environment for npm, with the user's proxy. */
  prepareEnvironment: () => Promise<NodeJS.ProcessEnv>;
  /** Returns how to start npm, or undefined if it is not installed. */
  findNpm: (environment: NodeJS.ProcessEnv) => Promise<string[] | undefined>;
  runProgram: RunProgram;
  log: CategoryLogger;
}

interface Installation {
  directory: string;
  abort: AbortController;
  done: Promise<void>;
}

const clientPackage = 'baileys';
const manifestFiles = ['package.json', 'package-lock.json'];
const partialSuffix = '.partial';
const installTimeoutMs = 10 * 60_000;
// The packages' own scripts never run, and the packages that the client merely can use are left out.
const installArguments = [
  'ci',
  '--ignore-scripts',
  '--omit=peer',
  '--engine-strict=false',
  '--no-audit',
  '--no-fund',
];

/** The WhatsApp client, which each user installs after accepting its licence. */
export class WhatsAppAddOn {
  readonly #deps: Deps;
  #installation: Installation | undefined;
  #lastError: string | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async getState(): Promise<WhatsAppAddOnState> {
    if (this.#installation) {
      return { state: 'installing', progress: await this.#measure(this.#installation.directory) };
    }
    if (await pathExists(this.#target)) return { state: 'installed' };
    return { state: 'absent', ...(this.#lastError && { error: this.#lastError }) };
  }

  /** Resolves when the add-on is installed. A second call waits for the same installation. */
  async install(): Promise<void> {
    this.#installation ??= this.#start(this.#target);
    await this.#installation.done;
  }

  /** Stops an installation and removes what it has written. */
  async cancel(): Promise<void> {
    this.#installation?.abort.abort(new CodedError('WHATSAPP_ADD_ON_MISSING'));
    await this.#installation?.done.catch(() => {});
    this.#lastError = undefined;
  }

  async remove(): Promise<void> {
    await this.cancel();
    await rm(this.#deps.directory, { recursive: true, force: true, maxRetries: 3 });
  }

  /** Returns the client's main file. Whoever had an earlier version has accepted the licence, and gets this one. */
  async getEntry(): Promise<string> {
    const target = this.#target;
    if (!(await pathExists(target))) {
      if ((await this.#listVersions()).length === 0)
        throw new CodedError('WHATSAPP_ADD_ON_MISSING');
      await this.install();
    }
    return resolveEntry(target);
  }

  #start(target: string): Installation {
    const directory = `${target}${partialSuffix}`;
    const abort = new AbortController();
    this.#lastError = undefined;
    const done = this.#install(directory, target, abort.signal)
      .catch(async (error: unknown) => {
        if (!abort.signal.aborted) this.#lastError = errorMessage(error);
        await rm(directory, { recursive: true, force: true, maxRetries: 3 });
        throw error;
      })
      .finally(() => {
        this.#installation = undefined;
      });
    return { directory, abort, done };
  }

  async #install(directory: string, target: string, signal: AbortSignal): Promise<void> {
    if (await pathExists(target)) return;
    const { manifestDirectory, prepareEnvironment, findNpm, runProgram, log } = this.#deps;
    await rm(directory, { recursive: true, force: true });
    await mkdir(directory, { recursive: true, mode: 0o700 });
    for (const name of manifestFiles) {
      await copyFile(path.join(manifestDirectory, name), path.join(directory, name));
    }
    const env = await prepareEnvironment();
    const [program, ...args] = (await findNpm(env)) ?? [];
    if (!program) throw new CodedError('WHATSAPP_ADD_ON_NPM_MISSING');
    const options = { cwd: directory, env, signal, timeout: installTimeoutMs };
    const result = await runProgram(program, [...args, ...installArguments], options);
    if (result.exitCode !== 0) {
      log.warn('Failed to install the WhatsApp add-on', { output: result.stderr.slice(-2000) });
      throw new CodedError('WHATSAPP_ADD_ON_INSTALLATION_FAILED');
    }
    resolveEntry(directory);
    const earlier = await this.#listVersions();
    await renameWithRetry(directory, target);
    for (const version of earlier) {
      await rm(path.join(this.#deps.directory, version), { recursive: true, force: true });
    }
    log.info('WhatsApp add-on installed');
  }

  get #lock(): string {
    return readFileSync(path.join(this.#deps.manifestDirectory, 'package-lock.json'), 'utf8');
  }

  /** The lock file names the version. */
  get #target(): string {
    return path.join(this.#deps.directory, sha256Hex(this.#lock).slice(0, 12));
  }

  async #listVersions(): Promise<string[]> {
    const names = await readdir(this.#deps.directory).catch(() => []);
    return names.filter((name) => !name.endsWith(partialSuffix));
  }

  /** Returns the share of the packages that are there. */
  async #measure(directory: string): Promise<number> {
    const { packages } = JSON.parse(this.#lock) as { packages: Record<string, { peer?: boolean }> };
    const expected = Object.entries(packages).filter(([name, { peer }]) => name && !peer);
    const found = await Promise.all(
      expected.map(([name]) => pathExists(path.join(directory, name, 'package.json'))),
    );
    return found.filter(Boolean).length / expected.length;
  }
}

function resolveEntry(directory: string): string {
  return createRequire(path.join(directory, 'package.json')).resolve(clientPackage);
}
