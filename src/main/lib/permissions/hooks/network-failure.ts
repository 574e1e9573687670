import { isRecord } from '#shared/json.ts';

const failureCodes = [
  'ECONNREFUSED',
  'ECONNRESET',
  'ECONNABORTED',
  'ENOTFOUND',
  'EAI_AGAIN',
  'ETIMEDOUT',
  'EHOSTUNREACH',
  'ENETUNREACH',
  'ENETDOWN',
  'EPIPE',
  'UND_ERR_CONNECT_TIMEOUT',
  'UND_ERR_HEADERS_TIMEOUT',
  'UND_ERR_BODY_TIMEOUT',
  'UND_ERR_SOCKET',
];
const failureMessage =
  /net::ERR_(?:CONNECTION_(?:REFUSED|RESET|CLOSED|FAILED|TIMED_OUT)|NAME_NOT_RESOLVED|INTERNET_DISCONNECTED|NETWORK_CHANGED|ADDRESS_UNREACHABLE|TIMED_OUT)\b/;
const maxDepth = 5;

/** Returns whether an error, or one of its causes, means that a request never got a response. */
export function isNetworkFailure(error: unknown, depth = 0): boolean {
  if (!isRecord(error) || depth > maxDepth) return false;
  const { code, message, cause } = error;
  const isFailure =
    failureCodes.includes(String(code)) ||
    (typeof message === 'string' && failureMessage.test(message));
  return isFailure || isNetworkFailure(cause, depth + 1);
}
