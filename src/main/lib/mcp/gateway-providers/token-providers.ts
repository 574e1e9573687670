import type { Dispose } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { StoredServerConfig } from '#shared/mcp/server-config.ts';
import type { AuthorizationAttempt } from '../connectors/connector-auth.ts';
import type { McpOAuthToken } from '../oauth/oauth-token.ts';

/** What a provider knows about the connector for which it supplies tokens. */
export interface TokenProviderContext {
  serverName: string;
  config: StoredServerConfig;
  /** Throws once the account or the connector has changed. */
  assertCurrent: () => Promise<void>;
  credentials: { get: () => McpOAuthToken | undefined; set: (token: McpOAuthToken) => void };
}

export interface TokenProvider {
  /** Returns the bearer token for the next request, or null if the user has to sign in. */
  getToken: (options: { signal?: AbortSignal; rejected?: string }) => Promise<string | null>;
  /** Signs the user in. A provider that can do so manages its credential itself. */
  authorize?: (attempt: AuthorizationAttempt) => Promise<void>;
}

export type TokenProviderFactory = (context?: TokenProviderContext) => TokenProvider;

/** Supplies the account's own token to connectors of the product. */
export const accountTokenProviderName = 'idp-auth-token';

/** Holds the providers that supply the tokens of "dynamic-token" connectors. */
export class TokenProviderRegistry {
  readonly #factories = new Map<string, TokenProviderFactory>();
  readonly #log: Pick<CategoryLogger, 'debug' | 'warn' | 'error'>;

  constructor(log: Pick<CategoryLogger, 'debug' | 'warn' | 'error'>) {
    this.#log = log;
  }

  register(name: string, factory: TokenProviderFactory): Dispose {
    this.#factories.set(name, factory);
    return () => {
      if (this.#factories.get(name) === factory) this.#factories.delete(name);
    };
  }

  /** Returns null for an unknown provider. Without a context, the result only tells what the provider can do. */
  resolveTokenProvider(name: string, context?: TokenProviderContext): TokenProvider | null {
    const factory = this.#factories.get(name);
    if (!factory) {
      const registeredProviders = [...this.#factories.keys()];
      this.#log.warn('Token provider not found in registry', { name, registeredProviders });
      return null;
    }
    try {
      const provider = factory(context);
      this.#log.debug('Token provider resolved', { name });
      return provider;
    } catch (error) {
      const fields = { name, error: errorMessage(error) };
      this.#log.error('Token provider factory threw during instantiation', fields);
      return null;
    }
  }
}
