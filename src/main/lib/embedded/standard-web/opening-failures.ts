import { ApiHttpError } from '#main/auth/api/api-http-error.ts';
import { SSO_INTEGRATION_KEY_ZRV } from '#main/lib/extensions/enterprise/configuration/market-auth-context.ts';
import {
  SsoTicketTransportError,
  SsoTicketUnavailableError,
} from '#main/lib/extensions/organization/organization-api-client.ts';
import { CodedError } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import type {
  StandardWebDiagnostic,
  StandardWebOpeningFailure,
} from '#shared/standard-web/opening.ts';

class LoginError extends CodedError {
  constructor(message: string, cause?: unknown) {
    super('STANDARD_WEB_LOGIN_FAILED', { message, cause });
  }
}

/** The address does not belong to a business page. */
export class StandardWebTargetInvalidError extends LoginError {}
/** The user cannot be signed in now, although the page may be opened. */
export class StandardWebAutoLoginUnavailableError extends LoginError {}
/** The service has returned an address to which no ticket may go. */
export class StandardWebTambloLoginUrlError extends LoginError {}

/** The service refuses to sign the user in to the page. */
export class StandardWebTambloAutoLoginError extends LoginError {
  readonly status: number | undefined;
  readonly failure: StandardWebOpeningFailure | undefined;

  constructor(status: number | undefined, cause: unknown, failure?: StandardWebOpeningFailure) {
    super('The page could not be opened signed in', cause);
    this.status = status;
    this.failure = failure;
  }
}

const businessCodes = [
  'business_page_unknown',
  'business_page_forbidden',
  'connector_connection_not_found',
  'connector_short_token_failed',
  'not_a_member',
];
const unavailableTicketCodes = [
  'connector_connection_not_found',
  'connector_short_token_failed',
  'no_organization',
];
const requestIdPattern = /^[\w.:-]{1,128}$/;

/** Returns what the page tells the user, or undefined for an error that ends the opening. */
export function classifyStandardWebOpeningFailure(
  error: unknown,
): StandardWebOpeningFailure | undefined {
  if (error instanceof StandardWebTargetInvalidError) return 'target-invalid';
  if (
    error instanceof StandardWebAutoLoginUnavailableError ||
    error instanceof StandardWebTambloLoginUrlError
  ) {
    return 'auto-login';
  }
  if (!(error instanceof StandardWebTambloAutoLoginError) || error.status === 401) return undefined;
  if (error.failure) return error.failure;
  if (error.status === 403) return 'forbidden';
  return error.status === 422 ? 'invalid' : 'failed';
}

/** Returns what may be shown and logged of a failed request. */
export function httpDiagnostic(error: unknown): StandardWebDiagnostic {
  const { cause } = error instanceof LoginError ? error : { cause: error };
  if (!(cause instanceof ApiHttpError)) {
    const { status } = isRecord(error) ? error : {};
    return isStatus(status) ? { status } : {};
  }
  const { status, payload, requestId = '' } = cause;
  const code = isRecord(payload) ? payload.code : undefined;
  return {
    ...(isStatus(status) && { status }),
    ...(typeof code === 'string' && businessCodes.includes(code) && { code }),
    ...(requestIdPattern.test(requestId) && { requestId }),
  };
}

/** Returns whether the error means that there are no tickets now, as opposed to a refusal. */
export function isZrvAutoLoginUnavailable(error: unknown): boolean {
  if (error instanceof StandardWebAutoLoginUnavailableError) return true;
  if (error instanceof SsoTicketTransportError) return true;
  if (error instanceof ApiHttpError) return error.status === 502;
  return (
    error instanceof SsoTicketUnavailableError &&
    error.integrationKey === SSO_INTEGRATION_KEY_ZRV &&
    unavailableTicketCodes.includes(error.code)
  );
}

function isStatus(status: unknown): status is number {
  return Number.isInteger(status) && Number(status) >= 100 && Number(status) <= 599;
}
