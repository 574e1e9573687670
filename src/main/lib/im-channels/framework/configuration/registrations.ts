import { assertLocalIdentityScope } from '#main/auth/identity/scope.ts';
import { CodedError } from '#shared/errors.ts';
import { isSameIdentityScope, type LocalIdentityScope } from '#shared/identity.ts';
import type { IdentityChannelConfigRepository } from './config-repository.ts';
import { requireChannelScope } from '../identity/channel-context.ts';

const firstCodeLimitMs = 120_000;
const shortestTtlSeconds = 1;
const longestTtlSeconds = 7200;

/** A channel that is being set up by scanning a code. */
interface IdentityChannelRegistration {
  scope: LocalIdentityScope;
  /** The revision of the channel's settings when the registration began. */
  revision: number;
  expiresAt: number;
  polling: boolean;
  /** The platform's code, once it is known. */
  code?: string;
}

interface Deps {
  configs: Pick<IdentityChannelConfigRepository, 'getRevision'>;
  now: () => number;
}

/** Binds the set-up of channels by QR code to the identity that began it. Each channel has at most one. */
export class ChannelRegistrations {
  readonly #deps: Deps;
  readonly #registrations = new Map<string, IdentityChannelRegistration>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Replaces an earlier registration of the channel. */
  beginIdentityChannelRegistration(channelId: string) {
    const scope = requireChannelScope();
    const registration: IdentityChannelRegistration = {
      scope,
      revision: this.#deps.configs.getRevision(scope.identityKey, channelId),
      expiresAt: this.#deps.now() + firstCodeLimitMs,
      polling: false,
    };
    this.#registrations.set(channelId, registration);
    const check = (): void => this.#verify(channelId, registration);
    return {
      check,
      /** Stores the platform's code, which is valid for `ttlSeconds`. */
      register: (code: string, ttlSeconds: number): void => {
        check();
        const seconds = Math.min(Math.max(ttlSeconds, shortestTtlSeconds), longestTtlSeconds);
        registration.code = code;
        registration.expiresAt = this.#deps.now() + seconds * 1000;
      },
    };
  }

  /** Begins to ask the platform for the result. Throws if another request for it is under way. */
  acquireIdentityChannelRegistration(channelId: string, code: string) {
    const registration = this.#registrations.get(channelId);
    this.#verify(channelId, registration);
    if (registration.code !== code) throw new CodedError('IDENTITY_QR_REGISTRATION_STALE');
    if (registration.polling) throw new CodedError('IDENTITY_QR_POLL_IN_PROGRESS');
    registration.polling = true;
    return {
      check: (): void => this.#verify(channelId, registration),
      /** Ends the registration, because its result was used. */
      consume: (): void => {
        if (this.#registrations.get(channelId) === registration) {
          this.#registrations.delete(channelId);
        }
      },
      release: (): void => {
        registration.polling = false;
      },
    };
  }

  invalidateAll(): void {
    this.#registrations.clear();
  }

  #verify(
    channelId: string,
    registration: IdentityChannelRegistration | undefined,
  ): asserts registration is IdentityChannelRegistration {
    const current = requireChannelScope();
    const isValid =
      registration !== undefined &&
      this.#registrations.get(channelId) === registration &&
      this.#deps.now() < registration.expiresAt &&
      isSameIdentityScope(registration.scope, current);
    if (!isValid) throw new CodedError('IDENTITY_QR_REGISTRATION_STALE');
    const { scope, revision } = registration;
    assertLocalIdentityScope(scope);
    if (this.#deps.configs.getRevision(scope.identityKey, channelId) !== revision) {
      throw new CodedError('IDENTITY_CHANNEL_CONFIG_STALE');
    }
  }
}
