import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import type { CloudDelivery } from '#shared/cloud-tasks/attempts.ts';
import { type CloudScope, sameCloudScope } from '#shared/cloud-tasks/cloud-scope.ts';
import type { CloudScopeSnapshot } from '../connection/cloud-context.ts';
import { type CloudAttempt, toDelivery } from '../provider/cloud-attempt.ts';
import type { CloudAttemptService } from '../provider/cloud-attempts.ts';
import type { CloudSessionRegistry, CloudTaskChange } from '../provider/session-registry.ts';

/** What runs for one scope. */
export interface ScopeServices {
  attempts: CloudAttemptService;
  registry: CloudSessionRegistry;
}

type Activity = 'active' | 'idle' | 'unknown';

interface Period extends ScopeServices {
  scope: CloudScope;
  stop: Dispose;
  /** The ids of the tasks whose creation was reported. */
  created: Set<string>;
  /** What was last reported of the open tasks. */
  activities: Map<string, Activity>;
}

interface Deps {
  getContext: () => CloudScopeSnapshot;
  createScopeServices: (scope: CloudScope) => ScopeServices;
  /** Takes what an open session says of its task. */
  observe: (taskId: string, activity: Activity, isConnected: boolean) => void;
}

export interface CreatedTask {
  scope: CloudScope;
  taskId: string;
  attempt: CloudAttempt;
}

/** Holds what runs for the current scope. It starts with the first use, and ends when another identity takes its place. */
export class CurrentScope {
  readonly taskChanged = new Emitter<CloudTaskChange>();
  readonly deliveryChanged = new Emitter<{ owner?: string; delivery: CloudDelivery }>();
  /** Fires when the service has a new task, maybe long after the window has sent its first message. */
  readonly taskCreated = new Emitter<CreatedTask>();
  readonly #deps: Deps;
  #period: Period | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns undefined while nothing runs. */
  get services(): ScopeServices | undefined {
    return this.#period;
  }

  require(): ScopeServices {
    const { scope } = this.#deps.getContext();
    if (this.#period && sameCloudScope(this.#period.scope, scope)) return this.#period;
    this.end();
    const services = this.#deps.createScopeServices(scope);
    const { attempts, registry } = services;
    const period: Period = {
      ...services,
      scope,
      stop() {
        unfollowTasks();
        unfollowAttempts();
      },
      created: new Set(),
      activities: new Map(),
    };
    const unfollowTasks = registry.subscribe((change) => this.#followTask(period, change));
    const unfollowAttempts = attempts.subscribe((attempt) => this.#followAttempt(period, attempt));
    this.#period = period;
    void attempts.restore();
    return period;
  }

  /** Ends what belongs to a scope that has left. */
  endOutdated(): void {
    const { scope } = this.#deps.getContext();
    if (!sameCloudScope(this.#period?.scope, scope)) this.end();
  }

  end(): void {
    const period = this.#period;
    this.#period = undefined;
    period?.stop();
    period?.registry.dispose();
    period?.attempts.clear();
  }

  #followTask({ activities }: Period, change: CloudTaskChange): void {
    const { taskId, snapshot } = change;
    const isOpen = snapshot.state === 'ready';
    const isRunning = snapshot.view.facts.turnState === 'running';
    const activity = isOpen ? (isRunning ? 'active' : 'idle') : 'unknown';
    if (activities.get(taskId) !== activity) {
      activities.set(taskId, activity);
      this.#deps.observe(taskId, activity, isOpen);
    }
    this.taskChanged.emit(change);
  }

  #followAttempt({ created, scope }: Period, attempt: CloudAttempt): void {
    const { operation, owner, resourceState, taskId } = attempt;
    const isCreated = operation === 'create' && resourceState === 'created';
    if (isCreated && taskId !== undefined && !created.has(taskId)) {
      created.add(taskId);
      this.taskCreated.emit({ scope, taskId, attempt });
    }
    this.deliveryChanged.emit({ owner, delivery: toDelivery(attempt) });
  }
}
