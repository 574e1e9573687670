import { CodedError } from './errors.ts';

/** Reports that an agent capability failed. The reason is for developers; users see a text for the code. */
export class AgentCapabilityError extends CodedError {
  constructor(
    code:
      | 'STORAGE_CORRUPTED'
      | 'IDEMPOTENCY_CONFLICT'
      | 'INVALID_INPUT'
      | 'INVALID_REQUEST'
      | 'RUNTIME_UNAVAILABLE'
      | 'SESSION_NOT_FOUND'
      | 'CAPABILITY_UNAVAILABLE'
      | 'RESPONSE_UNAVAILABLE',
    reason: string,
    /** `param` names the request parameter that caused the failure. */
    details: { param?: string } = {},
  ) {
    super(code, { details: { kind: 'agent_capability', reason, ...details } });
  }
}
