import { CodedError, type ErrorCode, type ErrorDetails } from '#shared/errors.ts';
import { isRecord, readDataEntry } from '#shared/json.ts';

/** Refuses a call of a page that may not use the spaces now. */
export class CollaborationAccessError extends CodedError {
  constructor(code: 'UNTRUSTED_WINDOW' | 'IDENTITY_NOT_CALIBRATED' | 'NOT_READY') {
    super(code);
  }
}

interface CommandFacts extends ErrorDetails {
  operationId?: string;
  /** True if the command may have been carried out. */
  executionUncertain?: boolean;
  lastDurableStatus?: 'PENDING' | 'UNKNOWN' | 'ACCEPTED' | 'SUCCEEDED' | 'FAILED';
}

/** Tells a page what is known of a command that has failed. */
export class CollaborationImError extends CodedError {
  constructor(code: string, details: CommandFacts) {
    // The codes of the identity pass through the same error.
    super(code as ErrorCode, { details });
  }

  get details(): ErrorDetails | undefined {
    return this.trpcDetails;
  }
}

/** Reads a field of any thrown value. A getter of an unknown error is not called. */
export function readCollaborationDiagnosticData(error: unknown, key: 'code' | 'details'): unknown {
  if (error instanceof CodedError) return key === 'code' ? error.code : error.trpcDetails;
  return isRecord(error) ? readDataEntry(error, key)?.value : undefined;
}
