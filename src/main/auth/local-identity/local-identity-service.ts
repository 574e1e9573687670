import { randomUUID } from 'node:crypto';
import { isDeepStrictEqual } from 'node:util';
import { LocalIdentityError, type LocalIdentityErrorCode } from '#main/auth/identity/errors.ts';
import type { LocalIdentitySource } from '#main/auth/identity/scope.ts';
import { linkedAbort } from '#shared/async/abort.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { eventStream } from '#shared/async/event-stream.ts';
import type { LocalIdentityChange } from '#shared/desktop-api.ts';
import { isSameIdentityScope, type LocalIdentityScope } from '#shared/identity.ts';

/** `unverified`: the account service has to confirm the identity before it may go on. */
export type LocalIdentityState = 'signed_out' | 'unverified' | 'access_denied' | 'active';

export interface LocalIdentityStatus {
  state: LocalIdentityState;
  /** Only while the state is `active`. */
  scope?: LocalIdentityScope;
  /** The one that goes on as if nothing had happened, once it is confirmed again. */
  pausedScope?: LocalIdentityScope;
  /** How long the last confirmation holds, in milliseconds since 1970. */
  validUntil: number | null;
}

const errorCodes: Record<LocalIdentityState, LocalIdentityErrorCode> = {
  signed_out: 'IDENTITY_REQUIRED',
  unverified: 'IDENTITY_UNVERIFIED',
  access_denied: 'IDENTITY_ACCESS_DENIED',
  active: 'IDENTITY_UNVERIFIED',
};

/** Says whose local data may be worked on right now. The account manager tells it what it learns. */
export class LocalIdentityService implements LocalIdentitySource {
  readonly #statusChanged = new Emitter<LocalIdentityChange>();
  #status: LocalIdentityStatus = { state: 'signed_out', validUntil: null };

  readonly onStatusChanged = this.#statusChanged.on;

  getStatus(): LocalIdentityStatus {
    return this.#status;
  }

  get activeScope(): LocalIdentityScope | undefined {
    return this.#status.scope;
  }

  get pausedScope(): LocalIdentityScope | undefined {
    return this.#status.pausedScope;
  }

  /** The identity was confirmed. If it was active or paused, its work goes on under the same scope. */
  activate(identity: Omit<LocalIdentityScope, 'activationId'>, validUntil: number): void {
    const { scope, pausedScope } = this.#status;
    const previous = scope ?? pausedScope;
    const isSame =
      previous?.identityKey === identity.identityKey &&
      previous.identityVersion === identity.identityVersion;
    if (isSame) {
      const change = scope ? 'lease-renewed' : 'authorization-continuation';
      this.#set({ state: 'active', scope: previous, validUntil }, change);
      return;
    }
    const activated = Object.freeze({ ...identity, activationId: randomUUID() });
    this.#set({ state: 'active', scope: activated, validUntil });
  }

  /** Nobody may work until the identity is confirmed again. */
  pause(): void {
    const pausedScope = this.activeScope ?? this.pausedScope;
    this.#set({ state: 'unverified', pausedScope, validUntil: null });
  }

  end(state: 'signed_out' | 'access_denied'): void {
    this.#set({ state, validUntil: null });
  }

  requireScope(): LocalIdentityScope {
    const { state, scope, pausedScope } = this.#status;
    if (scope) return scope;
    throw new LocalIdentityError(pausedScope ? 'IDENTITY_AUTHORIZATION_PAUSED' : errorCodes[state]);
  }

  async waitForScope(scope: LocalIdentityScope, signal?: AbortSignal): Promise<void> {
    const waiting = linkedAbort(signal);
    const changes = eventStream(this.onStatusChanged, waiting.signal);
    try {
      while (this.#isPaused(scope)) {
        await changes.next();
        signal?.throwIfAborted();
      }
    } finally {
      waiting.abort();
    }
  }

  #isPaused(scope: LocalIdentityScope): boolean {
    const { pausedScope } = this.#status;
    const current = pausedScope ?? this.requireScope();
    if (isSameIdentityScope(current, scope)) return pausedScope !== undefined;
    throw new LocalIdentityError('IDENTITY_SCOPE_STALE');
  }

  #set(status: LocalIdentityStatus, change: LocalIdentityChange = 'invalidated'): void {
    if (isDeepStrictEqual(status, this.#status)) return;
    this.#status = status;
    this.#statusChanged.emit(change);
  }
}
