import { isIdentityHostScopeCurrent } from '#main/auth/identity/host-scope.ts';
import type { AgentTurnEventStream } from '#main/lib/chat-sessions/turn-events/agent-turn-event-stream.ts';
import { getDatabase, isDatabaseOpen, writeTransaction } from '#main/lib/data/db/database.ts';
import type { DefaultRuntimeInteractionCoordinator } from '#main/lib/permissions/interactions/interaction-coordinator.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import { isSameIdentityScope, type LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { AdmissionRow } from '../admission/admission-record.ts';
import { ScheduledTaskAdmissionRepository } from '../admission/admission-repository.ts';
import { IdentityCronRepository, type TaskRow } from '../task-repository.ts';
import { CronTrackingRepository } from './fact-store.ts';
import {
  type AdmissionFacts,
  cronTrackingId,
  type Fields,
  type HostConditions,
  type TrackingFactEvent,
} from './facts.ts';
import { type RunStart, RunTracking } from './run-tracking.ts';
import { CronTrackingService } from './tracking-service.ts';

interface Deps {
  /** Returns the installation's id, from which that of each identity is derived. */
  getClientInstanceId: () => string;
  getContext: () => Fields;
  hostConditions: () => HostConditions;
  sessionId: string;
  /** Resolves to whether the event was delivered. */
  send: (event: TrackingFactEvent, canDeliver: () => boolean) => Promise<boolean>;
  turnEvents: Pick<AgentTurnEventStream, 'subscribe'>;
  interactions: Pick<DefaultRuntimeInteractionCoordinator, 'onChanged'>;
  now: () => number;
  log: CategoryLogger;
}

/** Follows one run. None of its methods throws. */
export interface RunCapture {
  observe(chatId: string, subChatId: string): Dispose;
  preparation(step: string): void;
  settled(reason?: string): void;
}

interface Activation {
  scope: LocalIdentityScope;
  service: CronTrackingService;
  tasks: IdentityCronRepository;
  /** When the plans were last reported and old facts deleted. */
  maintainedAt: number;
}

const sendPeriodMs = 5 * 60_000;
const maintenancePeriodMs = 24 * 60 * 60_000;
const keepFactsMs = 14 * 24 * 60 * 60_000;

/** Feeds the tracking of the active identity. A tracking failure is logged and never reaches the scheduler. */
export class CronTracking {
  readonly #deps: Deps;
  readonly #recoveredIdentityKeys = new Set<string>();
  #active: Activation | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Sends the stored events periodically until disposed. */
  startCronTracking(): Dispose {
    const timer = setInterval(() => void this.sendPendingFacts(), sendPeriodMs).unref();
    return () => clearInterval(timer);
  }

  activateCronTracking(scope: LocalIdentityScope): void {
    if (this.#active && isSameIdentityScope(this.#active.scope, scope)) return;
    const { getClientInstanceId, getContext, hostConditions, sessionId, now } = this.#deps;
    const { identityKey, activationId } = scope;
    this.#active = undefined;
    this.#guard('Cron identity tracking activation unavailable', () => {
      const clientInstanceId = `iso1:${cronTrackingId(getClientInstanceId(), identityKey)}`;
      const identity = { client_instance_id: clientInstanceId, tracking_identity_key: identityKey };
      const service = new CronTrackingService({
        store: new CronTrackingRepository(clientInstanceId, now),
        context: () => ({ ...getContext(), ...identity }),
        hostSessionId: `iso1:${sessionId}:${cronTrackingId(activationId)}:on`,
        now,
      });
      const tasks = new IdentityCronRepository(getDatabase(), scope);
      this.#active = { scope, service, tasks, maintainedAt: -Infinity };
      if (!this.#recoveredIdentityKeys.has(identityKey)) RunTracking.recoverRuns(service, now());
      this.#recoveredIdentityKeys.add(identityKey);
      service.host('startup', hostConditions(), { force: true });
      // A session that is shorter than the sending period would otherwise never report anything.
      queueMicrotask(() => void this.sendPendingFacts());
    });
  }

  deactivateCronTracking(): void {
    this.#active = undefined;
  }

