import { normalizeAuthorityOrigin } from '#main/auth/identity/identity-key.ts';
import { isRecord } from '#shared/json.ts';

/** Where the tokens of a sign-in came from and where they may be sent. */
export interface AuthEndpointContext {
  /** Absent for sign-ins that use neither protocol, such as the device flow. */
  protocol?: 'native-oauth' | 'native-oauth-iam-business';
  /** The issuer of the tokens. */
  authOrigin: string;
  /** The API that accepts the tokens. It also determines the authority of the identity. */
  apiOrigin: string;
  oauthOrigin?: string;
  webIdentityApiOrigin?: string;
}

/** Reads the endpoints of a stored record, dropping invalid origins. Returns undefined if none are usable. */
export function normalizeEndpointContext(value: unknown): Partial<AuthEndpointContext> | undefined {
  if (!isRecord(value)) return undefined;
  const { protocol } = value;
  const authOrigin = readOrigin(value.authOrigin);
  const apiOrigin = readOrigin(value.apiOrigin);
  if (protocol === 'native-oauth-iam-business') {
    const oauthOrigin = readOrigin(value.oauthOrigin);
    const webIdentityApiOrigin = readOrigin(value.webIdentityApiOrigin);
    return { protocol, authOrigin, apiOrigin, oauthOrigin, webIdentityApiOrigin };
  }
  if (!authOrigin && !apiOrigin) return undefined;
  if (protocol === 'native-oauth') return { protocol, authOrigin, apiOrigin };
  return protocol === undefined ? { authOrigin, apiOrigin } : undefined;
}

function readOrigin(value: unknown): string | undefined {
  return typeof value === 'string' ? (normalizeAuthorityOrigin(value) ?? undefined) : undefined;
}
