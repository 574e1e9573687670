import { errorCode, errorMessage } from '#shared/errors.ts';

const unavailableCodes: ReadonlySet<unknown> = new Set([
  'ENOTFOUND',
  'EAI_AGAIN',
  'ECONNREFUSED',
  'ECONNRESET',
  'ETIMEDOUT',
  'UND_ERR_BODY_TIMEOUT',
  'UND_ERR_CONNECT_TIMEOUT',
  'UND_ERR_SOCKET',
]);
const fetchFailure = /^(fetch failed|failed to fetch)$/i;
const detailFields = ['code', 'errno', 'syscall', 'address', 'port'] as const;

/** Returns whether an error, or one of its causes, means that the market could not be reached. */
export function isNetworkUnavailable(error: unknown): boolean {
  const seen = new Set<unknown>();
  for (let current = error; isObject(current) && !seen.has(current); current = current.cause) {
    seen.add(current);
    const { name, message } = current;
    if (name === 'AbortError' || name === 'TimeoutError') return true;
    if (unavailableCodes.has(errorCode(current))) return true;
    if (current instanceof TypeError && fetchFailure.test(String(message))) return true;
  }
  return false;
}

/** Returns one line that also names the system error behind a failed request. */
export function formatErrorDetail(error: unknown): string {
  if (!(error instanceof Error)) return String(error);
  const text = error.name === 'Error' ? error.message : `${error.name}: ${error.message}`;
  const { cause } = error;
  if (!isObject(cause)) return text;
  const facts = detailFields.flatMap((field) => {
    const value = cause[field];
    return typeof value === 'string' || typeof value === 'number' ? [`${field}=${value}`] : [];
  });
  const message = cause instanceof Error ? errorMessage(cause) : '';
  if (message) facts.push(message);
  return facts.length > 0 ? `${text} [cause: ${facts.join(', ')}]` : text;
}

function isObject(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null;
}
