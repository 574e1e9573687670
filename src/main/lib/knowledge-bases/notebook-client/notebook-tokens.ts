import type { TokenSource } from '#main/auth/api/api-session.ts';
import type { AccountAccessToken } from '#main/auth/auth-token-service.ts';
import { delay } from '#shared/async/abort.ts';

/** Supplies the account's access token. */
export interface NotebookTokenSource {
  getToken(): AccountAccessToken | null;
  /** Returns a new token, or null if there is none. */
  update(): Promise<AccountAccessToken | null>;
}

export interface TokenWaitOptions {
  authTokenWaitTimeoutMs?: number;
  authTokenWaitIntervalMs?: number;
}

const TOKEN_REFRESH_BUFFER_MS = 60_000;
const DEFAULT_AUTH_TOKEN_WAIT_TIMEOUT_MS = 5000;
const DEFAULT_AUTH_TOKEN_WAIT_INTERVAL_MS = 200;

/** Returns tokens that are waited for, because after a start the account may still be restoring its session. */
export function createNotebookTokens(
  service: NotebookTokenSource | undefined,
  options: TokenWaitOptions,
): TokenSource {
  const renew = async (): Promise<string | null> => {
    const token = (await service?.update()) ?? (await waitForNotebookAuthToken(service, options));
    return token?.accessToken ?? null;
  };
  return {
    async ensureFreshAccessToken() {
      const token = service?.getToken();
      const isFresh = token && token.expireTime - Date.now() > TOKEN_REFRESH_BUFFER_MS;
      return isFresh ? token.accessToken : renew();
    },
    recoverAccessTokenFromUnauthorized: renew,
  };
}

async function waitForNotebookAuthToken(
  service: NotebookTokenSource | undefined,
  {
    authTokenWaitTimeoutMs = DEFAULT_AUTH_TOKEN_WAIT_TIMEOUT_MS,
    authTokenWaitIntervalMs = DEFAULT_AUTH_TOKEN_WAIT_INTERVAL_MS,
  }: TokenWaitOptions,
): Promise<AccountAccessToken | undefined> {
  if (!service) return undefined;
  const limits = { timeoutMs: authTokenWaitTimeoutMs, intervalMs: authTokenWaitIntervalMs };
  return poll(() => service.getToken() ?? undefined, limits);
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
