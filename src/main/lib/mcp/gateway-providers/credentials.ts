import { CodedError } from '#shared/errors.ts';
import type { UpstreamRequestContext } from '../upstream/request-context.ts';
import type { CredentialSpecification, GatewayConfig } from './definitions/gateway-config.ts';
import type { GatewayProviderTokens } from './provider-tokens.ts';

/** A listing ("discovery") must not wait, and a connector's screen ("card") must tell why a token is missing. */
export type RequestPurpose = 'discovery' | 'card' | 'call';

export interface CredentialValue {
  value: string | null;
  /** Where the account's token came from. */
  source?: 'account' | 'env-override';
}

/** The provider's token could not be renewed for now. The user need not sign in again. */
export class GatewayProviderRefreshError extends CodedError {
  readonly reason = 'transient';

  constructor() {
    super('MCP_OAUTH_REFRESH_UNAVAILABLE', {
      message: 'The provider token could not be renewed; try again later',
    });
  }
}

interface Deps {
  tokens: Pick<GatewayProviderTokens, 'getGatewayAccessTokenResult' | 'peekGatewayAccessToken'>;
  account: {
    /** Returns the current token unless it has expired. */
    peekToken: () => string | null;
    getToken: (signal?: AbortSignal) => Promise<string | null>;
  };
  /** Holds the reviewers' overrides of the account's token. */
  environment: () => Readonly<Record<string, string | undefined>>;
}

/** Resolves the credentials that a gateway wants with a request. */
export class GatewayCredentials {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async resolveCredential(
    { kind }: CredentialSpecification,
    config: GatewayConfig,
    context: UpstreamRequestContext,
    serverName: string,
    purpose: RequestPurpose,
    signal?: AbortSignal,
  ): Promise<CredentialValue> {
    const { account, tokens } = this.#deps;
    if (kind === 'nuvikwork-jwt') {
      const override = this.#readOverride(config);
      if (override) return { value: override, source: 'env-override' };
      const value = purpose === 'discovery' ? account.peekToken() : await account.getToken(signal);
      return { value, ...(value !== null && { source: 'account' }) };
    }
    if (kind === 'provider-oauth') {
      if (purpose === 'discovery') {
        return { value: tokens.peekGatewayAccessToken(serverName, config) };
      }
      const { accessToken = null, transientRefreshFailure } =
        await tokens.getGatewayAccessTokenResult(serverName, config, signal);
      // A missing token would ask the user to sign in again, which a passing network failure must not do.
      if (transientRefreshFailure && (purpose === 'card' || accessToken === null)) {
        throw new GatewayProviderRefreshError();
      }
      return { value: accessToken };
    }
    if (kind === 'agent-session' && purpose !== 'discovery') {
      return { value: context.agentSession ?? null };
    }
    return { value: null };
  }

  /** Returns whether the connector's tools can be listed now, without waiting for any credential. */
  canPrepareGatewayToolDirectory(serverName: string, config: GatewayConfig): boolean {
    if (!config.allowedMethods.includes('tools/list')) return false;
    return config.credentials.every(({ kind, requiredFor }) => {
      if (kind === 'provider-oauth') {
        return this.#deps.tokens.peekGatewayAccessToken(serverName, config) !== null;
      }
      const isRequired = requiredFor.includes('tools/list');
      if (kind === 'agent-session') return !isRequired;
      if (kind !== 'nuvikwork-jwt') return false;
      return !isRequired || Boolean(this.#readOverride(config) ?? this.#deps.account.peekToken());
    });
  }

  #readOverride({ acgTokenEnvVar }: GatewayConfig): string | undefined {
    return (acgTokenEnvVar && this.#deps.environment()[acgTokenEnvVar]?.trim()) || undefined;
  }
}
