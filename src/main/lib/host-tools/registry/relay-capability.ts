import { randomBytes } from 'node:crypto';
import { CodedError } from '#shared/errors.ts';

interface RelayExecution {
  sourceChatId: string;
  /** The id of the conversation. */
  sessionId: string;
  executionId: string;
  workingDirectory?: string;
  allowedToolNames: readonly string[];
  allowedCommands: readonly string[];
  spool?: { commands: readonly string[] };
  commonCliSessionId?: string;
  commonCliCommands?: readonly string[];
  commandHookContext?: { toolCallId?: string; signal?: AbortSignal; assertCurrent: () => void };
  /** The engine session that runs the command. With it, the command's approval covers its calls. */
  identityContext?: { chatId: string; subChatId: string };
}

export interface RelayCapability extends Omit<RelayExecution, 'commandHookContext'> {
  executionEnv: 'vzx';
  /** Aborts when the capability is revoked. */
  signal: AbortSignal;
  recordCommandHookExecutionOwner?: (id: string) => void;
}

interface RelayHandle {
  token: string;
  signal: AbortSignal;
  hasCommandHookExecutionOwner?: (id: string) => boolean;
  revoke: () => void;
}

/** Maps each token to the one running execution whose calls it admits. */
export const vzxCliRelayCapabilities = new Map<string, RelayCapability>();

/** Lets one sandboxed execution call tools on the host. The caller revokes the handle when the execution ends. */
export function createVzxCliRelayCapability(
  { commandHookContext, ...execution }: RelayExecution,
  commandHookExecutionIds: readonly string[] = [],
): RelayHandle {
  const { identityContext: context, sourceChatId, sessionId } = execution;
  if (context && (context.chatId !== sourceChatId || context.subChatId !== sessionId)) {
    throw new CodedError('MCP_RUNTIME_BINDING_MISMATCH');
  }
  const token = randomBytes(32).toString('hex');
  const revocation = new AbortController();
  const { signal } = revocation;
  const hook = commandHookContext?.toolCallId ? commandHookContext : undefined;
  const owners = new Set<string>();
  const recordCommandHookExecutionOwner = (id: string): void => {
    if (signal.aborted || hook?.signal?.aborted || !commandHookExecutionIds.includes(id)) return;
    try {
      hook?.assertCurrent();
      owners.add(id);
    } catch {
      // The hook's turn has ended, so it owns nothing any more.
    }
  };
  vzxCliRelayCapabilities.set(token, {
    ...execution,
    executionEnv: 'vzx',
    signal,
    ...(hook && { recordCommandHookExecutionOwner }),
  });
  return {
    token,
    signal,
    ...(hook && { hasCommandHookExecutionOwner: (id: string) => owners.has(id) }),
    revoke() {
      vzxCliRelayCapabilities.delete(token);
      owners.clear();
      revocation.abort(new Error('VZX CLI relay revoked'));
    },
  };
}
