import {
  AGENT_RUNTIME_ERROR_CODE,
  INVALID_SESSION_EXIT_CODE,
} from '#platform/agent-sdk/session/runtime-error.ts';
import { CodedError, errorCode } from '#shared/errors.ts';

/** Thrown when the session to resume no longer exists. */
export class AgentSessionExpiredError extends CodedError {
  constructor(cause: unknown) {
    super('AGENT_SESSION_EXPIRED', { cause });
  }
}

/** Thrown when the agent exits unexpectedly. */
export class AgentRuntimeExitedError extends CodedError {
  readonly exitCode: number | undefined;

  constructor(exitCode?: number, cause?: unknown) {
    super('AGENT_RUNTIME_EXITED', { cause });
    this.exitCode = exitCode;
  }
}

/** Converts an SDK runtime error to one of the errors above. Returns undefined for any other value. */
export function getAgentWorkerRuntimeError(
  error: unknown,
): AgentSessionExpiredError | AgentRuntimeExitedError | undefined {
  if (errorCode(error) !== AGENT_RUNTIME_ERROR_CODE) return undefined;
  const { exitCode } = error as { exitCode?: unknown };
  if (exitCode === INVALID_SESSION_EXIT_CODE) return new AgentSessionExpiredError(error);
  return new AgentRuntimeExitedError(
    Number.isInteger(exitCode) ? (exitCode as number) : undefined,
    error,
  );
}
