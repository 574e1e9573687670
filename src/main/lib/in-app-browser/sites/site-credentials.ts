import * as z from 'zod';
import { getOpenApiBaseUrl } from '#main/auth/api/base-urls.ts';
import {
  createServiceClient,
  dataEnvelope,
  type ServiceClient,
  type ServiceClientOptions,
} from '#main/auth/api/service-client.ts';
import { captureLocalIdentityScope } from '#main/auth/identity/scope.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { webSignOn } from '#main/lib/remote-config/client-config/adapters/web-sign-on.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { errorCode } from '#shared/errors.ts';
import {
  type BrowserSession,
  BrowserSessionAuthService,
  type SiteAuthContext,
  type SiteCredential,
} from './browser-session-auth.ts';

const credentialSchema = z.looseObject({
  token: z.string().min(1),
  /** In seconds. */
  expires_in: z.number().positive(),
});

/** Follows the configuration of the product's own sites, and signs the browser's sessions in to them. */
export class SiteCredentials {
  readonly #log = createCategoryLogger('SiteCredentials');
  readonly #uses = new Map<object, { session: BrowserSession; leave: Dispose }>();
  /** The identities that own the sessions. */
  readonly #owners = new WeakMap<BrowserSession, string>();
  readonly #service: ServiceClient;
  #auth = this.#create();
  readonly #stopFollowing = webSignOn.onChange(() => {
    this.#auth = this.#create();
    for (const [owner, use] of this.#uses) {
      use.leave();
      use.leave = this.#auth.register(use.session, owner);
    }
  });

  constructor(options: Pick<ServiceClientOptions, 'createSession'> = {}) {
    this.#service = createServiceClient({
      ...options,
      baseUrl: getOpenApiBaseUrl,
      envelope: dataEnvelope,
      errorCodes: {
        default: 'SITE_CREDENTIAL_UNAVAILABLE',
        refused: 'SITE_CREDENTIAL_REFUSED',
      },
    });
  }

  /** Signs the session of an identity in until the returned function is called. */
  use(session: BrowserSession, identityKey: string | null): Dispose {
    if (identityKey === null) return () => {};
    this.#owners.set(session, identityKey);
    const owner = {};
    this.#uses.set(owner, { session, leave: this.#auth.register(session, owner) });
    return () => {
      this.#uses.get(owner)?.leave();
      this.#uses.delete(owner);
    };
  }

  /** Returns whether guests open the URL signed in. */
  covers(url: string): boolean {
    return this.#auth.covers(url);
  }

  /** Called when another identity has become active. */
  invalidate(): void {
    this.#auth.invalidate().catch((error: unknown) => this.#report(error));
  }

  dispose(): void {
    this.#stopFollowing();
    for (const { leave } of this.#uses.values()) leave();
    this.#uses.clear();
  }

  #create(): BrowserSessionAuthService {
    return new BrowserSessionAuthService({
      bindings: webSignOn.get().sites,
      context: (session) => this.#findContext(session),
      exchange: (origin, signal) => this.#exchange(origin, signal),
      failed: (error) => this.#report(error),
    });
  }

  #findContext(session: BrowserSession): SiteAuthContext | undefined {
    try {
      const { identityKey, identityVersion, activationId } = captureLocalIdentityScope();
      if (this.#owners.get(session) !== identityKey) return undefined;
      return { key: JSON.stringify([identityKey, identityVersion, activationId]) };
    } catch {
      return undefined;
    }
  }

  async #exchange(origin: string, signal: AbortSignal): Promise<SiteCredential> {
    const { token, expires_in: lifetime } = await this.#service.call(
      { method: 'POST', path: '/api/v1/site-credentials', json: { origin }, signal },
      credentialSchema,
    );
    return { value: token, expiresAt: Date.now() + lifetime * 1000 };
  }

  #report(error: unknown): void {
    this.#log.warn('Failed to sign in to a site', { code: errorCode(error) ?? 'unknown' });
  }
}
