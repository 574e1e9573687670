import type { ServiceRequest } from '#main/auth/api/service-client.ts';
import { assertLocalIdentityScope } from '#main/auth/identity/scope.ts';
import { SingleFlight } from '#shared/async/single-flight.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import {
  type GatewayCredential,
  gatewayCredentialSchema,
  isValidAt,
  type MaasCredentialCache,
} from './credential-cache.ts';
import { mintPath } from './mint-endpoint.ts';

/** The identity that owns a key, and the conversation that its usage is billed to. */
export interface CredentialOwner {
  scope: LocalIdentityScope;
  sessionId: string;
  /** What the key is used for. It is absent for the conversation's own requests. */
  audience?: string;
  appModeId?: string;
}

interface Deps {
  /** Sends a request to the issuer of keys as the signed-in user. */
  request: (request: ServiceRequest) => Promise<{ data: unknown }>;
  cache?: Pick<MaasCredentialCache, 'read' | 'writeCachedMaasCredentials'>;
  /** Returns the gateway that the keys are for. */
  getOrigin?: () => string;
}

/** The keys of one sign-in at one gateway. */
interface KeyRing {
  id: string;
  fingerprint: string;
  keys: Map<string, GatewayCredential>;
  restored: Promise<void>;
  mints: SingleFlight<string, GatewayCredential>;
}

/** A key is renewed this long before it expires, so that it outlasts any request started with it. */
const renewBeforeMs = 5 * 60_000;

/** Issues one model gateway key per conversation and audience. */
export class GatewayCredentials {
  readonly #deps: Deps;
  #ring: KeyRing | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async getKey(owner: CredentialOwner): Promise<string> {
    assertLocalIdentityScope(owner.scope);
    const ring = this.#openRing(owner.scope);
    await ring.restored;
    const name = nameOf(owner);
    const known = ring.keys.get(name);
    if (known && isValidAt(known, Date.now() + renewBeforeMs)) return known.key;
    return (await ring.mints.run(name, () => this.#mint(owner, ring))).key;
  }

  /** Returns the owner's current key without issuing one. */
  peek(owner: CredentialOwner): GatewayCredential | undefined {
    const isCurrent = this.#ring?.id === this.#ringIdOf(owner.scope);
    return isCurrent ? this.#ring?.keys.get(nameOf(owner)) : undefined;
  }

  /** Discards a key that the gateway refused. Returns false if it is not the owner's current key. */
  reject(owner: CredentialOwner, key: string): boolean {
    return this.peek(owner)?.key === key && this.#ring?.keys.delete(nameOf(owner)) === true;
  }

  async #mint(owner: CredentialOwner, { keys, fingerprint }: KeyRing): Promise<GatewayCredential> {
    const { scope, sessionId, audience, appModeId } = owner;
    const { data } = await this.#deps.request({
      method: 'POST',
      path: mintPath,
      json: { sessionId, audience, appModeId },
      // A different user who has signed in meanwhile must not be billed.
      assertCurrent: () => assertLocalIdentityScope(scope),
    });
    const credential = gatewayCredentialSchema.parse(data);
    for (const [name, known] of keys) if (!isValidAt(known, Date.now())) keys.delete(name);
    keys.set(nameOf(owner), credential);
    void this.#deps.cache?.writeCachedMaasCredentials(Object.fromEntries(keys), fingerprint);
    return credential;
  }

  /** Only the sign-in that the application started with takes over the stored keys. */
  #openRing(scope: LocalIdentityScope): KeyRing {
    const id = this.#ringIdOf(scope);
    if (this.#ring?.id === id) return this.#ring;
    const fingerprint = JSON.stringify([scope.identityKey, this.#deps.getOrigin?.()]);
    const keys = new Map<string, GatewayCredential>();
    const stored = this.#ring ? undefined : this.#deps.cache?.read(fingerprint);
    const restored = Promise.resolve(stored).then((found = {}) => {
      for (const [name, credential] of Object.entries(found)) keys.set(name, credential);
    });
    this.#ring = { id, fingerprint, keys, restored, mints: new SingleFlight() };
    return this.#ring;
  }

  /** Every sign-in gets its own keys, even for the same user. */
  #ringIdOf({ activationId, identityVersion }: LocalIdentityScope): string {
    return JSON.stringify([activationId, identityVersion, this.#deps.getOrigin?.()]);
  }
}

function nameOf({ sessionId, audience, appModeId }: CredentialOwner): string {
  return JSON.stringify([sessionId, audience, appModeId]);
}
