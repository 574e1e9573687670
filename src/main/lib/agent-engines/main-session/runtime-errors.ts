import {
  AGENT_RUNTIME_ERROR_CODE,
  INVALID_SESSION_EXIT_CODE,
} from '#platform/agent-sdk/session/runtime-error.ts';
import { CodedError, errorCode } from '#shared/errors.ts';

/** The conversation that should go on is gone; only a new session can begin. */
export class AgentSessionExpiredError extends CodedError {
  constructor(cause: unknown) {
    super('AGENT_SESSION_EXPIRED', { cause });
  }
}

/** The agent has ended by itself. */
export class AgentRuntimeExitedError extends CodedError {
  readonly exitCode: number | undefined;

  constructor(exitCode: number | undefined, cause: unknown) {
    super('AGENT_RUNTIME_EXITED', { cause });
    this.exitCode = exitCode;
  }
}

/** The error of the agent as it concerns a conversation; undefined when it is another one. */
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
