import { CodedError, type ErrorCode, type ErrorDetails } from '#shared/errors.ts';

/** The base of errors that carry an HTTP status and the service's own code. */
class StatusError extends CodedError {
  readonly status: number;

  constructor(status: number, code: string, message: string, details: ErrorDetails) {
    // The service's own codes pass through the same error.
    super(code as ErrorCode, {
      message: `${message} (${status}: ${code})`,
      details: { ...details, httpStatus: String(status) },
    });
    this.status = status;
  }

  get details(): ErrorDetails | undefined {
    return this.trpcDetails;
  }

  /** The place where a page finds the details of an error that came over RPC. */
  get data(): { details?: ErrorDetails } {
    return { details: this.trpcDetails };
  }
}

/** Reports a refused or failed request to the space service. Pages read its code as `spaceCode`. */
export class SpaceApiError extends StatusError {
  /** The code of another service that the space service has asked. */
  readonly providerCode: string | undefined;

  constructor(status: number, code: string, providerCode?: string) {
    super(status, code, 'Space API request failed', {
      spaceCode: code,
      ...(providerCode !== undefined && { providerCode }),
    });
    this.providerCode = providerCode;
  }
}

/** Reports a refused or failed request to the drive of a space. Pages read its code as `driveCode`. */
export class DriveApiError extends StatusError {
  readonly requestId: string | undefined;

  constructor(status: number, code: string, requestId?: string) {
    super(status, code, 'Drive request failed', {
      driveCode: code,
      ...(requestId !== undefined && { requestId }),
    });
    this.requestId = requestId;
  }
}
