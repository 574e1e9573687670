import { createHash, randomUUID } from 'node:crypto';
import { ExpiringMap } from './expiring-map.ts';
import type { Identity } from './identities.ts';

export interface AuthorizationRequest {
  clientId: string;
  redirectUri: string;
  challenge: string;
  nonce: string | null;
  state: string | null;
}

type Authorization = AuthorizationRequest & { identity: Identity };

const codeLifetimeMs = 2 * 60_000;

/** Issues single-use authorisation codes and checks their PKCE verifier. */
export class AuthorizationCodes {
  readonly #codes = new ExpiringMap<Authorization>(codeLifetimeMs);

  /** Returns the callback URL: with a code for the identity, or with an error if the user declined. */
  authorize(request: AuthorizationRequest, identity: Identity | undefined): string {
    const callback = new URL(request.redirectUri);
    if (identity) {
      const code = randomUUID();
      this.#codes.set(code, { ...request, identity });
      callback.searchParams.set('code', code);
    } else {
      callback.searchParams.set('error', 'access_denied');
    }
    if (request.state) callback.searchParams.set('state', request.state);
    return callback.href;
  }

  redeem(form: URLSearchParams): Authorization | undefined {
    const authorization = this.#codes.take(form.get('code') ?? '');
    const verifier = form.get('code_verifier') ?? '';
    const isValid =
      authorization?.clientId === form.get('client_id') &&
      authorization.redirectUri === form.get('redirect_uri') &&
      authorization.challenge === createHash('sha256').update(verifier).digest('base64url');
    return isValid ? authorization : undefined;
  }
}

/** Returns undefined unless it is a code request with PKCE that redirects to this computer. */
export function readAuthorizationRequest(query: URLSearchParams): AuthorizationRequest | undefined {
  const clientId = query.get('client_id');
  const redirectUri = query.get('redirect_uri') ?? '';
  const challenge = query.get('code_challenge');
  const isLoopback =
    URL.canParse(redirectUri) &&
    ['127.0.0.1', '[::1]', 'localhost'].includes(new URL(redirectUri).hostname) &&
    new URL(redirectUri).protocol === 'http:';
  const isCodeFlow =
    query.get('response_type') === 'code' && query.get('code_challenge_method') === 'S256';
  if (!clientId || !challenge || !isLoopback || !isCodeFlow) return undefined;
  return { clientId, redirectUri, challenge, nonce: query.get('nonce'), state: query.get('state') };
}
