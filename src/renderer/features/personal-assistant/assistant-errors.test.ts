import { TRPCClientError } from '@trpc/client';
import { expect, it } from 'vitest';
import { SpaceApiError } from '#shared/spaces/errors.ts';
import { InvalidResponseError } from './assistant-client.ts';
import { describeAssistantError, describeProfileError } from './assistant-errors.ts';

function rpcError(message: string, data: object): Error {
  const error = { message, code: -32_600, data: { httpStatus: 400, ...data } };
  return TRPCClientError.from({ error } as never);
}

it.each([
  [new SpaceApiError(401, 'token_expired'), 'HTTP 401 · token_expired', 'accessDenied'],
  [new SpaceApiError(504, 'gateway-timeout'), 'HTTP 504 · http_error', 'timedOut'],
  [new SpaceApiError(502, 'down'), 'HTTP 502 · down', 'serviceUnavailable'],
  [new SpaceApiError(404, 'gone'), 'HTTP 404 · gone', 'unknown'],
  [new InvalidResponseError(), 'invalid_response', 'invalidResponse'],
  [new DOMException('Stopped', 'AbortError'), 'request_aborted', 'cancelled'],
  [rpcError('This operation was aborted', {}), 'request_aborted', 'cancelled'],
  [rpcError('No', { code: 'BAD_REQUEST' }), 'IPC · BAD_REQUEST', 'unknown'],
  [rpcError('No', { code: 'lower' }), 'IPC · ipc_error', 'unknown'],
  [
    rpcError('No', { code: 'BAD_REQUEST', details: { requestValidation: 'too_big' } }),
    'IPC · BAD_REQUEST · too_big',
    'invalidRequest',
  ],
  [rpcError('RPC_CHANNEL_CLOSED', {}), 'IPC · ipc_error', 'connectionInterrupted'],
  [new TypeError('x'), 'TypeError', 'unknown'],
  ['a text', 'unknown_error', 'unknown'],
])('describes %s as "%s"', (error, short, reason) => {
  expect(describeAssistantError(error)).toBe(short);
  expect(describeProfileError(error, String)).toBe(
    `personalAssistant.profileError.reason.${reason}`,
  );
});
