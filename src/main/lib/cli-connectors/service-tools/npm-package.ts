import { readdir } from 'node:fs/promises';
import path from 'node:path';
import { buildEngineProcessEnv } from '#main/lib/agent-engines/environment/runtime-environment.ts';
import { t } from '#main/lib/desktop/language.ts';
import { findNpm } from '#main/lib/host-tools/runtimes/find-npm.ts';
import { getHostRuntimes } from '#main/lib/host-tools/runtimes/host-runtimes.ts';
import { withHostRuntimePaths } from '#main/lib/host-tools/runtimes/runtime-path.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { unpackTar } from '#main/lib/system/unpack.ts';
import { type CliRun, runCli } from '../road/run-cli.ts';
import { redactToolText } from './tool-output.ts';

const log = createCategoryLogger('CliConnectors');
const timeoutMs = 10 * 60_000;
const limits = { maxEntries: 1000, maxBytes: 200 * 1024 * 1024 };

interface NpmOptions {
  signal?: AbortSignal;
  /** These replace variables of the user's environment. */
  variables?: Readonly<Record<string, string>>;
}

/** Runs npm with the user's environment. Packages' own scripts never run. Throws if npm is not installed. */
export async function runNpm(
  args: readonly string[],
  directory: string,
  { signal, variables }: NpmOptions = {},
): Promise<CliRun> {
  const userEnvironment = await buildEngineProcessEnv();
  const runtimes = await getHostRuntimes().prepareHostRuntimes(userEnvironment.PATH ?? '');
  const env = { ...withHostRuntimePaths(userEnvironment, runtimes), ...variables };
  const [program, ...first] = (await findNpm({ environment: env })) ?? [];
  if (!program) throw new Error(t('cliTools.npmMissing'));
  const all = [...first, ...args, '--ignore-scripts'];
  // npm checks packages against the Node that it runs on, and this one runs the tools.
  const run = await runCli(first.length > 0 ? process.execPath : program, all, {
    cwd: directory,
    env: withHostRuntimePaths(env, [path.dirname(process.execPath)]),
    signal,
    timeoutMs,
  });
  if (run.exitCode !== 0) {
    log.warn('npm failed', { command: args[0], output: redactToolText(run.stderr.toString()) });
  }
  return run;
}

/** Downloads one package and unpacks it into the directory. It is not installed. */
export async function fetchNpmPackage(specifier: string, directory: string): Promise<void> {
  const { exitCode } = await runNpm(['pack', specifier], directory);
  const archive = (await readdir(directory)).find((name) => name.endsWith('.tgz'));
  if (exitCode !== 0 || archive === undefined) throw new Error(t('cliTools.downloadFailed'));
  await unpackTar(path.join(directory, archive), directory, { ...limits, strip: 1 });
}
