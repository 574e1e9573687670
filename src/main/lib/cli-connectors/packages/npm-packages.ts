import { copyFile, mkdtemp, readdir, readFile, realpath, rm } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import { t } from '#main/lib/desktop/language.ts';
import type { CliBundle } from '#main/lib/mcp/markets/managed-cli/bundle-store.ts';
import { runHealthCheck } from '#main/lib/mcp/markets/managed-cli/health-check.ts';
import { pathExists } from '#main/lib/system/path-exists.ts';
import { removeAbandoned } from '#main/lib/system/temporary-directory.ts';
import { isPathInside } from '#platform/system/path-inside.ts';
import { renameWithRetry } from '#platform/system/rename-retry.ts';
import { SingleFlight } from '#shared/async/single-flight.ts';
import { parseJson } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { CliRun } from '../road/run-cli.ts';
import type { runNpm } from '../service-tools/npm-package.ts';

interface Deps {
  runNpm: typeof runNpm;
  /** Where the packages come from. Without it, the user's own configuration says so. */
  registry?: string;
  log: CategoryLogger;
}

const modules = 'node_modules';
const stagingPrefix = '.install-';
const installOptions = ['--omit=dev', '--omit=peer', '--no-audit', '--no-fund', '--engine-strict'];

const dependenciesSchema = z.object({
  dependencies: z.record(z.string(), z.unknown()).default({}),
  optionalDependencies: z.record(z.string(), z.unknown()).default({}),
});

/** Installs the npm packages of command-line tools. A lock file pins their versions. */
export class NpmPackages {
  readonly #deps: Deps;
  readonly #installs = new SingleFlight<string, void>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Does nothing for a tool that needs no packages or brings them along. Throws an error with a text for the user. */
  async install(bundle: CliBundle): Promise<void> {
    const { root } = bundle;
    await this.#installs.run(root, async () => {
      await removeAbandoned(root, stagingPrefix);
      if ((await pathExists(path.join(root, modules))) || !(await needsPackages(root))) return;
      await this.#install(bundle);
    });
  }

  async #install({ root, manifest }: CliBundle): Promise<void> {
    const { runNpm: run, registry } = this.#deps;
    const { logicalCommand: command, script, healthCheckArgs } = manifest.runtime;
    // The packages appear in the tool's folder only when they are complete.
    const staging = await mkdtemp(path.join(root, stagingPrefix));
    try {
      await copyFile(path.join(root, 'package.json'), path.join(staging, 'package.json'));
      const lock = path.join(root, 'package-lock.json');
      const isPinned = await pathExists(lock);
      if (isPinned) await copyFile(lock, path.join(staging, 'package-lock.json'));
      const source = registry === undefined ? [] : [`--registry=${registry}`];
      const result = await run(
        [isPinned ? 'ci' : 'install', ...installOptions, ...source],
        staging,
      );
      if (result.exitCode !== 0) throw this.#describeFailure(command, result);
      const installed = path.join(staging, modules);
      await assertOwnLinks(installed);
      if (script?.startsWith(`${modules}/`) && healthCheckArgs) {
        const file = path.join(staging, script);
        const check = await runHealthCheck(process.execPath, [file, ...healthCheckArgs]);
        if (!check.ok) throw new Error(check.error);
      }
      await renameWithRetry(installed, path.join(root, modules));
    } finally {
      await rm(staging, { recursive: true, force: true, maxRetries: 3 });
    }
  }

  #describeFailure(command: string, { exitCode, error, stderr }: CliRun): Error {
    const reason = findFailureReason(stderr.toString(), error);
    this.#deps.log.warn('Failed to install npm packages', { command, reason, exitCode, error });
    return new Error(t(`cliTools.npm.${reason}`));
  }
}

async function needsPackages(root: string): Promise<boolean> {
  const file = path.join(root, 'package.json');
  if (!(await pathExists(file))) return false;
  const { data } = dependenciesSchema.safeParse(parseJson(await readFile(file, 'utf8')));
  return Object.keys({ ...data?.dependencies, ...data?.optionalDependencies }).length > 0;
}

const networkCodes = new Set([
  'EAI_AGAIN',
  'ECONNREFUSED',
  'ECONNRESET',
  'EHOSTUNREACH',
  'ENETUNREACH',
  'ENOTFOUND',
  'ERR_SOCKET_TIMEOUT',
  'ETIMEDOUT',
]);

/** Reads the first code by which npm says something that the user can act on. */
function findFailureReason(
  output: string,
  error: CliRun['error'],
): 'timeout' | 'incompatible' | 'network' | 'failed' {
  if (error) return error === 'CLI_TIMEOUT' ? 'timeout' : 'failed';
  for (const [, code = ''] of output.matchAll(/^npm (?:ERR!|error) code ([A-Z][A-Z\d_]*)\s*$/gm)) {
    if (code === 'EBADENGINE') return 'incompatible';
    if (networkCodes.has(code)) return 'network';
  }
  return 'failed';
}

/** Throws if a link leads out of the directory. A package can depend on a folder anywhere on the computer. */
async function assertOwnLinks(directory: string): Promise<void> {
  const root = await realpath(directory);
  for (const entry of await readdir(root, { recursive: true, withFileTypes: true })) {
    if (!entry.isSymbolicLink()) continue;
    const target = await realpath(path.join(entry.parentPath, entry.name));
    if (!isPathInside(root, target)) throw new Error(t('cliTools.npm.failed'));
  }
}
