import { ApiHttpError } from '#main/auth/api/api-http-error.ts';
import { AuthError } from '#main/auth/auth-error.ts';
import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import { isIdentityPaused, waitForChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { QueryOptions } from '#platform/agent-sdk/options.ts';
import type { CredentialOwner, GatewayCredentials } from './gateway-credentials.ts';

interface ModelGatewayOptions {
  getOrigin: () => string;
  credentials: Pick<GatewayCredentials, 'getKey' | 'reject'>;
  fetch: typeof globalThis.fetch;
}

export interface ModelConnection extends Pick<QueryOptions, 'transport'> {
  /** The headers that open the gateway. */
  auth: () => Promise<Record<string, string>>;
}

/** The road from this application to the models. */
export class ModelGateway {
  readonly #options: ModelGatewayOptions;

  constructor(options: ModelGatewayOptions) {
    this.#options = options;
  }

  /** Another one once the user has named another gateway. */
  get origin(): string {
    return this.#options.getOrigin();
  }

  connect(owner: CredentialOwner): ModelConnection {
    const { credentials, fetch } = this.#options;
    const auth = (): Promise<Record<string, string>> => this.#headers(owner);
    return {
      auth,
      transport: {
        baseUrl: this.origin,
        // The agent fetches web pages on this road too, so only a request that has shown our key counts.
        fetch: async (input, init) => {
          const response = await fetch(input, init);
          if (response.status !== 401) return response;
          const headers = new Headers(init?.headers);
          const key = headers.get('authorization')?.replace('Bearer ', '');
          if (!key || !credentials.reject(owner, key)) return response;
          await response.body?.cancel();
          for (const [name, value] of Object.entries(await auth())) headers.set(name, value);
          return fetch(input, { ...init, headers });
        },
      },
    };
  }

  async #headers(owner: CredentialOwner): Promise<Record<string, string>> {
    try {
      const key = await this.#getKey(owner);
      return { authorization: `Bearer ${key}`, 'x-session-id': owner.sessionId };
    } catch (error) {
      throw await asModelFailure(error);
    }
  }

  /** A sign-in that turns out to have ended only holds the request up, until the user is back. */
  async #getKey(owner: CredentialOwner): Promise<string> {
    await waitForChatIdentityScope(owner.scope);
    try {
      return await this.#options.credentials.getKey(owner);
    } catch (error) {
      if (!isIdentityPaused(owner.scope)) throw error;
      return this.#getKey(owner);
    }
  }
}

/** In the form from which the agent sees what may pass and what the user has to be told. */
async function asModelFailure(error: unknown): Promise<unknown> {
  const { ModelFailure, failureOfResponse } =
    await import('#platform/agent-sdk/model/model-failure.ts');
  if (error instanceof ApiHttpError) {
    return failureOfResponse(error.status, JSON.stringify(error.payload));
  }
  const isSignedOut =
    error instanceof LocalIdentityError ||
    (error instanceof AuthError && error.code === 'UNAUTHORIZED');
  if (!isSignedOut) return error;
  return new ModelFailure('authentication-required', error.code, { cause: error });
}