  /** Runs the action if tracking is active and, where a scope is given, serves that scope. */
  withCronTracking(
    action: (service: CronTrackingService, tasks: IdentityCronRepository) => void,
    scope?: LocalIdentityScope,
  ): void {
    const active = this.#active;
    if (!active || (scope && !isSameIdentityScope(scope, active.scope))) return;
    this.#guard('Cron tracking fact unavailable', () => action(active.service, active.tasks));
  }

  snapshotCronTask(taskId: string, reason: 'change' | 'creation' = 'change'): void {
    this.withCronTracking((service, tasks) => {
      const task = tasks.findIncludingDeleted(taskId);
      if (task) service.snapshot(task, reason);
    });
  }

  recordSleep(asleepSince: number): void {
    this.withCronTracking((service) =>
      service.host('resume', this.#deps.hostConditions(), { asleepSince }),
    );
  }

  /** Records the fact after the current work, and only if the change that it describes has committed. */
  recordCronAdmission(
    scope: LocalIdentityScope,
    admission: AdmissionRow,
    facts: AdmissionFacts,
  ): void {
    const { at = this.#deps.now(), operation } = facts;
    const record = (service: CronTrackingService, tasks: IdentityCronRepository): void => {
      const stored = new ScheduledTaskAdmissionRepository(scope).findById(admission.id);
      const task = tasks.findIncludingDeleted(admission.taskId);
      if (!task || !stored || stored.operationVersion < admission.operationVersion) return;
      if (operation === 'dispatch' && stored.startedAt !== admission.startedAt) return;
      const {
        id: admissionId,
        occurrenceId: serverOccurrenceId,
        requestId,
        lastHttpStatus: httpStatus,
      } = admission;
      const request = { admissionId, serverOccurrenceId, requestId, httpStatus };
      service.admission(task, admission.scheduledAt, { ...request, ...facts, at });
    };
    queueMicrotask(() => this.withCronTracking(record, scope));
  }

  captureCronRunTracking(task: TaskRow, start: RunStart): RunCapture {
    const { turnEvents, interactions, now } = this.#deps;
    let run: RunTracking | undefined;
    this.withCronTracking((service) => (run = RunTracking.beginRun(service, task, start)));
    const forward = (action: (run: RunTracking) => void): void =>
      this.#guard('Cron captured run fact unavailable', () => run && action(run));
    return {
      observe: (chatId, subChatId) => {
        forward((tracked) => tracked.bindRun(chatId, subChatId));
        const subscriptions = [
          turnEvents.subscribe(
            (id, event) => id === subChatId && forward((tracked) => tracked.observe(event, now())),
            { userMessages: false },
          ),
          interactions.onChanged((change) => {
            if (change.subChatId !== subChatId) return;
            forward((tracked) => tracked.syncWaits(change.pendingInteractions, now()));
          }),
        ];
        return () => disposeAll(subscriptions);
      },
      preparation: (step) => forward((tracked) => tracked.preparation(step)),
      settled: (reason) => forward((tracked) => tracked.settled(now(), reason)),
    };
  }

  /** Sends the events that wait, in order. One that cannot be delivered waits for the next round. */
  async sendPendingFacts(): Promise<void> {
    const active = this.#active;
    if (!active) return;
    const { store } = active.service;
    const canDeliver = (): boolean =>
      active === this.#active && isDatabaseOpen() && isIdentityHostScopeCurrent(active.scope);
    try {
      this.#maintain(active);
      for (const event of store.list<TrackingFactEvent>('event', 500)) {
        if (!(await this.#deps.send(event, canDeliver)) || !canDeliver()) return;
        store.acknowledge(event);
      }
    } catch (error) {
      this.#deps.log.warn('Failed to send cron tracking facts', { error: errorMessage(error) });
    }
  }

  #maintain(active: Activation): void {
    const { service, tasks } = active;
    const now = this.#deps.now();
    service.host('periodic', this.#deps.hostConditions());
    if (now - active.maintainedAt < maintenancePeriodMs) return;
    active.maintainedAt = now;
    writeTransaction(() => {
      for (const task of tasks.listAll()) service.replaySnapshot(task);
      service.store.pruneBefore(now - keepFactsMs);
    });
  }

  #guard(message: string, action: () => unknown): void {
    if (!isDatabaseOpen()) return;
    try {
      action();
    } catch (error) {
      this.#deps.log.warn(message, { error: errorMessage(error) });
    }
  }
}
