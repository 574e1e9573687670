import path from 'node:path';
import { quoteForBash } from '#main/lib/permissions/shell-commands/quote-for-bash.ts';
import type { ExecutionEnvironmentStore } from '../../shell/execution-environment-store.ts';
import type { LaunchResult, ShellLauncher } from '../../shell/shell-execution.ts';
import { toShellPath } from '#platform/system/shell-paths.ts';
import type { SandboxRequest } from '../../shell/sandbox-backend.ts';
import { getPathAccess } from '../../shell/sandbox-policy.ts';
import { getSandboxResourceDirectory } from '../sandbox-resources.ts';
import { runHostProgram, startHostProgramBroker } from './broker.ts';
import { namesHostProgram } from './matching.ts';
import type { HostProgramEntry, HostProgramPlatform } from './preferences.ts';
import {
  getStandaloneHostProgramArguments,
  rewriteHostProgramCommand,
  superviseHostProgramBackgroundCommands,
  takeHostProgramBackgroundCommand,
} from './shell-rewriting.ts';

interface Deps {
  platform: NodeJS.Platform;
  environments: Pick<ExecutionEnvironmentStore, 'get'>;
  isAllowedByPolicy: () => boolean;
  settings: { snapshot: () => { enabled: boolean; entries: HostProgramEntry[] } };
}

interface Routes {
  platform: HostProgramPlatform;
  entries: HostProgramEntry[];
  isHostProgram: (word: string) => boolean;
}

/** Sends a sandboxed command's calls of host programs to the broker. */
export class HostProgramRouting {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns the command to run if it puts a host program in the background. */
  resolveHostProgramBackgroundCommand(command: string, subChatId: string): string | undefined {
    if (this.#deps.environments.get(subChatId) !== 'vzx' || !command.includes('&'))
      return undefined;
    const routes = this.#findRoutes();
    return routes && takeHostProgramBackgroundCommand(command, routes.isHostProgram);
  }

  /** Runs the request through `launch`, with a broker beside it if it calls a host program. */
  async run(
    request: SandboxRequest,
    launch: (request: SandboxRequest) => ReturnType<ShellLauncher>,
  ): Promise<LaunchResult> {
    // The programs use the owner's logins.
    const routes = request.isForOthers ? undefined : this.#findRoutes();
    if (!routes) return launch(request);
    const { platform, entries, isHostProgram } = routes;
    const relay = path.join(getSandboxResourceDirectory(), 'vzx-host-program-relay');
    const command = rewriteHostProgramCommand(
      superviseHostProgramBackgroundCommands(request.command, isHostProgram),
      (word) =>
        isHostProgram(word)
          ? [toShellPath(relay, platform), word].map(quoteForBash).join(' ')
          : undefined,
    );
    if (command === request.command) return launch(request);
    const { policy, signal } = request;
    const isAgentWritable = (file: string): boolean =>
      getPathAccess(policy, file) === 'readwrite' || isTemporary(file);
    const options = { platform, entries, isAgentWritable, signal };
    const words = platform === 'win32' && getStandaloneHostProgramArguments(request.agentCommand);
    // Logging the restricted user on is slow, and needless if no shell has anything to do.
    if (
      words &&
      isHostProgram(words[0] ?? '') &&
      !takeHostProgramBackgroundCommand(request.agentCommand, isHostProgram)
    ) {
      const { exitCode, output } = await runHostProgram(words, request.cwd, options);
      request.onOutput(output);
      return { exitCode };
    }
    const { port, token, close } = await startHostProgramBroker(options);
    try {
      return await launch({
        ...request,
        command,
        env: { ...request.env, VZX_HOST_PROGRAM_PORT: String(port), VZX_HOST_PROGRAM_TOKEN: token },
        policy: { ...policy, readonlyPaths: [...policy.readonlyPaths, relay] },
        hostProgramRelayPort: port,
      });
    } finally {
      close();
    }
  }

  #findRoutes(): Routes | undefined {
    const { platform, isAllowedByPolicy, settings } = this.#deps;
    if ((platform !== 'darwin' && platform !== 'win32') || !isAllowedByPolicy()) return undefined;
    const snapshot = settings.snapshot();
    const entries = snapshot.entries.filter(
      (entry) => entry.enabled && entry.platform === platform,
    );
    if (!snapshot.enabled || entries.length === 0) return undefined;
    return {
      platform,
      entries,
      isHostProgram: (word) => namesHostProgram(entries, platform, word),
    };
  }
}

/** The macOS sandbox leaves the temporary directories writable, although no policy lists them. */
function isTemporary(file: string): boolean {
  return /^\/private\/(?:tmp|var\/(?:tmp|folders))\//.test(file);
}
