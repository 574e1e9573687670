import { retryAfterMs, type ApiResponse } from '#main/lib/config/product-api/send-request.ts';
import { CodedError, hasErrorCode } from '#shared/errors.ts';
import { AuthError } from '../auth-error.ts';

/** The product API returned an error status. */
export class ApiHttpError extends CodedError {
  readonly status: number;
  /** The parsed body. */
  readonly payload: unknown;
  readonly requestId: string | undefined;
  readonly retryAfterMs: number | undefined;
  readonly statusText: string;
  /** The body as text. */
  readonly text: string;

  constructor({ status, data, headers, statusText = '', text = '' }: ApiResponse) {
    super('API_HTTP_ERROR', { details: { kind: 'api', status } });
    this.message = `The product's API returned ${status}`;
    this.status = status;
    this.payload = data;
    this.requestId = requestIdOf(headers);
    this.retryAfterMs = retryAfterMs(headers);
    this.statusText = statusText;
    this.text = text;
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

/** Returns whether a request failed because nobody is signed in or the account's token was rejected. */
export function isUnauthorized(error: unknown): boolean {
  if (error instanceof ApiHttpError) return error.status === 401;
  return error instanceof AuthError && hasErrorCode(error, 'UNAUTHORIZED', 'INVALID_GRANT');
}

export function requestIdOf(headers: Headers): string | undefined {
  return headers.get('X-Request-Id') ?? undefined;
}
