import { CodedError } from './errors.ts';

/** Reports that an agent capability failed. The reason is for developers; users see a text for the code. */
export class AgentCapabilityError extends CodedError {
  constructor(
    code:
      | 'STORAGE_CORRUPTED'
      | 'INVALID_REQUEST'
      | 'CAPABILITY_UNAVAILABLE'
      | 'RESPONSE_UNAVAILABLE',
    reason: string,
    /** `param` names the request parameter that caused the failure. */
    details: { param?: string } = {},
  ) {
    super(code, { details: { kind: 'agent_capability', reason, ...details } });
  }
}
