import { createHash, randomUUID } from 'node:crypto';
import { type Answer, type Call, json, languageOf, type Route } from '../core/call.ts';
import type { Access, Accounts, Tokens } from './accounts.ts';
import type { Identity } from './identities.ts';
import { brokenLinkPage, signInPage } from './sign-in-page.ts';

/** What the application asked for when it opened the sign-in page. */
interface SignInRequest {
  clientId: string;
  redirectUri: string;
  challenge: string;
  nonce: string | null;
}

const codeLifetime = 2 * 60 * 1000;

/** OpenID Connect with PKCE, and what the application reads about the account. */
export class SignInService {
  readonly #accounts: Accounts;
  /** The codes on their way from the browser to the application; each is good once. */
  readonly #codes = new Map<string, SignInRequest & { identity: Identity; expiresAt: number }>();

  constructor(accounts: Accounts) {
    this.#accounts = accounts;
  }

  get routes(): Route[] {
    const accounts = this.#accounts;
    const forUser =
      (read: (access: Access) => object) =>
      (call: Call): Answer =>
        json(read(accounts.requireAccess(call)));
    return [
      { method: 'GET', path: '/.well-known/openid-configuration', handle: describe },
      {
        method: 'GET',
        path: '/.well-known/jwks.json',
        handle: () => json(accounts.signer.publicKeys),
      },
      { method: 'GET', path: '/oauth2/auth', isPage: true, handle: (call) => this.#ask(call) },
      { method: 'POST', path: '/oauth2/auth', isPage: true, handle: (call) => this.#decide(call) },
      { method: 'POST', path: '/auth/oauth/token', handle: (call) => this.#giveTokens(call) },
      { method: 'POST', path: '/auth/oauth/revoke', handle: (call) => this.#signOut(call) },
      {
        method: 'POST',
        path: '/auth/oauth/session',
        handle: forUser((access) => {
          const { token, expiresAt } = accounts.issueAccessToken(access);
          return { token, expires_at: new Date(expiresAt).toISOString() };
        }),
      },
      {
        method: 'GET',
        path: '/auth/oauth/identities',
        handle: forUser(({ identity }) => ({
          identities: accounts.identitiesOf(identity).map(describeIdentity),
        })),
      },
      {
        method: 'GET',
        path: '/user/info',
        handle: forUser(({ identity }) => describeUser(identity)),
      },
      {
        method: 'GET',
        path: '/biz/user/v1/access-status',
        handle: forUser(({ identity: { organization } }) => ({
          access: 'allowed',
          org_id: organization?.id ?? null,
          team_id: organization?.teamId ?? null,
        })),
      },
    ];
  }

  #ask(call: Call): Answer {
    const request = readSignInRequest(call.url.searchParams);
    const language = languageOf(call);
    if (!request) return brokenLinkPage(language);
    const { identities } = this.#accounts;
    return signInPage({ language, identities, returnOrigin: new URL(request.redirectUri).origin });
  }

  #decide(call: Call): Answer {
    const request = readSignInRequest(call.url.searchParams);
    if (!request) return brokenLinkPage(languageOf(call));
    const choice = formOf(call).get('identity');
    const identity = this.#accounts.identities.find(({ id }) => id === choice);
    const target = new URL(request.redirectUri);
    if (identity) {
      const code = randomUUID();
      this.#codes.set(code, { ...request, identity, expiresAt: Date.now() + codeLifetime });
      target.searchParams.set('code', code);
    } else {
      target.searchParams.set('error', 'access_denied');
    }
    const state = call.url.searchParams.get('state');
    if (state) target.searchParams.set('state', state);
    return { status: 303, headers: { location: target.href } };
  }

  #giveTokens(call: Call): Answer {
    const form = formOf(call);
    const grantType = form.get('grant_type');
    if (grantType === 'authorization_code') {
      const request = this.#redeem(form);
      if (!request) return json({ error: 'invalid_grant' }, 400);
      const tokens = this.#accounts.signIn(request.identity);
      return this.#tokenAnswer(call, tokens, request.clientId, request.nonce);
    }
    if (grantType === 'refresh_token') {
      const tokens = this.#accounts.refresh(form.get('refresh_token') ?? '', readTeam(form));
      if (!tokens) return json({ error: 'invalid_grant' }, 400);
      return this.#tokenAnswer(call, tokens, form.get('client_id') ?? '');
    }
    if (grantType === 'urn:ietf:params:oauth:grant-type:token-exchange') {
      const tokens = this.#accounts.exchangePersonalToken(form.get('subject_token') ?? '');
      if (!tokens) return json({ error: 'invalid_grant' }, 400);
      return this.#tokenAnswer(call, tokens, form.get('client_id') ?? '');
    }
    return json({ error: 'unsupported_grant_type' }, 400);
  }

  #redeem(form: URLSearchParams) {
    const code = form.get('code') ?? '';
    const request = this.#codes.get(code);
    this.#codes.delete(code);
    const isOurs =
      request !== undefined &&
      request.expiresAt > Date.now() &&
      request.clientId === form.get('client_id') &&
      request.redirectUri === form.get('redirect_uri') &&
      request.challenge === challengeOf(form.get('code_verifier') ?? '');
    return isOurs ? request : undefined;
  }

