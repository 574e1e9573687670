import { Emitter } from '#shared/async/emitter.ts';
import { type CollaborationStatus, WATCH_SCOPES } from '#shared/spaces/watch.ts';
import type { SpaceScope } from '#shared/spaces/scope.ts';
import {
  CollaborationContext,
  type CollaborationIdentity,
  type ContextDeps,
} from './collaboration-context.ts';
import { CollaborationAccessError, CollaborationImError } from './collaboration-errors.ts';

interface Deps extends Omit<ContextDeps, 'isLive'> {
  isEnabled: () => boolean;
  /** Starts what runs for an identity, and returns its end. */
  onActivated: (context: CollaborationContext) => () => void;
}

/** Holds the context in which the pages use the spaces of the signed-in identity. */
export class CollaborationService {
  readonly #deps: Deps;
  readonly #statusChanged = new Emitter<CollaborationStatus>();
  #current: { context: CollaborationContext; end: () => void } | undefined;
  #isLive = false;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  getStatus(): CollaborationStatus {
    const contextId = this.#current?.context.id ?? null;
    const idlePhase = this.#deps.isEnabled() ? 'authenticating' : 'disabled';
    return { contextId, phase: contextId === null ? idlePhase : 'ready', isLive: this.#isLive };
  }

  readonly subscribeContext = this.#statusChanged.on;

  findContext(): CollaborationContext | undefined {
    return this.#current?.context;
  }

  /** Throws "STALE_CONTEXT" unless the page's context is the current one. */
  requireContext(contextId: string): CollaborationContext {
    const context = this.findContext();
    if (context?.id === contextId) return context;
    const diagnostic = { guardReason: 'context_changed' };
    throw new CollaborationImError('STALE_CONTEXT', { diagnostic });
  }

  /** Throws unless the spaces of this account are the ones that pages use now. */
  assertActiveScope({ userId, orgId }: SpaceScope): void {
    const active = this.findContext()?.owner.scope;
    if (!active) throw new CollaborationAccessError('NOT_READY');
    if (active.userId !== userId || active.orgId !== orgId)
      throw new CollaborationAccessError('IDENTITY_NOT_CALIBRATED');
  }

  /** Ends the context until the identity is confirmed. */
  markAuthPending(): void {
    this.activate(null);
  }

  activate(owner: CollaborationIdentity | null): void {
    const previous = this.#current;
    if (!previous && !owner) return;
    this.#current = undefined;
    this.#isLive = false;
    previous?.end();
    previous?.context.dispose();
    if (owner) {
      const context = new CollaborationContext(owner, {
        ...this.#deps,
        isLive: () => this.#isLive,
      });
      this.#current = { context, end: () => {} };
      this.#current.end = this.#deps.onActivated(context);
    }
    this.#statusChanged.emit(this.getStatus());
  }

  /** Called whenever pushes begin or cease to arrive. */
  noteLive(isLive: boolean): void {
    if (this.#isLive === isLive) return;
    this.#isLive = isLive;
    this.#statusChanged.emit(this.getStatus());
  }

  /** Reads everything again, because changes may have been missed. */
  onResume(): void {
    const context = this.findContext();
    if (!context) return;
    context.notices.notify({ scopes: WATCH_SCOPES });
    void context.outbox.settle();
  }

  dispose(): void {
    this.activate(null);
  }
}
