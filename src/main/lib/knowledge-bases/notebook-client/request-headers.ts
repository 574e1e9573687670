import type { AccountAccessToken } from '#main/auth/auth-token-service.ts';
import { delay } from '#shared/async/abort.ts';

/** Supplies the account's access token. */
export interface NotebookTokenSource {
  getToken(): AccountAccessToken | null;
  /** Returns a new token, or null if there is none. */
  update(): Promise<AccountAccessToken | null>;
}

export interface HeaderOptions {
  extraHeaders?: Record<string, string>;
  authTokenWaitTimeoutMs?: number;
  authTokenWaitIntervalMs?: number;
}

const TOKEN_REFRESH_BUFFER_MS = 60_000;
const DEFAULT_AUTH_TOKEN_WAIT_TIMEOUT_MS = 5000;
const DEFAULT_AUTH_TOKEN_WAIT_INTERVAL_MS = 200;

/** Returns the headers of a request. Without a token source, the request is anonymous. */
export async function getRequestHeaders(
  authTokenService: NotebookTokenSource | undefined,
  forceRefresh: boolean,
  options: HeaderOptions = {},
): Promise<Record<string, string>> {
  const headers = { Accept: 'application/json', ...options.extraHeaders };
  if (!authTokenService) return headers;
  let token = forceRefresh ? await authTokenService.update() : authTokenService.getToken();
  const isFresh = token && token.expireTime - Date.now() > TOKEN_REFRESH_BUFFER_MS;
  if (!isFresh && !forceRefresh) token = await authTokenService.update();
  // After a start, the account may still be restoring its session.
  token ??= await waitForNotebookAuthToken(authTokenService, options);
  if (!token) throw new Error('Lomira notebook auth token unavailable');
  return { ...headers, Authorization: `Bearer ${token.accessToken}` };
}

function waitForNotebookAuthToken(
  service: NotebookTokenSource,
  {
    authTokenWaitTimeoutMs = DEFAULT_AUTH_TOKEN_WAIT_TIMEOUT_MS,
    authTokenWaitIntervalMs = DEFAULT_AUTH_TOKEN_WAIT_INTERVAL_MS,
  }: HeaderOptions,
): Promise<AccountAccessToken | null> {
  return poll(() => service.getToken() ?? undefined, {
    timeoutMs: authTokenWaitTimeoutMs,
    intervalMs: authTokenWaitIntervalMs,
  }).then((token) => token ?? null);
}

/** Calls `read` until it returns a value. Returns undefined once the time is up. */
export async function poll<Value>(
  read: () => Value | undefined,
  { timeoutMs, intervalMs }: { timeoutMs: number; intervalMs: number },
): Promise<Value | undefined> {
  const deadline = Date.now() + timeoutMs;
  for (;;) {
    const value = read();
    if (value !== undefined || Date.now() >= deadline) return value;
    await delay(intervalMs);
  }
}
