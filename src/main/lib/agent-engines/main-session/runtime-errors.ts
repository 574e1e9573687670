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

/** The error of the agent as it concerns a conversation; undefined when it is another one. */
export function getAgentWorkerRuntimeError(error: unknown): AgentSessionExpiredError | undefined {
  const isInvalidSession =
    errorCode(error) === AGENT_RUNTIME_ERROR_CODE &&
    (error as { exitCode?: unknown }).exitCode === INVALID_SESSION_EXIT_CODE;
  return isInvalidSession ? new AgentSessionExpiredError(error) : undefined;
}
