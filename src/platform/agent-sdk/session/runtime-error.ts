import { CodedError } from '#shared/errors.ts';

export const AGENT_RUNTIME_ERROR_CODE = 'AGENT_RUNTIME_EXITED';
/** This exit code means that the session to resume does not exist. */
export const INVALID_SESSION_EXIT_CODE = 3;

/** Reports that the agent cannot start or continue. */
export class AgentRuntimeError extends CodedError {
  readonly exitCode: number;

  constructor(exitCode: number, options: { cause?: unknown } = {}) {
    super(AGENT_RUNTIME_ERROR_CODE, options);
    this.exitCode = exitCode;
  }
}
