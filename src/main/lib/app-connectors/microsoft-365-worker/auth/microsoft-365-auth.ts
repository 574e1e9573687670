import type {
  AccountInfo,
  AuthenticationResult,
  Configuration,
  PublicClientApplication,
} from '@azure/msal-node';
import type * as z from 'zod';
import type {
  Microsoft365AuthState,
  microsoft365OAuthConfigSchema,
} from '#shared/app-connectors/microsoft-365-oauth.ts';
import { microsoft365Scopes } from '#shared/app-connectors/microsoft-365-tools.ts';
import { SingleFlight } from '#shared/async/single-flight.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { clouds, type MicrosoftCloud } from '../cloud.ts';
import { routeMsalNetworkThroughProxy } from '../network/identity-network-client.ts';
import { describeRefusal } from '../network/login-authority-probe.ts';
import { probeLoginAuthority403 } from '../network/request-evidence.ts';
import type { WorkerNetwork } from '../network/worker-network.ts';
import { needsUser, readLibraryMessage, SignInRequiredError } from './sign-in-errors.ts';
import { ReadWriteLock } from './read-write-lock.ts';

interface Deps {
  network: WorkerNetwork;
  log: CategoryLogger;
}

export interface Microsoft365Runtime {
  config: z.output<typeof microsoft365OAuthConfigSchema>;
  /** Asks for the permissions of the sub-connectors that only organisations have. */
  isOrganizationMode: boolean;
  state: Microsoft365AuthState | null;
}

/** The directory of all personal accounts. */
const personalTenantId = '9188040d-6c67-4c5b-b112-36a304b66dad';
const expiryMarginMs = 5 * 60_000;
const probeDeadlineMs = 10_000;

