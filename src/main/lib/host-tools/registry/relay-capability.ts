import { randomBytes } from 'node:crypto';
import type { ShellRequest } from '#platform/agent-sdk/tools/shell-command.ts';
import { CodedError } from '#shared/errors.ts';

interface RelayRoute {
  toolName: string;
  /** True if the command is the second word of a call, because the route serves several. */
  isShared: boolean;
}

interface RelayExecution extends Pick<ShellRequest, 'description' | 'suspendTimeLimit'> {
  sourceChatId: string;
  /** The id of the conversation. */
  sessionId: string;
  executionId: string;
  /** The command as the agent has written it. */
  agentCommand?: string;
  /** Where the command runs. */
  executionEnv: 'vzx' | 'local';
  /** Maps the first word of a call to what serves it. The command reaches nothing else. */
  routes: ReadonlyMap<string, RelayRoute>;
  /** The engine session that runs the command. With it, the command's approval covers its calls. */
  identityContext?: { chatId: string; subChatId: string };
}

export interface RelayCapability extends RelayExecution {
  /** Aborts when the capability is revoked. */
  signal: AbortSignal;
  /** The directory of the shell that makes this call. */
  workingDirectory?: string;
  /** What the shell pipes to this call. */
  input?: Buffer;
}

/** Maps each token to the one running command whose calls it admits. */
export const vzxCliRelayCapabilities = new Map<string, RelayCapability>();

/** Lets one shell command call tools on the host. The caller revokes the token when the command has ended. */
export function createVzxCliRelayCapability(execution: RelayExecution): {
  token: string;
  revoke: () => void;
} {
  const { identityContext: context, sourceChatId, sessionId } = execution;
  if (context && (context.chatId !== sourceChatId || context.subChatId !== sessionId)) {
    throw new CodedError('MCP_RUNTIME_BINDING_MISMATCH');
  }
  const token = randomBytes(32).toString('hex');
  const revocation = new AbortController();
  vzxCliRelayCapabilities.set(token, { ...execution, signal: revocation.signal });
  return {
    token,
    revoke() {
      vzxCliRelayCapabilities.delete(token);
      revocation.abort(new Error('VZX CLI relay revoked'));
    },
  };
}
