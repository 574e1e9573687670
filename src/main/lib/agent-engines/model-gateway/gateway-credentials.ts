import * as z from 'zod';
import type { ApiRequestOptions } from '#main/auth/api/api-session.ts';
import { assertLocalIdentityScope } from '#main/auth/identity/scope.ts';
import type { ApiRequest } from '#main/lib/config/product-api/send-request.ts';
import { SingleFlight } from '#shared/async/single-flight.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';

const credentialSchema = z.object({
  key: z.string().min(1),
  /** 0 for one that does not expire. */
  expiresAtMs: z.number(),
});

type GatewayCredential = z.output<typeof credentialSchema>;

/** Whose key it is, and the conversation that is billed for what it opens. */
export interface CredentialOwner {
  scope: LocalIdentityScope;
  sessionId: string;
}

interface GatewayCredentialOptions {
  /** Asks the gateway as the signed-in account. */
  request: (request: ApiRequest, options: ApiRequestOptions) => Promise<{ data: unknown }>;
}

/** A key is replaced so long before it ends: a request that begins with it must also finish with it. */
const renewBefore = 5 * 60_000;

/** The keys of the model gateway, one for each conversation. They are never stored. */
export class GatewayCredentials {
  readonly #options: GatewayCredentialOptions;
  readonly #credentials = new Map<string, GatewayCredential>();
  readonly #mints = new SingleFlight<string, GatewayCredential>();

  constructor(options: GatewayCredentialOptions) {
    this.#options = options;
  }

  async getKey(owner: CredentialOwner): Promise<string> {
    const id = idOf(owner);
    const known = this.#credentials.get(id);
    if (known && isGoodAt(known, Date.now() + renewBefore)) return known.key;
    const { key } = await this.#mints.run(id, async () => {
      const json = { sessionId: owner.sessionId };
      const request = { method: 'POST', path: '/models/v1/keys', json } as const;
      // Whoever has signed in meanwhile must not pay for it.
      const beforeSend = (): void => assertLocalIdentityScope(owner.scope);
      const { data } = await this.#options.request(request, { beforeSend });
      const credential = credentialSchema.parse(data);
      this.#forgetExpired();
      this.#credentials.set(id, credential);
      return credential;
    });
    return key;
  }

  /** Answers whether it was the key of the owner; the next one is new then. */
  reject(owner: CredentialOwner, key: string): boolean {
    const id = idOf(owner);
    return this.#credentials.get(id)?.key === key && this.#credentials.delete(id);
  }

  #forgetExpired(): void {
    for (const [id, credential] of this.#credentials) {
      if (!isGoodAt(credential, Date.now())) this.#credentials.delete(id);
    }
  }
}

/** Another sign-in is another owner, also of the same person. */
function idOf({ scope, sessionId }: CredentialOwner): string {
  return JSON.stringify([scope.activationId, scope.identityVersion, sessionId]);
}

function isGoodAt({ expiresAtMs }: GatewayCredential, time: number): boolean {
  return expiresAtMs === 0 || expiresAtMs > time;
}
