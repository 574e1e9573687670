import { spawn } from 'node:child_process';
import { realpathSync } from 'node:fs';
import type { Duplex } from 'node:stream';
import { text } from 'node:stream/consumers';
import { bashInputArguments, superviseProcess } from '#platform/agent-sdk/tools/shell-command.ts';
import { parseJson } from '#shared/json.ts';
import { cannotRunExitCode, type LaunchResult } from '../../shell/shell-execution.ts';
import { buildVzxTargetEnvironment } from '../environment/target-environment.ts';
import { withManagedProxyEnvironment } from '#platform/sandbox-network/proxy-environment.ts';
import type { SandboxRequest } from '../../shell/sandbox-backend.ts';
import { getPathAccess } from '../../shell/sandbox-policy.ts';
import { isolationArguments, systemSocat } from './capabilities.ts';
import { parseFinalResult } from './linux-runtime.ts';
import { PinnedMounts } from './pinned-mounts.ts';
import { buildMountArguments, hostFileSystem, resolveMount, toBindArguments } from './mounts.ts';

/** These are as the command sees them. */
const launcherPath = '/.vzx/launcher';
const proxySocketPath = '/.vzx/proxy.sock';
const proxyPort = 3128;
/**
 * The shell starts while the launcher opens the port, and waits for that before it runs the command. Nothing is ever
 * sent on descriptor 4, so reading it sleeps without a process.
 */
const awaitNetwork = `
while [[ $VZX_BRIDGE ]] && mapfile __command </proc/net/tcp && [[ \${__command[*]} != *' 0A '* ]]; do
  if ! kill -0 "$VZX_BRIDGE" 2>/dev/null; then
    echo 'The network bridge did not start, so nothing was run.' >&2
    exit ${cannotRunExitCode}
  fi
  read -r -t 0.001 -u 4
done
unset VZX_BRIDGE __command
exec 4>&-
`;

/** The home directory is read-only, so programs keep their settings and caches in the command's own /tmp. */
const sandboxVariables = {
  TMPDIR: '/tmp',
  XDG_CACHE_HOME: '/tmp/.cache',
  XDG_CONFIG_HOME: '/tmp/.config',
  npm_config_cache: '/tmp/.cache/npm',
  // Refusals are recognised by their English messages.
  LC_MESSAGES: 'C',
};

export interface BubblewrapSetup {
  bwrap: string;
  launcher: string;
  /** Options that only some versions of Bubblewrap have. */
  options: string[];
  /** Whether this version mounts open files. */
  mountsDescriptors: boolean;
}

/** Runs one command in namespaces of its own. All its processes end with it. */
export async function runBubblewrap(
  setup: BubblewrapSetup,
  request: SandboxRequest,
): Promise<LaunchResult> {
  const { signal } = request;
  signal.throwIfAborted();
  const pinned = new PinnedMounts(5);
  try {
    return await runPinned(setup, request, pinned);
  } finally {
    pinned.close();
  }
}

async function runPinned(
  setup: BubblewrapSetup,
  request: SandboxRequest,
  pinned: PinnedMounts,
): Promise<LaunchResult> {
  const { command, signal, managedNetwork } = request;
  const options = buildOptions(setup, request, pinned);
  if (options.some((option) => option.includes('\0'))) throw new Error('Invalid sandbox option');
  const socket = managedNetwork?.socketPath ? proxySocketPath : '';
  const launcher = ['/bin/sh', launcherPath, systemSocat, String(proxyPort), socket];
  const program = [...launcher, '/bin/bash', ...bashInputArguments(awaitNetwork)];
  // Bubblewrap starts on the host, so it must not inherit variables such as LD_PRELOAD that an earlier command
  // exported. The options and the command travel through pipes because they hold secrets, and arguments are public.
  const child = spawn(setup.bwrap, ['--args', '3', '--', ...program], {
    cwd: '/',
    env: { ...request.watchdog?.prepare() },
    // This also takes the terminal away, through which a command could type on the host.
    detached: true,
    stdio: ['pipe', 'pipe', 'pipe', 'pipe', 'pipe', ...pinned.descriptors],
  });
  pinned.close();
  const [optionPipe, reportPipe] = child.stdio.slice(3, 5) as [Duplex, Duplex];
  // A Bubblewrap that exits before it has read the options says why on its standard error.
  optionPipe.on('error', () => {}).resume();
  child.stdin!.on('error', () => {}).end(command);
  const report = text(reportPipe).catch(() => '');
  // `--die-with-parent` does nothing if this process dies while Bubblewrap starts. The watchdog's kill reaches
  // the whole sandbox, because its first process stays in Bubblewrap's process group.
  const end = superviseProcess(child, request);
  // The sandbox starts with its options, so only now does the watchdog surely know the group.
  optionPipe.end(`${options.join('\0')}\0`);
  const exit = await end.finally(() => {
    if (signal.aborted) reportPipe.destroy();
  });
  if (signal.aborted || exit.exitCode === null) return exit;
  return readReport(await report, request);
}

function buildOptions(
  { launcher, options, mountsDescriptors }: BubblewrapSetup,
  request: SandboxRequest,
  pinned: PinnedMounts,
): string[] {
  const { policy, stateDirectory, managedNetwork } = request;
  const socket = managedNetwork?.socketPath;
  const runtimeMounts = [
    resolveMount(stateDirectory, 'readwrite', 'shell-state', hostFileSystem),
    resolveMount(launcher, 'readonly', 'launcher', hostFileSystem, launcherPath),
    socket ? resolveMount(socket, 'readonly', 'proxy', hostFileSystem, proxySocketPath) : undefined,
  ];
  const variables = withManagedProxyEnvironment(
    buildVzxTargetEnvironment({
      platform: 'linux',
      requestEnv: request.env,
      // The default locale may not be installed, and LC_ALL would override LC_MESSAGES.
      trustedEnv: {
        ...sandboxVariables,
        LANG: request.env?.LANG ?? 'C.UTF-8',
        LC_ALL: request.env?.LC_ALL,
      },
    }),
    { port: proxyPort },
  );
  return [
    ...isolationArguments,
    ...options,
    ...buildMountArguments(
      policy,
      runtimeMounts.flatMap(toBindArguments),
      mountsDescriptors ? pinned : undefined,
    ),
    '--chdir',
    findStartDirectory(request),
    ...Object.entries(variables).flatMap(([name, value]) => ['--setenv', name, value]),
  ];
}

/** The shell may still stand in a folder whose approval has ended. */
function findStartDirectory({ cwd, workspace, policy }: SandboxRequest): string {
  const directory = realpathSync.native(cwd);
  const access = getPathAccess(policy, directory);
  const isVisible = access === 'readwrite' || access === 'readonly';
  return isVisible ? directory : realpathSync.native(workspace);
}

function readReport(report: string, { onOutput }: SandboxRequest): LaunchResult {
  if (report === '') {
    onOutput('\nThe sandbox could not start, or was ended from inside.\n', 'stderr');
    return { exitCode: cannotRunExitCode };
  }
  const { exitCode, error } = parseFinalResult(parseJson(report));
  if (!error) return { exitCode };
  onOutput(`The sandbox failed, and nothing was run: ${String(error.message)}\n`, 'stderr');
  return { exitCode: cannotRunExitCode };
}
