import { CodedError } from '#shared/errors.ts';

/** Reports that a sub-agent cannot inherit its parent's model. */
export class SubAgentQueryError extends CodedError {
  readonly status: number;

  constructor(message: string, status: number) {
    super('PARENT_MODEL_CONFLICT', { message, details: { kind: 'sub_agent', status } });
    this.status = status;
  }
}
