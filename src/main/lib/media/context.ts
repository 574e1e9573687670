import { assertLocalIdentityScope, requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { HostToolCall } from '#main/lib/host-tools/registry/host-tool-call.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { ToolInvocationError } from './errors.ts';

/** Binds a media call to its conversation and turn. */
export interface MediaGenerationContext extends Pick<
  HostToolCall,
  'subChatId' | 'turnId' | 'cwd' | 'signal' | 'admitAddress'
> {
  toolCallId: string;
  sessionId: string;
  traceId: string | undefined;
  /** Throws once the call is cancelled, its turn is over or its identity is gone. Call it after every wait. */
  assertActive: () => void;
}

interface Deps {
  getCurrentTurnId: (subChatId: string) => string | undefined;
  log: CategoryLogger;
}

export function mediaContext(call: HostToolCall, deps: Deps): MediaGenerationContext {
  const { chatId, subChatId, turnId, cwd, signal, admitAddress, headers, forwardedHeaders } = call;
  const sessionId =
    call.sessionId?.trim() ||
    headers.get('x-internal-session-id') ||
    forwardedHeaders?.get('x-dovri-session-id')?.[0];
  if (!sessionId) {
    deps.log.warn('Media generation is missing host session ID; falling back to chat context', {
      chatId,
      subChatId,
    });
  }
  return {
    subChatId,
    turnId,
    cwd,
    signal,
    admitAddress,
    toolCallId: call.callId,
    sessionId: sessionId || subChatId,
    traceId: /^[\w-]{1,128}$/.exec(headers.get('x-mm-client-trace-id') ?? '')?.[0],
    assertActive: captureToolRequestContext(call, deps),
  };
}

function captureToolRequestContext(
  { subChatId, turnId, signal }: HostToolCall,
  { getCurrentTurnId }: Deps,
) {
  const scope = requireChatIdentityScope();
  if (getCurrentTurnId(subChatId) !== turnId)
    throw new ToolInvocationError('INVOCATION_CONTEXT_MISMATCH');
  return (): void => {
    signal.throwIfAborted();
    assertLocalIdentityScope(scope);
    if (getCurrentTurnId(subChatId) !== turnId)
      throw new ToolInvocationError('INVOCATION_CONTEXT_EXPIRED');
  };
}
