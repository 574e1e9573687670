import { TRPCClientError } from '@trpc/client';
import { isConnectionLost, readRpcErrorDetails } from '#renderer/platform/rpc/error-classifiers.ts';
import { isRecord } from '#shared/json.ts';
import type { LabelKey } from '#shared/locale/page-texts.ts';
import { SpaceApiError } from '#shared/spaces/errors.ts';
import { InvalidResponseError } from './assistant-client.ts';

const shortName = /^[a-z]\w{0,47}$/i;
const rpcCode = /^[A-Z_]{2,40}$/;
const aborted = ['This operation was aborted', 'The operation was aborted.'];
const reasons = 'personalAssistant.profileError.reason';

/** Returns a short text that tells the support what has failed. It holds nothing that the user has written. */
export function describeAssistantError(error: unknown): string {
  if (error instanceof SpaceApiError) {
    return `HTTP ${error.status} · ${shortName.test(error.code) ? error.code : 'http_error'}`;
  }
  if (error instanceof InvalidResponseError) return 'invalid_response';
  if (!(error instanceof Error)) return 'unknown_error';
  if (error.name === 'AbortError') return 'request_aborted';
  if (error instanceof TRPCClientError) {
    if (aborted.includes(error.message)) return 'request_aborted';
    const data: unknown = error.data;
    const code = isRecord(data) ? String(data.code) : '';
    const { requestValidation } = readRpcErrorDetails(error) ?? {};
    return ['IPC', rpcCode.test(code) ? code : 'ipc_error', requestValidation]
      .filter((part) => typeof part === 'string')
      .join(' · ');
  }
  return shortName.test(error.name) ? error.name : 'unknown_error';
}

/** Says why the assistant's profile could not be read or created, and what to do. */
export function describeProfileError(error: unknown, t: (key: LabelKey) => string): string {
  return t(`${reasons}.${findReason(error)}`);
}

function findReason(error: unknown) {
  const status = error instanceof SpaceApiError ? error.status : undefined;
  if (status === 401 || status === 403) return 'accessDenied';
  if (status === 408 || status === 504) return 'timedOut';
  if (status !== undefined && status >= 500) return 'serviceUnavailable';
  if (error instanceof InvalidResponseError) return 'invalidResponse';
  if (readRpcErrorDetails(error)?.requestValidation !== undefined) return 'invalidRequest';
  if (describeAssistantError(error) === 'request_aborted') return 'cancelled';
  return isConnectionLost(error) ? 'connectionInterrupted' : 'unknown';
}
