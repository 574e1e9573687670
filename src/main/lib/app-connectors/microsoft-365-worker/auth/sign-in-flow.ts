import type { CategoryLogger } from '#shared/logger.ts';
import {
  type AuthorizationCallback,
  type PkceFlow,
  PkceFlows,
} from '../../worker-kit/pkce-flows.ts';
import type { AddressMap } from '../cloud.ts';
import type { Microsoft365Auth } from './microsoft-365-auth.ts';

interface Deps {
  auth: Microsoft365Auth;
  mapAddress: AddressMap;
  log: CategoryLogger;
}

/** Signs the user in with an authorization code and PKCE. */
export class Microsoft365SignIn {
  readonly #deps: Deps;
  readonly #flows: PkceFlows;

  constructor(deps: Deps) {
    this.#deps = deps;
    this.#flows = new PkceFlows({ service: 'Microsoft 365', log: deps.log });
  }

  /** Returns the page on which the user signs in. Replaces a flow that was started before. */
  async start({ redirectUri, scopes }: { redirectUri?: string; scopes?: string[] }): Promise<{
    authUrl: string;
    state: string;
  }> {
    const { auth, mapAddress } = this.#deps;
    // Microsoft compares the address with the registered "http://localhost", which has no path.
    const target = (redirectUri ?? auth.defaultRedirectUri)?.replace(/^(http:\/\/[^/]+)\/$/, '$1');
    if (!target) throw new Error('The Microsoft 365 sign-in has no redirect address');
    const wanted = scopes?.length ? scopes : auth.scopes;
    const flow = this.#flows.begin({ redirectUri: target, scopes: wanted });
    try {
      const url = await auth.contactAuthority(() =>
        auth.requireApplication().getAuthCodeUrl({
          scopes: flow.scopes,
          redirectUri: target,
          state: flow.state,
          codeChallenge: flow.codeChallenge,
          codeChallengeMethod: 'S256',
          prompt: 'select_account',
        }),
      );
      return { authUrl: mapAddress(url), state: flow.state };
    } catch (error) {
      if (this.#flows.isCurrent(flow)) this.cancel();
      throw error;
    }
  }

  /** Signs the user in and returns the account's name. */
  async complete(callback: AuthorizationCallback): Promise<string | undefined> {
    await this.#flows.complete(callback, (flow, code) => this.#exchange(flow, code));
    return this.#deps.auth.accountHint;
  }

  cancel(): void {
    this.#flows.cancel();
  }

  #exchange(flow: PkceFlow, code: string): Promise<void> {
    const { auth } = this.#deps;
    const { scopes, redirectUri, codeVerifier } = flow;
    return auth.lock.run(true, async () => {
      const app = auth.requireApplication();
      const result = await auth.contactAuthority(() =>
        app.acquireTokenByCode({ code, scopes, redirectUri, codeVerifier }),
      );
      if (this.#flows.isCurrent(flow)) return auth.select(result);
      // The user has cancelled, or started again. The library has cached the account already.
      if (result.account && result.account.homeAccountId !== auth.selectedAccountId) {
        await app.getTokenCache().removeAccount(result.account);
      }
      throw new Error('Authentication cancelled');
    });
  }
}
