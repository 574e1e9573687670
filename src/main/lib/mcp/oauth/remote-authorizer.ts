import { waitForChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { NetworkFetch } from '#main/lib/network/request-options.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { ConnectorRecord } from '#shared/mcp/connector.ts';
import {
  type AuthorizationAttempt,
  type AuthorizationOptions,
  type AuthorizedConnection,
  type ConnectorAuthorizer,
  mergeOAuthToken,
  parseConnectableConfig,
} from '../connectors/connector-auth.ts';
import { isRecoverableOAuthTokenError } from '../upstream/recoverable-errors.ts';
import type { IdentityConnectorCredentials } from './connector-credentials.ts';
import { type ConnectorTokens, withoutTokens } from './connector-tokens.ts';
import type { AuthorizationServer } from './discovery.ts';
import type { OAuthFlowDeps } from './sign-in-flow.ts';
import { isSecureEndpoint } from './token-redirects.ts';

interface Deps extends OAuthFlowDeps {
  credentials: IdentityConnectorCredentials;
  tokens: ConnectorTokens;
}

interface UpstreamRequest {
  fetch: NetworkFetch;
  input: Parameters<NetworkFetch>[0];
  init: Parameters<NetworkFetch>[1];
}

const maxRefusedRenewals = 3;

/** Authorises remote connectors with the tokens of the user's sign-in, if there is one. */
export class RemoteAuthorizer implements ConnectorAuthorizer {
  readonly #deps: Deps;
  /** The latest refusal of each connector's server. It names the authorisation server and the scope. */
  readonly #challenges = new Map<string, string>();
  /** Counts the new tokens in a row that each connector's server has refused. */
  readonly #refusedRenewals = new Map<string, number>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Connectors whose credentials come from a provider or from the organisation are not handled. */
  handles({ config }: ConnectorRecord): boolean {
    const { url, authType, _tambloPellum: managed } = config;
    const hasProvider = authType === 'gateway-oauth' || authType === 'dynamic-token';
    return url !== undefined && !hasProvider && managed === undefined;
  }

  /** Returns whether the server has refused so many new tokens that they are no longer renewed by themselves. */
  isLoopBlocked({ connectorId }: ConnectorRecord): boolean {
    return (this.#refusedRenewals.get(connectorId) ?? 0) >= maxRefusedRenewals;
  }

  async prepare(
    scope: LocalIdentityScope,
    record: ConnectorRecord,
    fetch: NetworkFetch,
    { signal }: AuthorizationOptions,
  ): Promise<AuthorizedConnection> {
    const config = parseConnectableConfig(record);
    // The user has entered an API key, which is part of the configuration.
    if (record.config._customApiKey !== undefined) return { config, fetch };
    const { origin } = new URL(record.config.url!);
    return {
      config,
      fetch: async (input, init) => {
        const address = new URL(input instanceof Request ? input.url : input);
        // The token belongs to this server alone, and must not be readable on the way.
        if (address.origin !== origin || !isSecureEndpoint(address)) return fetch(input, init);
        await waitForChatIdentityScope(scope, signal);
        return this.#fetchAuthorized(scope, record, { fetch, input, init });
      },
    };
  }

  async authorize(
    scope: LocalIdentityScope,
    record: ConnectorRecord,
    attempt: AuthorizationAttempt,
    server?: AuthorizationServer,
  ): Promise<void> {
    const { runOAuthSignIn } = await import('./sign-in-flow.ts');
    const challenge = this.#challenges.get(record.connectorId);
    await runOAuthSignIn(this.#deps, { scope, record, attempt, challenge, server });
    this.#challenges.delete(record.connectorId);
    this.#refusedRenewals.delete(record.connectorId);
  }

  async renewRefused(
    scope: LocalIdentityScope,
    record: ConnectorRecord,
    error: unknown,
  ): Promise<boolean> {
    const { tokens } = this.#deps;
    const token = this.handles(record) ? tokens.read(scope, record) : undefined;
    const client = { originalConfig: record.config };
    if (!token || !isRecoverableOAuthTokenError(client, error, token)) return false;
    return (await tokens.refreshServerToken(scope, record, token.accessToken)) !== undefined;
  }

  async clear(scope: LocalIdentityScope, record: ConnectorRecord): Promise<void> {
    const { credentials, flows, tokens } = this.#deps;
    flows.cancelOAuthFlowForServer(record.name, scope);
    const token = tokens.read(scope, record);
    if (token) credentials.set(scope, record.connectorId, withoutTokens(token));
  }

  whenRenewed(): Promise<void> {
    return this.#deps.tokens.whenRenewed();
  }

  async #fetchAuthorized(
    scope: LocalIdentityScope,
    record: ConnectorRecord,
    { fetch, input, init }: UpstreamRequest,
  ): Promise<Response> {
    const { tokens } = this.#deps;
    const { connectorId } = record;
    const send = (accessToken: string | undefined): Promise<Response> =>
      fetch(input, mergeOAuthToken(init, accessToken));
    const token = await tokens.ensureValidToken(scope, record);
    const response = await send(token?.accessToken);
    const challenge = response.headers.get('www-authenticate');
    if (challenge && [401, 403].includes(response.status)) {
      this.#challenges.set(connectorId, challenge);
    }
    if (response.status !== 401 || !token || this.isLoopBlocked(record)) return response;
    const renewed = await tokens.refreshServerToken(scope, record, token.accessToken);
    if (!renewed) return response;
    await response.body?.cancel();
    const retried = await send(renewed.accessToken);
    const refused = this.#refusedRenewals.get(connectorId) ?? 0;
    if (retried.status === 401) this.#refusedRenewals.set(connectorId, refused + 1);
    else this.#refusedRenewals.delete(connectorId);
    return retried;
  }
}
