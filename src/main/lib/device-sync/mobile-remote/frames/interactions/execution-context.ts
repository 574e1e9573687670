import type {
  ExecutionContext,
  ExecutionContextProvider,
  SessionState,
} from '../../../session-sdk/api.ts';
import { DesktopSessionSdkError } from '../../../session-sdk/errors.ts';

type Awaitable<Value> = Value | Promise<Value>;

interface Deps {
  /** Calls `read` while nothing changes in the session. */
  readBarrier: <Result>(sessionId: string, read: () => Promise<Result>) => Promise<Result>;
  readRuntimeState: (sessionId: string) => Awaitable<SessionState>;
  readCurrentTurnId: (sessionId: string) => Awaitable<string | null>;
  readPending: (sessionId: string) => Awaitable<Record<string, unknown>[]>;
}

/** Tells other devices what a session does and what it waits for. */
export function createExecutionContextProvider(deps: Deps): ExecutionContextProvider {
  return {
    getExecutionContext: ({ sessionId }) =>
      deps.readBarrier(sessionId, async (): Promise<ExecutionContext> => {
        const [runtimeState, currentTurnId, pendingRequests] = await Promise.all([
          deps.readRuntimeState(sessionId),
          deps.readCurrentTurnId(sessionId),
          deps.readPending(sessionId),
        ]);
        if (pendingRequests.length > 0 !== (runtimeState === 'action_required')) {
          throw new DesktopSessionSdkError(
            'UNAVAILABLE',
            'RUNTIME_NOT_READY',
            'execution context is not consistently available yet',
          );
        }
        return { sessionId, runtimeState, currentTurnId, pendingRequests };
      }),
  };
}
