import { ApiHttpError, ApiResponseError, isUnauthorized } from '#main/auth/api/api-http-error.ts';
import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import { isProxyUnavailableFailure } from '#main/lib/network/network-error.ts';
import type { SessionErrorCode } from '#shared/cloud-sessions/protocol.ts';
import { RpcError } from '#shared/embedded-apps/errors.ts';
import { CodedError, errorCode, errorMessage, hasErrorCode } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import { CloudTaskError, type CloudTaskErrorCode } from '../connection/cloud-task-error.ts';

const codes = [
  'PROXY_UNAVAILABLE',
  /** The service no longer speaks with this version of the application. */
  'DESKTOP_UPGRADE_REQUIRED',
  'AUTH_REQUIRED',
  'QUOTA_EXCEEDED',
  'FORBIDDEN',
  'NOT_FOUND',
  'RATE_LIMITED',
  /** An input or an answer does not have the expected form. */
  'PROTOCOL_UNSUPPORTED',
  'NETWORK_UNAVAILABLE',
  /** The identity, the session or the window has changed since the operation started. */
  'STALE_CONTEXT',
  'CAPABILITY_UNAVAILABLE',
  'TASK_BUSY',
  'IDENTITY_NOT_READY',
  'CONFIG_INVALID',
  'CONNECTION_TIMEOUT',
  'ATTEMPT_CONFLICT',
  'ATTEMPT_UNRESOLVED',
  'STORAGE_FULL',
  'REMOTE_ACCESS_OFF',
  'ABORTED',
] as const;
export type CloudProviderErrorCode = (typeof codes)[number];

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    cloudProvider: CloudProviderErrorCode;
  }
}

/** The error of everything that reads and runs cloud tasks below their service. */
export class CloudProviderError extends CodedError {
  declare readonly code: CloudProviderErrorCode;

  constructor(code: CloudProviderErrorCode, cause?: unknown) {
    super(code, cause === undefined ? {} : { cause });
  }
}

const codesByStatus = new Map<number, CloudProviderErrorCode>([
  [401, 'AUTH_REQUIRED'],
  [402, 'QUOTA_EXCEEDED'],
  [403, 'FORBIDDEN'],
  [404, 'NOT_FOUND'],
  [429, 'RATE_LIMITED'],
]);

/** The reasons for which the session service refuses a request, whatever the status. */
const refusals: Record<SessionErrorCode, CloudProviderErrorCode> = {
  INVALID_REQUEST: 'PROTOCOL_UNSUPPORTED',
  SESSION_NOT_FOUND: 'NOT_FOUND',
  SESSION_BUSY: 'TASK_BUSY',
  QUESTION_CLOSED: 'NOT_FOUND',
  TASKS_UNAVAILABLE: 'CAPABILITY_UNAVAILABLE',
  STORAGE_FULL: 'STORAGE_FULL',
  DEVICE_OFFLINE: 'NETWORK_UNAVAILABLE',
  REMOTE_ACCESS_OFF: 'REMOTE_ACCESS_OFF',
};

const malformedAnswer =
  /^(?:History returned an invalid response|History pagination returned an invalid\/non-progressing cursor|Session API returned an invalid session record$)/;

/** Returns the code that explains a failure. Failures without an answer of the service are network failures. */
export function classifyCloudProviderError(error: unknown): CloudProviderErrorCode {
  const own = codes.find((code) => code === errorCode(error));
  if (own) return own;
  if (error instanceof LocalIdentityError)
    return hasErrorCode(error, 'IDENTITY_SCOPE_STALE') ? 'STALE_CONTEXT' : 'IDENTITY_NOT_READY';
  if (isProxyUnavailableFailure(error)) return 'PROXY_UNAVAILABLE';
  const body = error instanceof ApiHttpError ? error.payload : undefined;
  const details = error instanceof RpcError ? error.data : body;
  const reason = isRecord(details) ? String(details.code) : '';
  if (Object.hasOwn(refusals, reason)) return refusals[reason as SessionErrorCode];
  if (error instanceof ApiHttpError) {
    const { status } = error;
    if (status === 403 && reason === 'DESKTOP_UPGRADE_REQUIRED') return reason;
    const isRefused = status >= 400 && status < 500;
    return (
      codesByStatus.get(status) ?? (isRefused ? 'PROTOCOL_UNSUPPORTED' : 'NETWORK_UNAVAILABLE')
    );
  }
  if (isUnauthorized(error)) return 'AUTH_REQUIRED';
  const isMalformed =
    error instanceof ApiResponseError || malformedAnswer.test(errorMessage(error));
  return isMalformed ? 'PROTOCOL_UNSUPPORTED' : 'NETWORK_UNAVAILABLE';
}

/** The codes for which pages have no text of their own. */
const unnamedCodes: Record<
  Exclude<CloudProviderErrorCode, CloudTaskErrorCode>,
  CloudTaskErrorCode
> = {
  DESKTOP_UPGRADE_REQUIRED: 'CAPABILITY_UNAVAILABLE',
  CONFIG_INVALID: 'CAPABILITY_UNAVAILABLE',
  RATE_LIMITED: 'NETWORK_UNAVAILABLE',
  STORAGE_FULL: 'QUOTA_EXCEEDED',
  ABORTED: 'STALE_CONTEXT',
};

/** Returns the error that a service of cloud tasks throws for a failure below it. */
export function toCloudTaskError(error: unknown): CloudTaskError {
  if (error instanceof CloudTaskError) return error;
  const code = classifyCloudProviderError(error);
  const taskCode = isUnnamed(code) ? unnamedCodes[code] : code;
  return Object.assign(new CloudTaskError(taskCode), { cause: error });
}

function isUnnamed(code: CloudProviderErrorCode): code is keyof typeof unnamedCodes {
  return Object.hasOwn(unnamedCodes, code);
}
