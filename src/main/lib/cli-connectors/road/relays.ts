import path from 'node:path';
import { runWithChatIdentityScope, waitForChatIdentityScope } from '#main/auth/identity/scope.ts';
import { createVzxCliRelayCapability } from '#main/lib/host-tools/registry/relay-capability.ts';
import { relayHost } from '#main/lib/host-tools/registry/relay-protocol.ts';
import { notGuests } from '#main/lib/host-tools/registry/tool-declaration.ts';
import { withHostRuntimePaths } from '#main/lib/host-tools/runtimes/runtime-path.ts';
import type { OpenCommandRelay } from '#main/lib/host-tools/shell/shell-execution.ts';
import { toShellPath } from '#platform/system/shell-paths.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { McpRuntime } from '#main/lib/mcp/mcp-runtime.ts';
import { untilAborted } from '#shared/async/abort.ts';
import type { TurnPolicy } from '#shared/chat-session/turn-policy.ts';
import { Dispatchers } from './dispatchers.ts';
import { listCliCommands } from './transports.ts';

interface Deps {
  runtime: Pick<McpRuntime, 'findAgentSession' | 'getMcpAdaptorUrl'>;
  /** Holds the dispatchers. */
  directory: string;
  /** The shim that ships with the application. */
  shim: string;
  /** Returns whether the turn's agent has full access. */
  hasFullAccess: (policy: TurnPolicy) => boolean;
  platform?: NodeJS.Platform;
}

const log = createCategoryLogger('CliConnectors');
const longestWaitMs = 10_000;

/** Maps the tools that the turn's shell can call to their scripts. */
export async function listDispatchers(
  directory: string,
  { requester }: Pick<TurnPolicy, 'requester'>,
): Promise<Map<string, string>> {
  const commands = notGuests.includes(requester) ? await listCliCommands() : [];
  return new Map(
    commands.map(({ command }) => [
      command,
      toShellPath(path.join(directory, command), process.platform),
    ]),
  );
}

/** Returns the function that lets each command of the agent's shell call command-line tools while it runs. */
export function createRelayOpener({
  runtime,
  directory,
  shim,
  hasFullAccess,
  platform = process.platform,
}: Deps): OpenCommandRelay {
  const dispatchers = new Dispatchers(directory, shim, platform);
  const open: OpenCommandRelay = async (command) => {
    const { subChatId, executionId, environment, signal, suspendTimeLimit } = command;
    const { agentCommand, description } = command;
    const session = runtime.findAgentSession(subChatId);
    const url = runtime.getMcpAdaptorUrl();
    if (environment === 'vm' || !session || !url) return undefined;
    const { agent, scope } = session;
    const { requester, application } = agent.policy;
    if (!notGuests.includes(requester)) return undefined;
    // While the sign-in is being renewed, the identity's tools cannot be listed.
    const limit = AbortSignal.any([signal, AbortSignal.timeout(longestWaitMs)]);
    await waitForChatIdentityScope(scope, limit);
    const commands = await untilAborted(runWithChatIdentityScope(scope, listCliCommands), limit);
    if (commands.length === 0) return undefined;
    dispatchers.deploy(commands);
    const routes = new Map(
      commands.map(({ shimRoute, transport: { toolName, route } }) => [
        shimRoute,
        { toolName, isShared: route !== undefined },
      ]),
    );
    const isSandboxed = environment === 'vzx';
    const { token, revoke } = createVzxCliRelayCapability({
      sourceChatId: agent.chatId,
      sessionId: subChatId,
      executionId,
      executionEnv: environment,
      routes,
      agentCommand,
      description,
      suspendTimeLimit,
      // Whoever approved a command outside the sandbox approved its tools. A sandboxed one must ask, since they run
      // outside. So must an application, which gets what the tools find in the owner's accounts.
      identityContext:
        application || (isSandboxed && !hasFullAccess(agent.policy)) ? undefined : agent,
    });
    const { port } = new URL(url);
    const variables = {
      NKWORK_SHIM_PORT: port,
      NKWORK_SHIM_TOKEN: token,
      ...(isSandboxed && { NKWORK_SHIM_HOST: relayHost }),
    };
    return {
      port: Number(port),
      extend: (env) => withHostRuntimePaths({ ...env, ...variables }, [directory]),
      close: revoke,
    };
  };
  return async (command) => {
    try {
      return await open(command);
    } catch (error) {
      // Most commands need none of the tools.
      log.warn('Failed to offer command-line tools to a command', { error });
      return undefined;
    }
  };
}
