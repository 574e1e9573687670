import { malformed } from '#main/auth/account-records/envelope.ts';
import { readTokenClaims } from '#main/auth/api/token-claims.ts';
import { isPlainAddress } from '#shared/profile/urls.ts';

export interface WebTokenCredential {
  token: string;
  /** In ISO 8601 format. */
  expiresAt: string;
}

/** Returns the token from the response's cookies. Throws if there is none or they disagree. */
export function readWebIdentityCredential(response: Response): WebTokenCredential {
  const tokens = new Set(response.headers.getSetCookie().flatMap(readTokenCookie));
  const [token] = tokens;
  if (token && tokens.size === 1) return webTokenCredential(token);
  throw malformed('identity response has no unambiguous token cookie');
}

/** Returns the token with the expiry from its claims. Throws if that is missing or past. */
export function webTokenCredential(token: string): WebTokenCredential {
  const { exp } = readTokenClaims(token) ?? {};
  const expiry = new Date(typeof exp === 'number' ? exp * 1000 : NaN);
  if (expiry.getTime() > Date.now()) return { token, expiresAt: expiry.toISOString() };
  throw malformed('identity token expiry is invalid');
}

export function requireWebIdentityOrigin(value: unknown): string {
  if (typeof value !== 'string') throw malformed('web identity origin is missing');
  if (!isPlainAddress(value)) throw malformed('web identity origin is invalid');
  return new URL(value).origin;
}

/** Returns the value of a "token" cookie that has not expired, as a list of at most one. */
function readTokenCookie(cookie: string): string[] {
  const [pair = [], ...attributes] = cookie.split(';').map((part) => {
    const [name = '', ...value] = part.split('=');
    return [name.trim().toLowerCase(), value.join('=').trim()] as const;
  });
  const [name, token = ''] = pair;
  const { 'max-age': maxAge, expires } = Object.fromEntries(attributes);
  const isOver = maxAge === undefined ? Date.parse(expires ?? '') <= Date.now() : isSpent(maxAge);
  return name === 'token' && !isOver ? [token] : [];
}

function isSpent(maxAge: string): boolean {
  return /^-?\d+$/.test(maxAge) && Number(maxAge) <= 0;
}
