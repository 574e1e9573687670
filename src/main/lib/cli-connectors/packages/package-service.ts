import { mkdir, realpath } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import { t } from '#main/lib/desktop/language.ts';
import { withHostRuntimePaths } from '#main/lib/host-tools/runtimes/runtime-path.ts';
import { type CliBundle, resolveInBundle } from '#main/lib/mcp/markets/managed-cli/bundle-store.ts';
import { removeClaimPhysicalDirectory } from '#main/lib/system/claim-files/remove-directory.ts';
import { pathExists } from '#main/lib/system/path-exists.ts';
import { type CliRun, type CliRunOptions, runCli } from '../road/run-cli.ts';
import type { InstalledProgram } from '../service-tools/pinned-program.ts';
import type { RunTool, ToolService } from '../service-tools/tool-service.ts';
import type { SignInStep } from '../service-tools/sign-in.ts';
import { describeToolFailure, redactToolText } from '../service-tools/tool-output.ts';

/** Lets a tool start Node, and the programs of the packages that it needs. */
export function withPackagePrograms(
  root: string,
  environment: Record<string, string>,
): Record<string, string> {
  const directories = [path.join(root, 'node_modules/.bin'), path.dirname(process.execPath)];
  return withHostRuntimePaths(environment, directories);
}

const commandSchema = z.array(z.string()).min(1);

/** The arguments with which a tool manages the user's account on its service. */
const accountSchema = z.object({
  /** Prints the account's name, and fails if nobody is signed in. */
  status: commandSchema,
  signIn: commandSchema,
  signOut: commandSchema.optional(),
});

export type PackageAccount = z.infer<typeof accountSchema>;

const timeoutsMs = { status: 10_000, signOut: 30_000, signIn: 300_000 };

/** Returns how to start the package's program. Throws if the manifest names a file outside the package. */
export function getPackageProgram({ root, manifest }: CliBundle): InstalledProgram & {
  firstArgs: string[];
} {
  const { script, executable, logicalCommand } = manifest.runtime;
  const file = resolveInBundle(root, script ?? executable ?? logicalCommand);
  const version = manifest.version ?? '';
  return script === undefined
    ? { file, firstArgs: [], version }
    : { file: process.execPath, firstArgs: [file], version };
}

/** Returns whether the program is there. Some packages must be built before they have one. */
export function hasPackageProgram(bundle: CliBundle): Promise<boolean> {
  const { file, firstArgs } = getPackageProgram(bundle);
  return pathExists(firstArgs[0] ?? file);
}

export function readPackageAccount({ manifest }: CliBundle): PackageAccount | undefined {
  return accountSchema.safeParse(manifest.account).data;
}

/**
 * Runs a package's tool with a home folder of its own, because most tools keep their sign-in there. So another identity
 * does not get it.
 */
export function createPackageService(
  bundle: CliBundle,
  createEnvironment: () => Promise<Record<string, string>>,
): ToolService {
  const { file, firstArgs } = getPackageProgram(bundle);
  const account = readPackageAccount(bundle);
  return {
    variablePrefix: 'NPM_CONFIG_',
    getVariables: getHomeVariables,
    execute: (run, { args, env }) =>
      run([...firstArgs, ...args], { env: withPackagePrograms(bundle.root, env) }),

    async readAccount(run) {
      if (!account) return {};
      const options = { timeoutMs: timeoutsMs.status };
      const { exitCode, stdout, error } = await run([...firstArgs, ...account.status], options);
      if (error) throw new Error(t('cliTools.noAnswer'));
      if (exitCode !== 0) return undefined;
      const [line = ''] = stdout.toString().trimStart().split('\n', 1);
      return { name: redactToolText(line) || undefined };
    },

    async signIn(run, present, signal) {
      if (!account) return;
      // Some tools open the browser by themselves and print nothing.
      present({});
      const { exitCode, stdout, stderr, error } = await runSignIn(
        run,
        [...firstArgs, ...account.signIn],
        present,
      );
      signal.throwIfAborted();
      if (error === 'CLI_TIMEOUT') throw new Error(t('cliTools.signInExpired'));
      if (exitCode === 0) return;
      const reason = describeToolFailure(Buffer.concat([stdout, stderr]).toString());
      throw new Error(reason || t('cliTools.noAnswer'));
    },

    async signOut(directory) {
      if (!account || !(await pathExists(directory))) return;
      const env = { ...(await createEnvironment()), ...getHomeVariables(directory) };
      const options: CliRunOptions = { cwd: directory, env, timeoutMs: timeoutsMs.signOut };
      const { exitCode } = account.signOut
        ? await runCli(file, [...firstArgs, ...account.signOut], options)
        : { exitCode: 1 };
      if (exitCode === 0) return;
      // The tool may not reach its service. The sign-in must be gone from this computer anyway.
      await removeClaimPhysicalDirectory(await realpath(directory), true);
      await mkdir(directory, { mode: 0o700 });
    },
  };
}

/** Presents the first page that the tool names, and the code to enter there. */
async function runSignIn(
  run: RunTool,
  args: readonly string[],
  present: (step: SignInStep) => void,
): Promise<CliRun> {
  let output = '';
  let shown = '';
  return run(args, {
    timeoutMs: timeoutsMs.signIn,
    onOutput(chunk) {
      output = (output + chunk.toString()).slice(0, 16 * 1024);
      // The last line may be incomplete.
      const lines = output.slice(0, output.lastIndexOf('\n') + 1);
      const [url] = /https:\/\/[^\s"'<>]+/.exec(lines) ?? [];
      const [userCode] = /\b[A-Z\d]{4}-[A-Z\d]{4}\b/.exec(lines) ?? [];
      const step = { url, userCode };
      if (url === undefined || JSON.stringify(step) === shown) return;
      shown = JSON.stringify(step);
      present(step);
    },
  });
}

function getHomeVariables(directory: string): Record<string, string> {
  return {
    HOME: directory,
    XDG_CACHE_HOME: path.join(directory, '.cache'),
    XDG_CONFIG_HOME: path.join(directory, '.config'),
    XDG_DATA_HOME: path.join(directory, '.local/share'),
    XDG_STATE_HOME: path.join(directory, '.local/state'),
    ...(process.platform === 'win32' && {
      USERPROFILE: directory,
      APPDATA: path.join(directory, 'AppData/Roaming'),
      LOCALAPPDATA: path.join(directory, 'AppData/Local'),
    }),
    // What the tool itself installs runs no scripts either.
    npm_config_ignore_scripts: 'true',
  };
}
