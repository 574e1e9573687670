import * as z from 'zod';
import type { ApiRequestOptions } from '#main/auth/api/api-session.ts';
import { assertLocalIdentityScope } from '#main/auth/identity/scope.ts';
import type { ApiRequest } from '#main/lib/config/product-api/send-request.ts';
import { SingleFlight } from '#shared/async/single-flight.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';

const credentialSchema = z.object({
  key: z.string().min(1),
  /** Is 0 for a key that does not expire. */
  expiresAtMs: z.number(),
});

type GatewayCredential = z.output<typeof credentialSchema>;

/** The identity that owns a key, and the conversation that its usage is billed to. */
export interface CredentialOwner {
  scope: LocalIdentityScope;
  sessionId: string;
}

interface Deps {
  /** Sends a request to the gateway as the signed-in user. */
  request: (request: ApiRequest, options: ApiRequestOptions) => Promise<{ data: unknown }>;
}

/** A key is renewed this long before it expires, so that it outlasts any request started with it. */
const renewBeforeMs = 5 * 60_000;

/** Issues one model gateway key per conversation. Keys are kept only in memory. */
export class GatewayCredentials {
  readonly #deps: Deps;
  readonly #credentials = new Map<string, GatewayCredential>();
  readonly #mints = new SingleFlight<string, GatewayCredential>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async getKey(owner: CredentialOwner): Promise<string> {
    const id = idOf(owner);
    const known = this.#credentials.get(id);
    if (known && isValidAt(known, Date.now() + renewBeforeMs)) return known.key;
    const { key } = await this.#mints.run(id, async () => {
      const json = { sessionId: owner.sessionId };
      const request = { method: 'POST', path: '/models/v1/keys', json } as const;
      // A different user who has signed in meanwhile must not be billed.
      const beforeSend = (): void => assertLocalIdentityScope(owner.scope);
      const { data } = await this.#deps.request(request, { beforeSend });
      const credential = credentialSchema.parse(data);
      this.#forgetExpired();
      this.#credentials.set(id, credential);
      return credential;
    });
    return key;
  }

  /** Discards a key that the gateway refused. Returns false if it is not the owner's current key. */
  reject(owner: CredentialOwner, key: string): boolean {
    const id = idOf(owner);
    return this.#credentials.get(id)?.key === key && this.#credentials.delete(id);
  }

  #forgetExpired(): void {
    for (const [id, credential] of this.#credentials) {
      if (!isValidAt(credential, Date.now())) this.#credentials.delete(id);
    }
  }
}

/** Every sign-in gets its own keys, even for the same user. */
function idOf({ scope, sessionId }: CredentialOwner): string {
  return JSON.stringify([scope.activationId, scope.identityVersion, sessionId]);
}

function isValidAt({ expiresAtMs }: GatewayCredential, time: number): boolean {
  return expiresAtMs === 0 || expiresAtMs > time;
}
