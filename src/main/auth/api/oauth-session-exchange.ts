import { isRecord } from '#shared/json.ts';
import { ApiResponseError } from './api-http-error.ts';
import type { ApiRequestOptions, NuvikWorkApiSession } from './api-session.ts';
import { readTokenClaims } from './token-claims.ts';

export interface ExchangedCredential {
  token: string;
  /** Milliseconds since the epoch. */
  expiresAt: number;
}

type ExchangeOptions = Pick<ApiRequestOptions, 'beforeSend' | 'onResponseFailure'> & {
  signal?: AbortSignal;
};

/** Obtains a separate session token for a component that must not see the application's own. */
export class OAuthSessionExchangeClient {
  readonly #session: Pick<NuvikWorkApiSession, 'request'>;

  constructor(session: Pick<NuvikWorkApiSession, 'request'>) {
    this.#session = session;
  }

  async exchange({ signal, ...options }: ExchangeOptions = {}): Promise<ExchangedCredential> {
    const request = { method: 'POST', path: '/auth/oauth/session', signal };
    const { status, data, requestId } = await this.#session.request(request, options);
    const credential = parseCredential(data, Date.now());
    if (credential) return credential;
    throw new ApiResponseError(status, 'Invalid OAuth session exchange response', requestId);
  }
}

/** Returns null unless the response and the token's claims agree on an expiry in the future. */
export function parseCredential(data: unknown, now: number): ExchangedCredential | null {
  if (!isRecord(data)) return null;
  const { token, expires_at: expiry } = data;
  if (typeof token !== 'string' || typeof expiry !== 'string') return null;
  const form = /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d(\.\d+)?(Z|\+00:00)$/;
  const expiresAt = form.test(expiry) ? Date.parse(expiry) : NaN;
  // `Date.parse` rolls an impossible date such as 30 February over into March.
  const isReal =
    expiresAt > now && new Date(expiresAt).toISOString().startsWith(expiry.slice(0, 19));
  const { exp, aud, sub, user_id: userId = sub } = readTokenClaims(token) ?? {};
  const hasSubject =
    (aud === 'user' || aud === 'biz') && typeof sub === 'string' && sub !== '' && userId === sub;
  const isSameTime = typeof exp === 'number' && exp * 1000 === expiresAt;
  return isReal && isSameTime && hasSubject ? { token, expiresAt } : null;
}
