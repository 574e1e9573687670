import * as z from 'zod';
import type { AccountService } from '#main/auth/account-service.ts';
import { fixedToken } from '#main/auth/api/api-session.ts';
import { AuthError } from '#main/auth/auth-error.ts';
import {
  type AuthData,
  isSameIdentity,
  type WebIdentitySession,
} from '#main/auth/credential/credential.ts';
import { type LoginServices, requireNativeOAuthConfiguration } from './login-services.ts';
import { refreshNativeOAuth } from './native-oauth.ts';
import { requestJson } from './oauth-requests.ts';
import {
  readWebIdentityCredential,
  requireWebIdentityOrigin,
  type WebTokenCredential,
} from './web-identity-credential.ts';

interface WebIdentityRecoveryDeps {
  services: LoginServices;
  accounts: AccountService;
  /** Records each step, so that a rotated refresh token survives a failure of the next one. */
  onProgress: (change: Partial<AuthData>) => void;
}

interface WebIdentitySelection {
  origin: string;
  sessionToken: string;
  identity: { isBiz: boolean; teamId: string | null };
  signal?: AbortSignal;
}

export function webIdentityOriginOf(services: LoginServices, { endpoints }: AuthData): string {
  return requireWebIdentityOrigin(
    endpoints.webIdentityApiOrigin ?? requireNativeOAuthConfiguration(services).origin,
  );
}

/** Asks the account website for a token of one of the user's identities. The caller must verify it. */
export async function selectWebIdentity(
  { fetch }: LoginServices,
  { origin, sessionToken, identity, signal }: WebIdentitySelection,
): Promise<WebTokenCredential> {
  const body = new URLSearchParams({
    target: identity.isBiz ? 'biz' : 'c',
    team_id: identity.teamId ?? '',
  });
  const { response } = await requestJson(
    { operation: 'web-identity', fetch, signal },
    `${origin}/auth/web/identity`,
    { method: 'POST', headers: { authorization: `Bearer ${sessionToken}` }, body },
    z.object({}),
  );
  return readWebIdentityCredential(response);
}

/**
 * Obtains a new token from the account website: renews the OAuth authorisation, exchanges it for a website
 * session, selects the identity there and verifies the resulting token. Returns the change that settles the
 * session.
 */
export async function recoverWebIdentity(
  credential: AuthData,
  { sessionId }: WebIdentitySession,
  { services, accounts, onProgress }: WebIdentityRecoveryDeps,
): Promise<Partial<AuthData> & Pick<AuthData, 'token'>> {
  const { endpoints, user } = credential;
  const origin = webIdentityOriginOf(services, credential);
  const restoring = { sessionId, phase: 'restoring' } as const;
  onProgress({ webIdentitySession: restoring });
  const authorization = await refreshNativeOAuth(services, credential);
  onProgress({ refreshToken: authorization.refreshToken });

  const session = await accounts.exchangeSession(endpoints, fixedToken(authorization.token));
  const expiresAt = new Date(session.expiresAt).toISOString();
  const restore = { kind: 'authorization', token: session.token, expiresAt } as const;
  onProgress({ webIdentitySession: { ...restoring, restore } });

  const selection = { origin, sessionToken: session.token, identity: user };
  const candidate = await selectWebIdentity(services, selection);
  onProgress({ webIdentitySession: { ...restoring, restore: { ...restore, candidate } } });

  const account = await accounts.readAccount(endpoints, fixedToken(candidate.token));
  if (!isSameIdentity(account.user, user)) {
    throw new AuthError(
      'IDENTITY_MISMATCH',
      'switched token user does not match the selected account',
    );
  }
  return { ...candidate, webIdentitySession: { sessionId, phase: 'active' } };
}
