import { CodedError } from './errors.ts';

/** Why something of an agent cannot be done. The reason is for developers; people get a text for the code. */
export class AgentCapabilityError extends CodedError {
  constructor(
    code:
      | 'STORAGE_CORRUPTED'
      | 'INVALID_REQUEST'
      | 'CAPABILITY_UNAVAILABLE'
      | 'RESPONSE_UNAVAILABLE',
    reason: string,
  ) {
    super(code, { details: { kind: 'agent_capability', reason } });
  }
}
