import { randomUUID } from 'node:crypto';
import { isDeepStrictEqual } from 'node:util';
import { LocalIdentityError, type LocalIdentityErrorCode } from '#main/auth/identity/errors.ts';
import type { LocalIdentitySource } from '#main/auth/identity/scope.ts';
import { linkedAbort } from '#shared/async/abort.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { eventStream } from '#shared/async/event-stream.ts';
import type { LocalIdentityChange } from '#shared/desktop-api.ts';
import { CodedError } from '#shared/errors.ts';
import { isSameIdentityScope, type LocalIdentityScope } from '#shared/identity.ts';
import {
  IdentityTransitions,
  type TransitionSlot,
  type TransitionTicket,
} from './identity-transitions.ts';

export type LocalIdentityState =
  | 'signed_out'
  /** The account service has to confirm the identity before it may go on. */
  | 'unverified'
  | 'switching'
  | 'access_denied'
  /** Its data from before there were identities has to be moved first. */
  | 'migration_pending'
  | 'active'
  | 'restart_required';

export interface LocalIdentityStatus {
  state: LocalIdentityState;
  /** Only while the state is `active`. */
  scope?: LocalIdentityScope;
  /** The one that goes on as if nothing had happened, once it is confirmed again. */
  pausedScope?: LocalIdentityScope;
  /** How long the last confirmation holds, in milliseconds since 1970. */
  validUntil: number | null;
}

/** What is known of the signed-in account. The state follows from it. */
export interface LocalIdentitySnapshot {
  /** Null when nobody knows which authority the account belongs to. */
  identityKey: string | null;
  identityVersion: number;
  validUntil: number;
  /** The account service has said whom the tokens are for. */
  calibrated: boolean;
  /** False once the server has ended the sign-in. */
  credentialsValid: boolean;
  access: 'allowed' | 'denied';
}

/** Lets the holder move old data into the identity, as long as the id is still the one given out. */
export interface MigrationAuthorization {
  readonly identityKey: string;
  readonly identityVersion: number;
  readonly authorizationId: string;
  readonly validUntil: number;
}

const errorCodes: Record<LocalIdentityState, LocalIdentityErrorCode> = {
  signed_out: 'IDENTITY_REQUIRED',
  unverified: 'IDENTITY_UNVERIFIED',
  switching: 'IDENTITY_SWITCHING',
  access_denied: 'IDENTITY_ACCESS_DENIED',
  migration_pending: 'IDENTITY_MIGRATION_PENDING',
  active: 'IDENTITY_UNVERIFIED',
  restart_required: 'IDENTITY_RESTART_REQUIRED',
};

/** Says whose local data may be worked on right now. */
export class LocalIdentityService implements LocalIdentitySource {
  /** Undefined when nobody is signed in. */
  readonly readSnapshot: () => LocalIdentitySnapshot | undefined;
  readonly #statusChanged = new Emitter<LocalIdentityChange>();
  readonly #transitions = new IdentityTransitions();
  readonly #awaitingMigration = new Set<string>();
  readonly #processId = randomUUID();
  #generation = 0;
  #restartReason: string | undefined;
  #status: LocalIdentityStatus = { state: 'signed_out', validUntil: null };

  readonly onStatusChanged = this.#statusChanged.on;

  constructor(readSnapshot: () => LocalIdentitySnapshot | undefined) {
    this.readSnapshot = readSnapshot;
  }

  getStatus(): LocalIdentityStatus {
    return this.#status;
  }

  get activeScope(): LocalIdentityScope | undefined {
    return this.#status.scope;
  }

  get pausedScope(): LocalIdentityScope | undefined {
    return this.#status.pausedScope;
  }

  /** Call it after each change of what the snapshot says. */
  update(): void {
    const previous = this.#status;
    const status = this.#evaluate();
    if (isDeepStrictEqual(status, previous)) return;
    this.#status = status;
    this.#statusChanged.emit(describeChange(previous, status));
  }

