import * as z from 'zod';
import type { GoogleToken } from '#shared/app-connectors/google-auth.ts';
import { assertSuccess } from '../error-text.ts';
import {
  type AuthorizationCallback,
  type PkceFlow,
  PkceFlows,
} from '../../worker-kit/pkce-flows.ts';
import type { GoogleAuth } from './google-auth.ts';
import { exchangeGoogleAuthorizationCode, type TokenEndpoint } from './token-endpoint.ts';

interface Deps {
  auth: GoogleAuth;
  endpoint: TokenEndpoint;
  authorizationUrl: string;
  userInfoUrl: string;
}

const userInfoSchema = z.object({ sub: z.string(), email: z.string().optional() });

/** Signs the user in with an authorization code and PKCE. */
export class GoogleSignIn {
  readonly #deps: Deps;
  readonly #flows: PkceFlows;

  constructor(deps: Deps) {
    this.#deps = deps;
    this.#flows = new PkceFlows({ service: 'Google', log: deps.endpoint.log });
  }

  /** Returns the page on which the user signs in. Replaces a flow that was started before. */
  startGooglePkceAuth(request: { redirectUri: string; scopes: string[] }): {
    authUrl: string;
    state: string;
  } {
    const { auth, endpoint, authorizationUrl } = this.#deps;
    const { clientId, source, version } = auth.requireConfig();
    const { redirectUri, scopes, codeChallenge, state } = this.#flows.begin(request);
    const url = new URL(authorizationUrl);
    url.search = new URLSearchParams({
      response_type: 'code',
      client_id: clientId,
      redirect_uri: redirectUri,
      scope: scopes.join(' '),
      code_challenge: codeChallenge,
      code_challenge_method: 'S256',
      state,
      access_type: 'offline',
      prompt: 'consent',
    }).toString();
    endpoint.log.info('Google PKCE auth URL generated', {
      scopes: scopes.length,
      source,
      version,
    });
    return { authUrl: url.href, state };
  }

  /** Signs the user in and returns the account. */
  complete(callback: AuthorizationCallback): Promise<string> {
    return this.#flows.complete(callback, async (flow, code) => {
      const token = await this.#exchange(flow, code);
      if (!this.#flows.isCurrent(flow)) throw new Error('Authentication cancelled');
      this.#deps.auth.signIn(token);
      return token.account;
    });
  }

  cancel(): void {
    this.#flows.cancel();
  }

  async #exchange(flow: PkceFlow, code: string): Promise<GoogleToken> {
    const { auth, endpoint } = this.#deps;
    const { redirectUri, codeVerifier } = flow;
    const config = auth.requireConfig();
    const exchange = { code, redirectUri, config, codeVerifier };
    const issued = await exchangeGoogleAuthorizationCode(endpoint, exchange);
    const account = await this.#readAccount(issued.accessToken);
    return { ...issued, scopes: issued.scopes ?? flow.scopes, account };
  }

  async #readAccount(accessToken: string): Promise<string> {
    const { endpoint, userInfoUrl } = this.#deps;
    const headers = { Authorization: `Bearer ${accessToken}` };
    const response = await endpoint.fetch(userInfoUrl, {
      headers,
      signal: AbortSignal.timeout(30_000),
    });
    await assertSuccess(response, 'Failed to read the Google account:');
    const { sub, email } = userInfoSchema.parse(await response.json());
    return email ?? sub;
  }
}
