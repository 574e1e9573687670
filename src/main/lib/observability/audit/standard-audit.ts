import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { TrackingEvent } from '../tracking-transport.ts';
import { projectStandardUserFacts } from '../standard-user-facts.ts';
import { boundStandardExtensions } from './audit-records.ts';
import type { AuditScope, AuditSender } from './audit-sender.ts';
import { auditKindOf, type StandardAuditKind } from './business-facts.ts';

const flushIntervalMs = 30_000;

type Kinds = Readonly<Record<StandardAuditKind, boolean>>;

export type StandardAuditSettings = boolean | { enabled: boolean; kinds?: Partial<Kinds> };

export type StandardAuditChange = 'user_log-reset' | 'agent_log-reset' | 'user_log-enabled';

const allKinds: Kinds = { user_log: true, agent_log: true };
const noKinds: Kinds = { user_log: false, agent_log: false };

interface Deps {
  sender: AuditSender;
  buildCommonDimensions: () => Readonly<Record<string, string>>;
  log: CategoryLogger;
}

/** Keeps the records that an organisation requires of what its members and their agents do. */
export class StandardAudit {
  readonly #deps: Deps;
  readonly #changes = new Emitter<StandardAuditChange>();
  #scope: AuditScope | undefined;
  #kinds = noKinds;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Fires when a kind of record is switched on or off. */
  readonly onChange: (listener: (change: StandardAuditChange) => void) => Dispose =
    this.#changes.on;

  get kinds(): Kinds {
    return this.#kinds;
  }

  /** Applies what the organisation requires. Settings of another organisation switch the audit off. */
  configureStandardAudit(orgId: string | null, settings: StandardAuditSettings): void {
    const { enabled, kinds } = typeof settings === 'boolean' ? { enabled: settings } : settings;
    const { scope } = this.#deps.sender;
    const applies = enabled && scope !== undefined && scope.orgId === orgId;
    const isSame =
      this.#scope?.identityKey === scope?.identityKey && this.#scope?.orgId === scope?.orgId;
    if (!applies || !isSame) this.reset();
    if (!applies) return;
    const previous = this.#kinds;
    const isStarting = !this.#scope;
    this.#scope = scope;
    this.#kinds = kinds ? { ...noKinds, ...kinds } : allKinds;
    this.#deps.sender.discard(({ data }) => !this.#kinds[data.kind as StandardAuditKind]);
    if (isStarting) this.#deps.sender.start(flushIntervalMs);
    this.#emitChanges(previous);
  }

  /**
   * Switches the audit off. Records that wait are kept if their identity has left, and dropped if the organisation no longer
   * requires them.
   */
  reset(): void {
    const { sender } = this.#deps;
    const previous = this.#kinds;
    const isStillActive = this.#scope && sender.scope?.identityKey === this.#scope.identityKey;
    if (isStillActive) sender.discard();
    sender.stop();
    void sender.flush();
    this.#scope = undefined;
    this.#kinds = noKinds;
    this.#emitChanges(previous);
  }

  /** Ends the audit until the next launch. Nothing that waits is lost. */
  close(): Promise<void> {
    this.#kinds = noKinds;
    return this.#deps.sender.close();
  }

  isStandardAuditKindEnabled(kind: StandardAuditKind): boolean {
    return this.#kinds[kind] && this.#deps.sender.scope?.identityKey === this.#scope?.identityKey;
  }

  /** Records the event if the organisation requires its kind. */
  trackStandardAudit(event: TrackingEvent): void {
    const { event_type: name, session_id, timestamp } = event;
    const kind = auditKindOf(name);
    if (!kind || !this.isStandardAuditKindEnabled(kind)) return;
    const extensions = boundStandardExtensions(projectStandardUserFacts(event), { session_id });
    const data = { kind, extensions, common: this.#deps.buildCommonDimensions() };
    const timeMs = typeof timestamp === 'number' ? timestamp : Date.now();
    this.#deps.sender.add({ name, timeMs, data });
  }

  flush(): Promise<void> {
    return this.#deps.sender.flush();
  }

  #emitChanges(previous: Kinds): void {
    const current = this.#kinds;
    if (previous.user_log && !current.user_log) this.#changes.emit('user_log-reset');
    if (previous.agent_log && !current.agent_log) this.#changes.emit('agent_log-reset');
    if (!previous.user_log && current.user_log) this.#changes.emit('user_log-enabled');
  }
}
