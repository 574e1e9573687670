import { retryAfterMs, type ApiResponse } from '#main/lib/config/product-api/send-request.ts';
import { CodedError } from '#shared/errors.ts';

/** The product API returned an error status. */
export class ApiHttpError extends CodedError {
  readonly status: number;
  /** The parsed body. */
  readonly payload: unknown;
  readonly requestId: string | undefined;
  readonly retryAfterMs: number | undefined;

  constructor({ status, data, headers }: ApiResponse) {
    super('API_HTTP_ERROR', { details: { kind: 'api', status } });
    this.message = `The product's API returned ${status}`;
    this.status = status;
    this.payload = data;
    this.requestId = requestIdOf(headers);
    this.retryAfterMs = retryAfterMs(headers);
  }
}

/** The product API returned a success status with an invalid body. */
export class ApiResponseError extends CodedError {
  readonly status: number;
  readonly requestId: string | undefined;

  constructor(status: number, message: string, requestId?: string) {
    super('API_RESPONSE_INVALID', { details: { kind: 'api', status } });
    this.message = message;
    this.status = status;
    this.requestId = requestId;
  }
}

export function requestIdOf(headers: Headers): string | undefined {
  return headers.get('X-Request-Id') ?? undefined;
}
