import { CodedError } from '#shared/errors.ts';

export const AGENT_RUNTIME_ERROR_CODE = 'AGENT_RUNTIME_EXITED';
/** The session that should be continued does not exist (any more). */
export const INVALID_SESSION_EXIT_CODE = 3;

/** The agent cannot start, or cannot go on. */
export class AgentRuntimeError extends CodedError {
  readonly exitCode: number;

  constructor(exitCode: number, options: { cause?: unknown } = {}) {
    super(AGENT_RUNTIME_ERROR_CODE, options);
    this.exitCode = exitCode;
  }
}
