import { type Reply, type Call, formOf, json, languageOf, type Route } from '../core/call.ts';
import { accountRoutes } from './account-api.ts';
import type { Accounts, Tokens } from './accounts.ts';
import { AuthorizationCodes, readAuthorizationRequest } from './authorization-codes.ts';
import { DeviceAuthorizations } from './device-authorizations.ts';
import { readTargetTeam } from './identities.ts';
import { type Messenger, QrSignIn } from './qr-sign-in.ts';
import { brokenLinkPage, signInPage } from './sign-in-page.ts';
import { tenantLookupRoute } from './tenant-lookup.ts';

/** The tokens of a grant, or its OAuth error code. */
type GrantResult = (Tokens & { nonce?: string | null }) | string;

const pagePath = '/oauth2/auth';

/** The identity service: OpenID Connect with PKCE, and the other ways to sign in. */
export class SignInService {
  readonly #accounts: Accounts;
  readonly #codes = new AuthorizationCodes();
  readonly #devices: DeviceAuthorizations;
  readonly #qr: QrSignIn;

  constructor(accounts: Accounts, messenger?: Messenger) {
    this.#accounts = accounts;
    this.#devices = new DeviceAuthorizations(accounts);
    this.#qr = new QrSignIn({ accounts, codes: this.#codes, messenger });
  }

  get routes(): Route[] {
    const { publicKeys } = this.#accounts.signer;
    return [
      {
        method: 'GET',
        path: '/.well-known/openid-configuration',
        handle: (call) => this.#describe(call),
      },
      { method: 'GET', path: '/.well-known/jwks.json', handle: () => json(publicKeys) },
      {
        method: 'GET',
        path: '/iam/login/config',
        handle: () => json({ login_browser: { default_browser: 'external' } }),
      },
      { method: 'GET', path: pagePath, isPage: true, handle: (call) => this.#showPage(call) },
      { method: 'POST', path: pagePath, isPage: true, handle: (call) => this.#decide(call) },
      { method: 'POST', path: '/auth/oauth/token', handle: (call) => this.#issueTokens(call) },
      { method: 'POST', path: '/auth/oauth/revoke', handle: (call) => this.#revoke(call) },
      tenantLookupRoute,
      ...this.#devices.routes,
      ...this.#qr.routes,
      ...accountRoutes(this.#accounts),
    ];
  }

  #describe({ url: { origin } }: Call): Reply {
    return json({
      issuer: origin,
      authorization_endpoint: origin + pagePath,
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

  #showPage(call: Call): Reply {
    const request = readAuthorizationRequest(call.url.searchParams);
    const language = languageOf(call);
    if (!request) return brokenLinkPage(language);
    const identities = this.#accounts.offeredIdentities;
    return signInPage({ language, identities, returnOrigin: new URL(request.redirectUri).origin });
  }

  #decide(call: Call): Reply {
    const request = readAuthorizationRequest(call.url.searchParams);
    if (!request) return brokenLinkPage(languageOf(call));
    const identity = this.#accounts.findOffered(formOf(call).get('identity'));
    return { status: 303, headers: { location: this.#codes.authorize(request, identity) } };
  }

  #issueTokens(call: Call): Reply {
    const form = formOf(call);
    const tokens = this.#grant(form);
    if (typeof tokens === 'string') return json({ error: tokens }, 400);
    const now = Math.floor(Date.now() / 1000);
    const idToken = this.#accounts.signer.sign({
      iss: call.url.origin,
      sub: tokens.identity.userId,
      aud: form.get('client_id') ?? '',
      iat: now,
      exp: now + tokens.expiresInSeconds,
      nonce: tokens.nonce ?? undefined,
    });
    return json({
      access_token: tokens.accessToken,
      token_type: 'Bearer',
      expires_in: tokens.expiresInSeconds,
      refresh_token: tokens.refreshToken,
      id_token: idToken,
    });
  }

  #grant(form: URLSearchParams): GrantResult {
    const accounts = this.#accounts;
    const field = (name: string): string => form.get(name) ?? '';
    switch (field('grant_type')) {
      case 'authorization_code': {
        const authorization = this.#codes.redeem(form);
        if (!authorization) return 'invalid_grant';
        return { ...accounts.signIn(authorization.identity), nonce: authorization.nonce };
      }
      case 'refresh_token':
        return accounts.refresh(field('refresh_token'), readTargetTeam(form)) ?? 'invalid_grant';
      case 'urn:ietf:params:oauth:grant-type:token-exchange':
        return accounts.exchangePersonalToken(field('subject_token')) ?? 'invalid_grant';
      case 'urn:ietf:params:oauth:grant-type:device_code': {
        const outcome = this.#devices.poll(field('device_code'));
        return typeof outcome === 'string' ? outcome : accounts.signIn(outcome);
      }
      default:
        return 'unsupported_grant_type';
    }
  }

  #revoke(call: Call): Reply {
    this.#accounts.signOut(formOf(call).get('token') ?? '');
    return json({});
  }
}
