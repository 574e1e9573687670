import { spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import { runProgram } from '#main/lib/system/run-program.ts';
import { bashInputArguments, superviseProcess } from '#platform/agent-sdk/tools/shell-command.ts';
import { errorMessage } from '#shared/errors.ts';
import type { LaunchResult } from '../../shell/shell-execution.ts';
import { buildVzxTargetEnvironment } from '../environment/target-environment.ts';
import { withManagedProxyEnvironment } from '#platform/sandbox-network/proxy-environment.ts';
import {
  type HostPreparationStatus,
  type SandboxBackend,
  type SandboxRequest,
  unprivilegedHostStatus,
} from '../../shell/sandbox-backend.ts';
import { getPathAccess } from '../../shell/sandbox-policy.ts';
import type { ProductDirectories } from './protected-paths.ts';
import {
  bindVzxSeatbeltWorkspace,
  collectWritableTempRoots,
  normalizeVzxSeatbeltReadableRoot,
} from './seatbelt-paths.ts';
import { toSeatbeltPolicy } from './seatbelt-policy.ts';
import {
  buildVzxSeatbeltProfile,
  type SeatbeltCapabilities,
  type SeatbeltProfile,
} from './seatbelt-profile.ts';
import { bindVzxSeatbeltWorkspacePaths } from './workspace-paths.ts';

const probeTimeoutMs = 10_000;
const launchEnvironment = { PATH: '/usr/bin:/bin', LANG: 'C' };
const probePolicy = {
  strictReadControl: false,
  readRoots: [],
  writeRoots: [],
  protectedDirectoryAnchors: [],
  deniedRoots: [],
  allowOutboundNetwork: false,
};

/**
 * Sets the command's variables inside the sandbox, up to an empty one, and runs the command that follows them. Both
 * travel on standard input, because arguments are public.
 */
const startScript = `while IFS= read -r -d '' __entry && [ -n "$__entry" ]; do export "$__entry" 2>/dev/null; done; exec /bin/bash "$@"`;

interface Deps {
  getDirectories: () => ProductDirectories;
  sandboxProgram?: string;
  hostEnv?: NodeJS.ProcessEnv;
}

/** Confines commands with the sandbox of macOS. */
export class VzxMacosBackend implements SandboxBackend {
  readonly id = 'macos-seatbelt';
  readonly displayName = 'macOS Seatbelt';
  readonly #deps: Deps;
  readonly #program: string;
  #capabilities: Promise<SeatbeltCapabilities> | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
    this.#program = deps.sandboxProgram ?? '/usr/bin/sandbox-exec';
  }

  isSupported(): boolean {
    return true;
  }

  isAvailable(): boolean {
    return existsSync(this.#program);
  }

  getUnavailableReason(): string {
    return `${this.#program} is missing`;
  }

  async getHostPreparationStatus(): Promise<HostPreparationStatus> {
    return unprivilegedHostStatus(await this.prepareHost().then(() => null, errorMessage));
  }

  async prepareHost(): Promise<void> {
    await this.#getCapabilities();
  }

  scheduleRuntimePreparation(): void {
    void this.getHostPreparationStatus();
  }

  async runBash(request: SandboxRequest): Promise<LaunchResult> {
    const { getDirectories, hostEnv = process.env } = this.#deps;
    const { policy, managedNetwork, hostProgramRelayPort } = request;
    const capabilities = await this.#getCapabilities();
    // A command that could export TMPDIR would choose what the next one may write.
    const trustedEnv = { TMPDIR: hostEnv.TMPDIR ?? '/tmp' };
    const temporaryRoots = collectWritableTempRoots(
      { env: trustedEnv },
      hostEnv,
      policy.homeDirectory,
    );
    const { port, password } = managedNetwork ?? {};
    const profile = buildVzxSeatbeltProfile(
      toSeatbeltPolicy(request, { directories: getDirectories(), temporaryRoots }),
      capabilities,
      { port, hostProgramRelayPort },
    );
    const target = buildVzxTargetEnvironment({
      platform: 'darwin',
      hostEnv,
      requestEnv: request.env,
      trustedEnv,
    });
    const variables =
      port === undefined ? target : withManagedProxyEnvironment(target, { port, password });
    request.signal.throwIfAborted();
    const child = spawn(
      this.#program,
      [...toArguments(profile, startScript), 'bash', ...bashInputArguments()],
      {
        cwd: findStartDirectory(request),
        env: { ...launchEnvironment, ...request.watchdog?.prepare() },
        detached: true,
      },
    );
    // A profile that is rejected closes the pipe early, and says why on its standard error.
    child.stdin.on('error', () => {});
    const entries = Object.entries(variables).map(([name, value]) => `${name}=${value}\0`);
    child.stdin.end(`${entries.join('')}\0${request.command}`);
    return superviseProcess(child, request);
  }

  /** A failed probe is not remembered, because it may only have timed out. */
  #getCapabilities(): Promise<SeatbeltCapabilities> {
    this.#capabilities ??= this.#probeCapabilities().catch((error: unknown) => {
      this.#capabilities = undefined;
      throw error;
    });
    return this.#capabilities;
  }

  async #probeCapabilities(): Promise<SeatbeltCapabilities> {
    let rejection = '';
    for (const macSyscall of [true, false]) {
      for (const fsctlCasBsdflags of [true, false]) {
        const capabilities = { macSyscall, fsctlCasBsdflags };
        const { exitCode, stderr } = await this.#executeSeatbeltProbe(
          buildVzxSeatbeltProfile(probePolicy, capabilities),
        );
        if (exitCode === 0) return capabilities;
        rejection = stderr.trim();
      }
    }
    throw new Error(`macOS rejects the sandbox profile: ${rejection}`);
  }

  async #executeSeatbeltProbe(
    profile: SeatbeltProfile,
  ): Promise<{ exitCode: number; stderr: string }> {
    const { exitCode, stderr, timedOut } = await runProgram(
      this.#program,
      toArguments(profile, 'exec /usr/bin/true'),
      {
        cwd: '/',
        env: launchEnvironment,
        maxOutput: 8192,
        timeout: probeTimeoutMs,
      },
    );
    if (timedOut) throw new Error(`The test of the sandbox took longer than ${probeTimeoutMs} ms`);
    if (exitCode === null)
      throw new Error(`The test of the sandbox could not run: ${stderr.trim()}`);
    return { exitCode, stderr };
  }
}

function toArguments({ source, parameters }: SeatbeltProfile, script: string): string[] {
  return ['-p', source, ...parameters, '--', '/bin/bash', '--noprofile', '--norc', '-c', script];
}

/** The shell may still stand in a folder whose approval has ended. */
function findStartDirectory({ workspace, cwd, policy }: SandboxRequest): string {
  const { paths } = bindVzxSeatbeltWorkspacePaths({ cwd: workspace, dirPath: cwd }, (root) =>
    bindVzxSeatbeltWorkspace(root, policy.homeDirectory),
  );
  const directory = normalizeVzxSeatbeltReadableRoot(paths.dirPath ?? cwd);
  const access = getPathAccess(policy, directory);
  return access === 'readwrite' || access === 'readonly' ? directory : paths.cwd;
}
