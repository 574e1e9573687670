import { type ServiceFailure, toApiError } from '#main/auth/api/service-client.ts';
import { CodedError } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';

interface Failure {
  status: number;
  message?: string;
  requestId?: string;
  retryAfterMs?: number;
  businessCode?: string | number;
  errorType?: string;
}

const maxTypeLength = 100;
const maxMessageLength = 500;

/** A market's service refused a request or answered with something unusable. */
export class MarketplaceApiHttpError extends CodedError {
  readonly status: number;
  readonly requestId: string | undefined;
  readonly retryAfterMs: number | undefined;
  readonly businessCode: string | number | undefined;

  constructor({ status, message, requestId, retryAfterMs, businessCode, errorType }: Failure) {
    super('ENTERPRISE_MARKET_API_ERROR', {
      message: message ?? `Marketplace API returned ${status}`,
      details: {
        httpStatus: String(status),
        ...(requestId && { requestId }),
        ...(businessCode !== undefined && { businessCode: String(businessCode) }),
        ...(errorType && { errorType: errorType.slice(0, maxTypeLength) }),
        ...(message && { errorMessage: message.slice(0, maxMessageLength) }),
      },
    });
    this.status = status;
    this.requestId = requestId;
    this.retryAfterMs = retryAfterMs;
    this.businessCode = businessCode;
  }
}

/** Converts a failed call of a market's service. */
export function toMarketplaceError(failure: ServiceFailure): Error {
  const { status, requestId, retryAfterMs, payload } = failure;
  if (status === undefined) return toApiError(failure);
  const { code, message, type } = isRecord(payload) ? payload : {};
  return new MarketplaceApiHttpError({
    status,
    requestId,
    retryAfterMs,
    message: typeof message === 'string' && message !== '' ? message : undefined,
    businessCode: typeof code === 'string' || typeof code === 'number' ? code : undefined,
    errorType: typeof type === 'string' ? type : undefined,
  });
}