  requireScope(): LocalIdentityScope {
    if (this.#status.scope) return this.#status.scope;
    throw this.#whyNobodyWorks();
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

  beginTransition(slot: TransitionSlot): TransitionTicket {
    const ticket = this.#transitions.begin(slot);
    this.update();
    return ticket;
  }

  isCurrentTransition(ticket: TransitionTicket): boolean {
    return this.#transitions.isCurrent(ticket);
  }

  finishTransition(ticket: TransitionTicket): void {
    this.#transitions.finish(ticket);
    this.update();
  }

  /** True for as long as nobody has begun to change the identity since. Null while somebody does. */
  captureTransitionGuard(): (() => boolean) | null {
    return this.#transitions.captureGuard();
  }

  /** Nobody may work as anybody until the application has started again. */
  requireRestart(reason: string): void {
    this.#restartReason = reason;
    this.update();
  }

  assertRestartNotRequired(): void {
    if (this.#status.state === 'restart_required') throw this.#whyNobodyWorks();
  }

  /** Keeps the identity from working until its old data has been moved. */
  holdForMigration(identityKey: string): Dispose {
    this.#awaitingMigration.add(identityKey);
    this.update();
    return () => {
      this.#awaitingMigration.delete(identityKey);
      this.update();
    };
  }

  requireMigrationAuthorization(): MigrationAuthorization {
    const { state } = this.#status;
    if (state === 'active') throw new CodedError('IDENTITY_MIGRATION_BARRIER_REQUIRED');
    if (state !== 'migration_pending') throw this.#whyNobodyWorks();
    const { identityKey, identityVersion, validUntil } = this.readSnapshot() ?? {};
    if (!identityKey || identityVersion === undefined || validUntil === undefined) {
      throw new LocalIdentityError('IDENTITY_UNVERIFIED');
    }
    const authorizationId = `${this.#processId}:${this.#generation}`;
    return Object.freeze({ identityKey, identityVersion, authorizationId, validUntil });
  }

  /** The moved data is about to become visible. Authorisations from before hold no longer. */
  beginMigrationPublication(): TransitionTicket {
    this.requireMigrationAuthorization();
    if (this.#transitions.isAnyOpen) throw new LocalIdentityError('IDENTITY_SWITCHING');
    this.#generation += 1;
    const ticket = this.#transitions.begin('identity-switch-runtime');
    this.#statusChanged.emit('invalidated');
    return ticket;
  }

  #whyNobodyWorks(): LocalIdentityError {
    const { state, pausedScope } = this.#status;
    const code = pausedScope ? 'IDENTITY_AUTHORIZATION_PAUSED' : errorCodes[state];
    return new LocalIdentityError(code, this.#restartReason);
  }

  #evaluate(): LocalIdentityStatus {
    if (this.#restartReason) return { state: 'restart_required', validUntil: null };
    const snapshot = this.readSnapshot();
    if (!snapshot) return { state: 'signed_out', validUntil: null };
    const previous = this.activeScope ?? this.pausedScope;
    if (this.#transitions.isOpen('identity-switch')) {
      return { state: 'switching', pausedScope: previous, validUntil: null };
    }
    if (snapshot.access !== 'allowed') return { state: 'access_denied', validUntil: null };

    const { identityKey, identityVersion, validUntil, calibrated, credentialsValid } = snapshot;
    if (!identityKey || !calibrated || !credentialsValid || validUntil <= Date.now()) {
      return { state: 'unverified', pausedScope: previous, validUntil: null };
    }
    if (this.#awaitingMigration.has(identityKey)) return { state: 'migration_pending', validUntil };
    const isSame =
      previous?.identityKey === identityKey && previous.identityVersion === identityVersion;
    const scope = isSame
      ? previous
      : Object.freeze({ identityKey, identityVersion, activationId: randomUUID() });
    return { state: 'active', scope, validUntil };
  }

  #isPaused(scope: LocalIdentityScope): boolean {
    const { pausedScope } = this.#status;
    const current = pausedScope ?? this.requireScope();
    if (isSameIdentityScope(current, scope)) return pausedScope !== undefined;
    throw new LocalIdentityError('IDENTITY_SCOPE_STALE');
  }
}

function describeChange(from: LocalIdentityStatus, to: LocalIdentityStatus): LocalIdentityChange {
  if (to.scope && to.scope === from.scope) return 'lease-renewed';
  if (to.scope && to.scope === from.pausedScope) return 'authorization-continuation';
  return 'invalidated';
}