/** Holds the user's sign-in to Microsoft 365 and keeps its access token fresh. */
export class Microsoft365Auth {
  /** What the identity library's application was created with. */
  configuration: Configuration | undefined;
  /** Changes of the token cache since the host has stored it. */
  readonly cacheState = { isDirty: false, revision: 0 };
  /** Renewing a token reads the sign-in; replacing or ending the sign-in waits for that. */
  readonly lock = new ReadWriteLock();
  readonly #deps: Deps;
  readonly #refreshes = new SingleFlight<'token', string>();
  #app: PublicClientApplication | undefined;
  /** The library's cache in its own format. */
  #tokenCache = '';
  #account: AccountInfo | null = null;
  #token: { text: string; expiresAt: number } | undefined;
  #cloud: MicrosoftCloud = 'global';
  #isOrganizationMode = false;
  #redirectUri: string | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  get accountHint(): string | undefined {
    return this.#account?.username || undefined;
  }

  get selectedAccountId(): string | undefined {
    return this.#account?.homeAccountId;
  }

  get isPersonalAccount(): boolean {
    return this.#account?.tenantId === personalTenantId;
  }

  get graphUrl(): string {
    return clouds[this.#cloud].graph;
  }

  get defaultRedirectUri(): string | undefined {
    return this.#redirectUri;
  }

  get isOrganizationMode(): boolean {
    return this.#isOrganizationMode;
  }

  get scopes(): string[] {
    return microsoft365Scopes(this.#isOrganizationMode);
  }

  /** Takes over the user's application registration and the stored sign-in. */
  hydrate({ config, isOrganizationMode, state }: Microsoft365Runtime): Promise<void> {
    return this.lock.run(true, async () => {
      const { PublicClientApplication: Application } = await import('@azure/msal-node');
      const tenant = config.tenant ?? (isOrganizationMode ? 'organizations' : 'common');
      this.configuration = {
        auth: {
          clientId: config.clientId,
          authority: `${clouds[config.cloud].login}/${tenant}`,
        },
        cache: {
          cachePlugin: {
            // The library replaces its own copy by this one before each use.
            beforeCacheAccess: async ({ tokenCache }) => {
              if (this.#tokenCache) tokenCache.deserialize(this.#tokenCache);
            },
            afterCacheAccess: async ({ tokenCache, cacheHasChanged }) => {
              if (!cacheHasChanged) return;
              this.#tokenCache = tokenCache.serialize();
              this.#recordChange();
            },
          },
        },
        system: {},
      };
      routeMsalNetworkThroughProxy(this, this.#deps.network, this.#deps.log);
      this.#app = new Application(this.configuration);
      this.#cloud = config.cloud;
      this.#isOrganizationMode = isOrganizationMode;
      this.#redirectUri = config.redirectUri;
      this.#token = undefined;
      this.#account = null;
      this.#tokenCache = state?.msalTokenCache ?? '';
      if (!state?.selectedAccount) return;
      const { accountId } = state.selectedAccount;
      this.#account = await this.#app.getTokenCache().getAccountByHomeId(accountId);
    });
  }

  requireApplication(): PublicClientApplication {
    if (!this.#app) throw new Error('Microsoft 365 has no application id yet');
    return this.#app;
  }

  serializeTokenCache(): string {
    return this.#account ? this.#tokenCache : '';
  }

  /**
   * Returns an access token. Concurrent callers share one refresh. Pass the token that the service has refused, if
   * any, to get another one.
   */
  async getAccessToken(refused?: string): Promise<string> {
    const token = this.#token;
    if (token && token.text !== refused && Date.now() + expiryMarginMs < token.expiresAt) {
      return token.text;
    }
    return this.#refreshes.run('token', () =>
      this.lock.run(false, () => this.#acquireToken(refused !== undefined)),
    );
  }

  /** Gets a new access token although the present one may still be good. */
  refresh(): Promise<string> {
    return this.getAccessToken(this.#token?.text ?? '');
  }

  /** Works with the account from then on, and forgets any other. */
  async select(result: AuthenticationResult): Promise<void> {
    if (!result.account) throw new Error('Microsoft returned no account');
    this.#account = result.account;
    this.#remember(result);
    const cache = this.requireApplication().getTokenCache();
    for (const account of await cache.getAllAccounts()) {
      if (account.homeAccountId !== result.account.homeAccountId) {
        await cache.removeAccount(account);
      }
    }
    this.#recordChange();
  }

  signOut(): Promise<void> {
    return this.lock.run(true, async () => {
      this.#token = undefined;
      this.#account = null;
      this.#recordChange();
      const cache = this.#app?.getTokenCache();
      for (const account of (await cache?.getAllAccounts()) ?? []) {
        await cache?.removeAccount(account);
      }
    });
  }

  /** Runs a request to the login authority. Its error says so if a proxy or firewall refused the request. */
  async contactAuthority<Value>(request: () => Promise<Value>): Promise<Value> {
    const { network } = this.#deps;
    const app = this.#app;
    const outcome = await probeLoginAuthority403(request, {
      getGeneration: () => network.generation,
      isCurrent: () => this.#app === app,
      deadlineMs: probeDeadlineMs,
      fetch: network.fetch,
    });
    if (outcome.ok) return outcome.value;
    const { error, evidence } = outcome;
    const message = evidence ? describeRefusal(evidence) : readLibraryMessage(error);
    throw new Error(message, { cause: error });
  }

  async #acquireToken(forceRefresh: boolean): Promise<string> {
    const account = this.#account;
    if (!account) throw new SignInRequiredError('The user is not signed in to Microsoft 365');
    try {
      const result = await this.contactAuthority(() =>
        this.requireApplication().acquireTokenSilent({
          account,
          scopes: this.scopes,
          forceRefresh,
        }),
      );
      return this.#remember(result);
    } catch (error) {
      if (!(error instanceof Error && (await needsUser(error.cause)))) throw error;
      const message =
        'The Microsoft 365 sign-in has expired or was revoked. Ask the user to sign in again on the Connectors page';
      throw new SignInRequiredError(message, { cause: error });
    }
  }

  #remember({ accessToken, expiresOn }: AuthenticationResult): string {
    this.#token = { text: accessToken, expiresAt: expiresOn?.getTime() ?? 0 };
    return accessToken;
  }

  #recordChange(): void {
    this.cacheState.isDirty = true;
    this.cacheState.revision++;
  }
}
