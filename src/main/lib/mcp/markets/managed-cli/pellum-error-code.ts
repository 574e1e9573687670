import { ApiHttpError } from '#main/auth/api/api-http-error.ts';
import { errorCode, errorMessage, errorName } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';

/** The codes with which the messaging product's hub explains a refusal. */
const knownCodes: ReadonlySet<unknown> = new Set([
  'PELLUM_CANDIDATE_EXPIRED',
  'PELLUM_IDENTITY_CHANGED',
  'PELLUM_IDENTITY_UNAVAILABLE',
  'PELLUM_INVALID_MCP_URL',
]);
const codePattern = /^(PELLUM|KPW)_[A-Z_]+$/;

/** Returns the code by which pages explain a failed import from the messaging product's hub. */
export function pellumErrorCode(error: unknown): string {
  const code = errorCode(error);
  if (errorName(error) === 'KpwManagedAuthError' && code) return code;
  if (error instanceof ApiHttpError) {
    const published = readPayloadCode(error.payload);
    return knownCodes.has(published) ? String(published) : `PELLUM_HTTP_${error.status}`;
  }
  const message = errorMessage(error);
  return knownCodes.has(message) || codePattern.test(message) ? message : 'PELLUM_REQUEST_FAILED';
}

function readPayloadCode(payload: unknown): unknown {
  if (!isRecord(payload)) return undefined;
  return payload.code ?? (isRecord(payload.detail) ? payload.detail.code : undefined);
}
