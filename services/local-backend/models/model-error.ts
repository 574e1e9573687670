import { type Reply, json } from '../core/call.ts';

const errorTypes: Record<number, string> = {
  400: 'invalid_request_error',
  401: 'authentication_error',
  402: 'billing_error',
  403: 'permission_error',
  429: 'rate_limit_error',
  529: 'overloaded_error',
};

/** Returns an error response in the format of the Messages API. */
export function modelError(status: number, message: string): Reply {
  const type = errorTypes[status] ?? 'api_error';
  return json({ type: 'error', error: { type, message } }, status);
}
