import { isDeepStrictEqual } from 'node:util';
import { assertLocalIdentityScope, isIdentityPaused } from '#main/auth/identity/scope.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { isSameIdentityScope, type LocalIdentityScope } from '#shared/identity.ts';
import type { McpServerState, McpStatusSnapshot } from '#shared/mcp/status-snapshot.ts';

interface Deps {
  readServers: (scope: LocalIdentityScope) => McpServerState[];
  /** Fires whenever a status may have changed. */
  onChanged: (listener: () => void) => Dispose;
  onIdentityChanged: (listener: () => void) => Dispose;
}

interface Subscription {
  scope: LocalIdentityScope;
  listener: (snapshot: McpStatusSnapshot) => void;
  /** The version that the listener has got last. */
  seenVersion: number;
}

/** Publishes versioned snapshots of the connectors' states to listeners, each bound to an identity. */
export class StatusSubscriptions {
  readonly #deps: Deps;
  readonly #subscriptions = new Set<Subscription>();
  #disposeSources: (() => void) | undefined;
  #published: { scope: LocalIdentityScope; servers: McpServerState[] } | undefined;
  #version = 0;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  getStatusSnapshot(scope: LocalIdentityScope): McpStatusSnapshot {
    assertLocalIdentityScope(scope);
    const servers = this.#deps.readServers(scope);
    const { scope: owner, servers: before } = this.#published ?? {};
    const isUnchanged =
      owner &&
      isSameIdentityScope(owner, scope) &&
      isDeepStrictEqual(toFacts(before), toFacts(servers));
    if (!isUnchanged) {
      this.#published = { scope, servers };
      this.#version++;
    }
    return { servers, version: this.#version };
  }

  /** Calls the listener now and after each change. It ends when the identity leaves or the listener throws. */
  subscribe(scope: LocalIdentityScope, listener: (snapshot: McpStatusSnapshot) => void): Dispose {
    assertLocalIdentityScope(scope);
    this.#listenToSources();
    const subscription = { scope, listener, seenVersion: 0 };
    this.#subscriptions.add(subscription);
    this.#deliver(subscription, this.getStatusSnapshot(scope));
    return () => this.#close(subscription);
  }

  /** Delivers a snapshot to every listener that has not seen it. */
  readonly notifySubscribers = (): void => {
    const current = this.#closeStale();
    if (!current[0]) return;
    const snapshot = this.getStatusSnapshot(current[0].scope);
    for (const subscription of current) {
      if (subscription.seenVersion !== snapshot.version) this.#deliver(subscription, snapshot);
    }
  };

  dispose(): void {
    this.#subscriptions.clear();
    this.#disposeSources?.();
    this.#disposeSources = undefined;
    this.#published = undefined;
    this.#version = 0;
  }

  #listenToSources(): void {
    if (this.#disposeSources) return;
    const disposals = [
      this.#deps.onChanged(this.notifySubscribers),
      this.#deps.onIdentityChanged(this.notifySubscribers),
    ];
    this.#disposeSources = () => disposeAll(disposals);
  }

  #deliver(subscription: Subscription, snapshot: McpStatusSnapshot): void {
    subscription.seenVersion = snapshot.version;
    try {
      subscription.listener(snapshot);
    } catch {
      // A listener that fails is gone, for example because its window was closed.
      this.#close(subscription);
    }
  }

  #close(subscription: Subscription): void {
    this.#subscriptions.delete(subscription);
  }

  /** Ends the subscriptions of identities that have left, and returns the others. Those of a paused one wait. */
  #closeStale(): Subscription[] {
    const served = [...this.#subscriptions].filter(({ scope }) => !isIdentityPaused(scope));
    return served.filter((subscription) => {
      try {
        assertLocalIdentityScope(subscription.scope);
        return true;
      } catch {
        this.#close(subscription);
        return false;
      }
    });
  }
}

/** Leaves out the times, because they also change when a connector only reconnects. */
function toFacts(servers: readonly McpServerState[] = []): object[] {
  return servers.map(({ lastUpdated: _lastUpdated, ...facts }) => facts);
}
