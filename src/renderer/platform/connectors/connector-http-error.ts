import { errorMessage } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import { isCancelled } from '../rpc/error-classifiers.ts';

/** Why a recommended skill or connector could not be loaded. */
export interface FeaturedResourceFailure {
  cancelled: boolean;
  reason: 'CONNECTOR_NOT_AVAILABLE' | `HTTP_${number}` | 'TYPE_ERROR' | 'UNKNOWN';
}

/** The codes of requests that were given up because the page or the identity has changed. */
const cancellationCodes: ReadonlySet<unknown> = new Set([
  'ABORTED',
  'CANCELLED',
  'CLIENT_CLOSED_REQUEST',
  'IDENTITY_SCOPE_STALE',
]);

/** Classifies a failed request for a featured resource. */
export function mapConnectorHttpError(error: unknown): FeaturedResourceFailure {
  const message = errorMessage(error).replace(/^Failed to get skill detail: (?:Error: )?/, '');
  const { code, data, name } = (error ?? {}) as { code?: unknown; data?: unknown; name?: unknown };
  const details = isRecord(data) ? data : {};
  const cancelled =
    isCancelled(error) ||
    name === 'AbortError' ||
    [code, details.code, message].some((value) => cancellationCodes.has(value));
  return { cancelled, reason: findReason(message, details.httpStatus, name) };
}

function findReason(
  message: string,
  httpStatus: unknown,
  name: unknown,
): FeaturedResourceFailure['reason'] {
  if (message === 'CONNECTOR_NOT_AVAILABLE') return message;
  const [, text] = /(?:^|: )(?:HTTP error|API returned) ([45]\d\d)(?=:|$)/.exec(message) ?? [];
  const status = text === undefined ? httpStatus : Number(text);
  if (typeof status === 'number' && Number.isInteger(status) && status >= 400 && status < 600) {
    return `HTTP_${status}`;
  }
  return name === 'TypeError' ? 'TYPE_ERROR' : 'UNKNOWN';
}
