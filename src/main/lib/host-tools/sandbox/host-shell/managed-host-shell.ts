import { type ChildProcess, spawn, type SpawnOptions } from 'node:child_process';
import {
  runPlainShellCommand,
  type ShellRequest,
  superviseProcess,
} from '#platform/agent-sdk/tools/shell-command.ts';
import { CodedError } from '#shared/errors.ts';
import type { LaunchResult } from '../../shell/shell-execution.ts';
import {
  type ProxyAccess,
  withManagedProxyEnvironment,
} from '#platform/sandbox-network/proxy-environment.ts';
import type { SandboxNetwork } from '../network/sandbox-network.ts';

type Spawn = (file: string, args: string[], options: SpawnOptions) => ChildProcess;

/** Starts a shell that reads its commands from standard input. */
type StartShell = (shell: string, cwd: string, env: Record<string, string>) => ChildProcess;

export interface ManagedHostShellOptions {
  platform: NodeJS.Platform;
  network: Pick<SandboxNetwork, 'runWithVzxNetwork'>;
  /** The path of bash. Defaults to the system's. */
  shell?: string;
  spawn?: Spawn;
  /** Supplies the launcher that confines a shell's network on Windows. */
  createWindowsNetworkShellLauncher?: (proxy: ProxyAccess) => StartShell;
}

/** Runs a command on the host with all files in reach, while its traffic still passes the managed proxy. */
export async function runVzxManagedHostShell(
  request: ShellRequest,
  sessionId: string,
  executionId: string,
  options: ManagedHostShellOptions,
): Promise<LaunchResult> {
  const { platform, network, createWindowsNetworkShellLauncher } = options;
  const createLauncher = {
    darwin: (proxy: ProxyAccess) => createSeatbeltNetworkShellLauncher(proxy, options.spawn),
    win32: createWindowsNetworkShellLauncher,
  }[platform as string];
  if (!createLauncher) throw new CodedError('VZX_NETWORK_HOST_LAUNCHER_UNAVAILABLE');
  const run = { ...request, sessionId, executionId };
  return network.runWithVzxNetwork(run, {}, async ({ managedNetwork, signal }) => {
    const { port, password } = managedNetwork ?? {};
    if (port === undefined) throw new CodedError('VZX_NETWORK_PROXY_UNAVAILABLE');
    const { shell = platform === 'win32' ? 'bash.exe' : '/bin/bash' } = options;
    const child = createLauncher({ port, password })(shell, request.cwd, request.env ?? {});
    // A shell that fails to start reports it through its exit.
    child.stdin?.on('error', () => {});
    // The group is read whole before it runs, so a program in it cannot consume the rest of the script.
    child.stdin?.end(`{\n${request.command}\n} </dev/null\n`);
    return superviseProcess(child, { ...request, signal });
  });
}

/** Runs an approved command on the host, behind the proxy if the conversation's network is managed. */
export function runOnHost(
  request: ShellRequest,
  { subChatId, callId }: { subChatId: string; callId: string },
  options: ManagedHostShellOptions & { network: Pick<SandboxNetwork, 'isManaged'> },
): Promise<LaunchResult> {
  return options.network.isManaged(subChatId)
    ? runVzxManagedHostShell(request, subChatId, callId, options)
    : runPlainShellCommand(request, options.shell);
}

function createSeatbeltNetworkShellLauncher(proxy: ProxyAccess, start: Spawn = spawn): StartShell {
  const profile = buildManagedHostSeatbeltProfile(proxy);
  return (shell, cwd, env) =>
    start('/usr/bin/sandbox-exec', ['-p', profile, shell, '-s'], {
      cwd,
      env: withManagedProxyEnvironment(env, proxy),
      detached: true,
      stdio: 'pipe',
    });
}

function buildManagedHostSeatbeltProfile({ port }: ProxyAccess): string {
  return [
    '(version 1)',
    '(allow default)',
    '(deny network-outbound (remote ip "*:*"))',
    `(allow network-outbound (remote ip "localhost:${port}"))`,
    '',
  ].join('\n');
}