  #tokenAnswer(call: Call, tokens: Tokens, clientId: string, nonce?: string | null): Answer {
    const now = Math.floor(Date.now() / 1000);
    const idToken = this.#accounts.signer.sign({
      iss: call.url.origin,
      sub: tokens.identity.userId,
      aud: clientId,
      iat: now,
      exp: now + tokens.expiresInSeconds,
      ...(nonce && { nonce }),
    });
    return json({
      access_token: tokens.accessToken,
      token_type: 'Bearer',
      expires_in: tokens.expiresInSeconds,
      refresh_token: tokens.refreshToken,
      id_token: idToken,
    });
  }

  #signOut(call: Call): Answer {
    this.#accounts.signOut(formOf(call).get('token') ?? '');
    return json({});
  }
}

function describe({ url: { origin } }: Call): Answer {
  return json({
    issuer: origin,
    authorization_endpoint: `${origin}/oauth2/auth`,
    token_endpoint: `${origin}/auth/oauth/token`,
    revocation_endpoint: `${origin}/auth/oauth/revoke`,
    userinfo_endpoint: `${origin}/user/info`,
    jwks_uri: `${origin}/.well-known/jwks.json`,
    response_types_supported: ['code'],
    grant_types_supported: ['authorization_code', 'refresh_token'],
    subject_types_supported: ['public'],
    id_token_signing_alg_values_supported: ['ES256'],
    code_challenge_methods_supported: ['S256'],
    token_endpoint_auth_methods_supported: ['none'],
  });
}

function describeUser({ userId, name, organization }: Identity): object {
  return {
    sub: userId,
    user_id: userId,
    nickname: name,
    is_biz: organization !== undefined,
    ...(organization && {
      biz: {
        org_id: organization.id,
        org_name: organization.name,
        team_id: organization.teamId,
      },
    }),
  };
}

function describeIdentity({ userId, name, organization }: Identity): object {
  return {
    target: organization ? 'biz' : 'c',
    user_id: userId,
    nickname: name,
    org_id: organization?.id ?? null,
    org_name: organization?.name ?? null,
    team_id: organization?.teamId ?? null,
    member_status: 'active',
  };
}

/** Only a page on this computer may receive the answer. */
function readSignInRequest(query: URLSearchParams): SignInRequest | undefined {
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
  return { clientId, redirectUri, challenge, nonce: query.get('nonce') };
}

/** Which identity a refresh switches to: "c" is the personal one, "biz" that of a team. */
function readTeam(form: URLSearchParams): string | null | undefined {
  const target = form.get('target');
  if (!target) return undefined;
  return target === 'biz' ? (form.get('team_id') ?? '') : null;
}

function challengeOf(verifier: string): string {
  return createHash('sha256').update(verifier).digest('base64url');
}

function formOf({ body }: Call): URLSearchParams {
  return new URLSearchParams(body.toString());
}
