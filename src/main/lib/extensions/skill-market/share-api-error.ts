import { ApiHttpError } from '#main/auth/api/api-http-error.ts';
import { ServiceError, type ServiceFailure, toApiError } from '#main/auth/api/service-client.ts';
import { DeadlineError } from '#shared/async/deadline.ts';
import type { CategoryLogger } from '#shared/logger.ts';

/** The market answered with an error. `failure.code` is the market's own code, if it gave one. */
export class ShareApiError extends ServiceError {
  readonly status: number | undefined;

  constructor(failure: ServiceFailure) {
    super('SKILL_MARKET_REFUSED', failure);
    this.status = failure.status;
  }
}

const maxQuotedLength = 200;

/** Returns the error for a failed request to the market. A timed-out one has the `transportErrorCode` "ETIMEDOUT". */
export function toMarketError(failure: ServiceFailure, label: string, log: CategoryLogger): Error {
  const { code, status, message, cause } = failure;
  if (status === undefined) {
    const isTimeout = cause instanceof DeadlineError;
    return Object.assign(toApiError(failure), isTimeout && { transportErrorCode: 'ETIMEDOUT' });
  }
  if (typeof code === 'number') {
    log.warn(`${label}: server returned error code`, { code, message, status });
    return new ShareApiError(failure);
  }
  const { statusText = '', text = '' } = cause instanceof ApiHttpError ? cause : {};
  const quoted = text && ` - Response: ${text.slice(0, maxQuotedLength)}`;
  return new ShareApiError({ ...failure, message: `HTTP error ${status}: ${statusText}${quoted}` });
}
