import { ApiHttpError } from '#main/auth/api/api-http-error.ts';
import { sendWithRenewal } from '#main/auth/api/api-session.ts';
import { AuthError } from '#main/auth/auth-error.ts';
import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import { repeatAfterPause, waitForChatIdentityScope } from '#main/auth/identity/scope.ts';
import { toPublicFetch } from '#main/lib/network/request-options.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import type { QueryOptions } from '#platform/agent-sdk/options.ts';
import type { CredentialOwner, GatewayCredentials } from './gateway-credentials.ts';

interface Deps {
  getOrigin: () => string;
  credentials: Pick<GatewayCredentials, 'getKey' | 'peek' | 'reject'>;
  fetch: typeof globalThis.fetch;
}

export interface ModelConnection extends Pick<QueryOptions, 'transport'> {
  /** Returns the headers that authenticate a request. */
  auth: () => Promise<Record<string, string>>;
}

export interface CredentialRequest extends CredentialOwner {
  reason: 'request' | 'rejected';
  /** Names a credential that the gateway has just refused. It is not returned again. */
  rejectedCredentialId?: string;
}

export interface AcquiredCredential {
  token: string;
  /** Identifies the token, and is safe to log. */
  id: string;
}

/** Opens authenticated connections to the model gateway. */
export class ModelGateway {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Changes when the user configures a different gateway. */
  get origin(): string {
    return this.#deps.getOrigin();
  }

  /** Returns the owner's key, for a caller that sends its own requests. Throws if none can be issued. */
  async acquire(request: CredentialRequest): Promise<AcquiredCredential> {
    const { credentials } = this.#deps;
    const known = credentials.peek(request)?.key;
    if (known && idOf(known) === request.rejectedCredentialId) credentials.reject(request, known);
    const token = await this.#getKey(request);
    return { token, id: idOf(token) };
  }

  /** Returns how long the owner's key is still valid, or undefined if there is none or it never expires. */
  getCachedMaasTokenTtlMs(owner: CredentialOwner): number | undefined {
    const expiresAtMs = this.#deps.credentials.peek(owner)?.expiresAtMs;
    return expiresAtMs ? Math.max(0, expiresAtMs - Date.now()) : undefined;
  }

  connect(owner: CredentialOwner): ModelConnection {
    const { credentials, fetch } = this.#deps;
    const auth = (): Promise<Record<string, string>> => this.#headers(owner);
    return {
      auth,
      transport: {
        baseUrl: this.origin,
        fetchPage: toPublicFetch(fetch),
        fetch: (input, init = {}) => {
          const send = (current: typeof init): Promise<Response> => fetch(input, current);
          return sendWithRenewal(init, send, async () => {
            const headers = new Headers(init.headers);
            const key = headers.get('authorization')?.replace('Bearer ', '');
            // Requests to HTTP MCP servers did not carry our key.
            if (!key || !credentials.reject(owner, key)) return undefined;
            for (const [name, value] of Object.entries(await auth())) headers.set(name, value);
            return { ...init, headers };
          });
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

  /** If the session turns out to have expired, waits until the user has signed in again. */
  async #getKey(owner: CredentialOwner, isRepeated = false): Promise<string> {
    await waitForChatIdentityScope(owner.scope);
    try {
      return await repeatAfterPause(owner.scope, () => this.#deps.credentials.getKey(owner));
    } catch (error) {
      // The user may have signed in again before the failure arrived.
      const isRefused = error instanceof ApiHttpError && error.status === 401;
      if (isRepeated || !(isRefused || isSignedOut(error))) throw error;
      return this.#getKey(owner, true);
    }
  }
}

function idOf(key: string): string {
  return sha256Hex(key).slice(0, 16);
}

/** Converts an error to a `ModelFailure`, from which the agent decides whether to retry. */
async function asModelFailure(error: unknown): Promise<unknown> {
  const { ModelFailure, failureOfResponse } =
    await import('#platform/agent-sdk/model/model-failure.ts');
  if (error instanceof ApiHttpError) {
    return failureOfResponse(error.status, JSON.stringify(error.payload));
  }
  if (!isSignedOut(error)) return error;
  return new ModelFailure('authentication-required', error.code, { cause: error });
}

function isSignedOut(error: unknown): error is LocalIdentityError | AuthError {
  if (error instanceof LocalIdentityError) return true;
  return error instanceof AuthError && error.code === 'UNAUTHORIZED';
}
