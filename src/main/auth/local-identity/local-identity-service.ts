import { randomUUID } from 'node:crypto';
import { isDeepStrictEqual } from 'node:util';
import { LocalIdentityError, type LocalIdentityErrorCode } from '#main/auth/identity/errors.ts';
import { assertScopeIsActive, type LocalIdentitySource } from '#main/auth/identity/scope.ts';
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
  /** The account service has to confirm the identity before it can be used. */
  | 'unverified'
  | 'switching'
  | 'access_denied'
  /** The identity's legacy data has to be migrated first. */
  | 'migration_pending'
  | 'active'
  | 'restart_required';

export interface LocalIdentityStatus {
  state: LocalIdentityState;
  /** Only present in the state `active`. */
  scope?: LocalIdentityScope;
  /** The scope that becomes active again once the identity is confirmed. */
  pausedScope?: LocalIdentityScope;
  /** When the current verification expires, in milliseconds since the epoch. */
  validUntil: number | null;
}

/** The facts about the signed-in account from which the state is derived. */
export interface LocalIdentitySnapshot {
  /** Null if the account's authority is unknown. */
  identityKey: string | null;
  identityVersion: number;
  validUntil: number;
  /** True once the account service has confirmed whom the tokens belong to. */
  calibrated: boolean;
  /** False once the server has ended the sign-in. */
  credentialsValid: boolean;
  access: 'allowed' | 'denied';
}

/** Permits migrating legacy data into the identity while `authorizationId` is current. */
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

/** Decides which identity may use local data at any moment. */
export class LocalIdentityService implements LocalIdentitySource {
  /** Returns undefined if nobody is signed in. */
  readonly readSnapshot: () => LocalIdentitySnapshot | undefined;
  readonly #statusChanged = new Emitter<LocalIdentityChange>();
  readonly #transitions = new IdentityTransitions();
  readonly #awaitingMigration = new Set<string>();
  readonly #processId = randomUUID();
  /** Belongs to the identity that is active or paused. */
  #presence: { scope: LocalIdentityScope; ending: AbortController } | undefined;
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

  /** Re-evaluates the status. Call it after every change that affects the snapshot. */
  update(): void {
    const previous = this.#status;
    const status = this.#evaluate();
    if (isDeepStrictEqual(status, previous)) return;
    this.#status = status;
    this.#followPresence(status.scope ?? status.pausedScope);
    this.notifyStatusChanged(describeChange(previous, status));
  }

  notifyStatusChanged(change: LocalIdentityChange): void {
    this.#statusChanged.emit(change);
  }

  requireScope(): LocalIdentityScope {
    if (this.#status.scope) return this.#status.scope;
    throw this.#unavailableError();
  }

  signalOf(scope: LocalIdentityScope): AbortSignal {
    const { ending, scope: present } = this.#presence ?? {};
    if (ending && present && isSameIdentityScope(present, scope)) return ending.signal;
    return AbortSignal.abort(new LocalIdentityError('IDENTITY_SCOPE_STALE'));
  }

  #followPresence(scope: LocalIdentityScope | undefined): void {
    const previous = this.#presence;
    if (scope && previous && isSameIdentityScope(scope, previous.scope)) return;
    this.#presence = scope && { scope, ending: new AbortController() };
    previous?.ending.abort(new LocalIdentityError('IDENTITY_SCOPE_STALE'));
  }

  assertScope(scope: LocalIdentityScope): void {
    assertScopeIsActive(scope, this);
  }

  async waitForScope(scope: LocalIdentityScope, signal?: AbortSignal): Promise<void> {
    signal?.throwIfAborted();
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

  /** Returns a guard that holds until the next transition begins, or null if one is open. */
  captureTransitionGuard(): (() => boolean) | null {
    return this.#transitions.captureGuard();
  }

  /** Blocks every identity until the application restarts. */
  requireRestart(reason: string): void {
    this.#restartReason = reason;
    this.update();
  }

  assertRestartNotRequired(): void {
    if (this.#status.state === 'restart_required') throw this.#unavailableError();
  }

  /** Holds the identity at the migration barrier until the returned function is called. */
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
    if (state !== 'migration_pending') throw this.#unavailableError();
    const { identityKey, identityVersion, validUntil } = this.readSnapshot() ?? {};
    if (!identityKey || identityVersion === undefined || validUntil === undefined) {
      throw new LocalIdentityError('IDENTITY_UNVERIFIED');
    }
    const authorizationId = `${this.#processId}:${this.#generation}`;
    return Object.freeze({ identityKey, identityVersion, authorizationId, validUntil });
  }

  /** Opens the transition that publishes migrated data, and invalidates earlier authorisations. */
  beginMigrationPublication(): TransitionTicket {
    this.requireMigrationAuthorization();
    if (this.#transitions.isAnyOpen) throw new LocalIdentityError('IDENTITY_SWITCHING');
    this.#generation += 1;
    const ticket = this.#transitions.begin('identity-switch-runtime');
    this.notifyStatusChanged('invalidated');
    return ticket;
  }

  #unavailableError(): LocalIdentityError {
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
