import { getNetworkRuntime } from '#main/lib/network/network-runtime.ts';
import { getAuthManagerV2 } from '../accounts.ts';
import { AuthError } from '../auth-error.ts';
import { sendWithTokenRecovery, type TokenSource } from './api-session.ts';

/**
 * Sends a request with the account's token, and once more with a new one if the server rejects it. The second request
 * stays within the session of the first.
 */
export function requestWithAccessTokenRefresh(
  accessToken: string,
  send: (accessToken: string) => Promise<Response>,
  tokens: TokenSource = getAuthManagerV2(),
): Promise<Response> {
  return sendWithTokenRecovery(tokens, accessToken, send);
}

/** Works like `fetch`, as the signed-in account. For downloads and streams; JSON services have `createServiceClient`. */
export async function fetchAsAccount(url: URL, init: RequestInit): Promise<Response> {
  const tokens = getAuthManagerV2();
  const signal = init.signal ?? undefined;
  const token = await tokens.ensureFreshAccessToken({ signal });
  if (!token) throw new AuthError('UNAUTHORIZED', 'identity is unavailable');
  const send = (current: string): Promise<Response> => {
    const headers = new Headers(init.headers);
    headers.set('authorization', `Bearer ${current}`);
    return getNetworkRuntime().getFetch()(url, { ...init, headers });
  };
  return sendWithTokenRecovery(tokens, token, send, signal);
}
