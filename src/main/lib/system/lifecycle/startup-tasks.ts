import { setImmediate } from 'node:timers/promises';
import type { AsyncDispose } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ServiceRegistry } from './service-registry.ts';

/**
 * - `first-page`: the database is open and the browser is starting.
 * - `core`: the main window shows its first content. What the user sends waits for these services.
 * - `post-window`: the core services have started.
 * - `delayed`: likewise, and the start-up authorization is satisfied.
 * - `idle`: everything else has had time to start; for maintenance.
 * - `turn`: the first turn starts, or an agent asks for its tools.
 */
const phases = ['first-page', 'core', 'post-window', 'delayed', 'idle', 'turn'] as const;

/** Phases that a run of the application may never reach. */
const uncertainPhases: readonly StartupPhase[] = ['delayed', 'turn'];

export type StartupPhase = (typeof phases)[number];

/** One service to start. */
export interface StartupStep {
  /** The service's name in the registry. */
  name: string;
  /** Returns the message to log if the service must not start. */
  skipReason?(): string | undefined;
  /** Loads and starts the service. Returns its disposal, or false after a failure that it has logged itself. */
  start(): Promise<AsyncDispose | false | void>;
  /** Replaces the default log lines. */
  messages?: { started: string; failed: string; failureLevel?: 'warn' | 'error' };
}

export interface StartupTask extends StartupStep {
  phase: StartupPhase;
  /**
   * What makes the service work: a stored row, a call, a time or an event. Until then, it should have loaded nothing
   * but what notices that.
   */
  wokenBy: `${'row' | 'call' | 'time' | 'event'}: ${string}`;
  /** Earlier tasks that must have settled first. Their failure does not keep this task from starting. */
  after?: readonly string[];
  /** Further names that the task registers by itself, so that they share its place in the shutdown order. */
  registers?: readonly string[];
}

export interface StartupDeps {
  services: Pick<ServiceRegistry, 'register' | 'reserve' | 'isShuttingDown'>;
  log: CategoryLogger;
}

/** Runs start-up tasks phase by phase. They are disposed in the reverse order of the list. */
export class StartupRunner {
  readonly #tasks: readonly StartupTask[];
  readonly #deps: StartupDeps;
  readonly #runs = new Map<StartupTask, Promise<unknown>>();

  /** Throws if a name is repeated, or if a task depends on one that cannot have started before it. */
  constructor(tasks: readonly StartupTask[], deps: StartupDeps) {
    assertValidOrder(tasks);
    this.#tasks = tasks;
    this.#deps = deps;
    deps.services.reserve(tasks.flatMap(({ name, registers = [] }) => [name, ...registers]));
  }

  /**
   * Starts the tasks of the phase concurrently, each at most once. Never rejects. Loading a service blocks the event
   * loop, so other work gets its turn after each.
   */
  async run(phase: StartupPhase): Promise<void> {
    const startedAt = performance.now();
    const runs: Promise<unknown>[] = [];
    for (const task of this.#tasks.filter((candidate) => candidate.phase === phase)) {
      runs.push(this.#start(task));
      await setImmediate();
    }
    await Promise.all(runs);
    this.#deps.log.info('Start-up phase completed', { phase, elapsed: elapsedSince(startedAt) });
  }

  #start(task: StartupTask): Promise<unknown> {
    let run = this.#runs.get(task);
    if (!run) {
      const dependencies = this.#tasks.filter(({ name }) => task.after?.includes(name));
      run = Promise.all(dependencies.map((dependency) => this.#start(dependency))).then(() =>
        runStartupStep(task, this.#deps),
      );
      this.#runs.set(task, run);
    }
    return run;
  }
}

/** Starts and registers one service. Returns whether it started, or undefined if it was skipped. */
export async function runStartupStep(
  step: StartupStep,
  { services, log }: StartupDeps,
): Promise<boolean | undefined> {
  if (services.isShuttingDown) return undefined;
  const { name, messages } = step;
  const startedAt = performance.now();
  try {
    const reason = step.skipReason?.();
    if (reason) {
      log.info(reason, { name });
      return undefined;
    }
    const dispose = await step.start();
    if (dispose === false) return false;
    if (dispose) await registerOrDispose(services, name, dispose);
    log.info(messages?.started ?? 'Service started', { name, elapsed: elapsedSince(startedAt) });
    return true;
  } catch (error) {
    const data = { name, elapsed: elapsedSince(startedAt), error: errorMessage(error) };
    log[messages?.failureLevel ?? 'error'](messages?.failed ?? 'Failed to start service', data);
    return false;
  }
}

async function registerOrDispose(
  services: StartupDeps['services'],
  name: string,
  dispose: AsyncDispose,
): Promise<void> {
  try {
    services.register(name, { dispose });
  } catch (error) {
    await dispose();
    throw error;
  }
}

/** Moves each task behind those that it waits for, and otherwise keeps the order. */
export function orderByDependencies(tasks: readonly StartupTask[]): StartupTask[] {
  const ordered = new Set<StartupTask>();
  const visited = new Set<StartupTask>();
  const add = (task: StartupTask): void => {
    if (visited.has(task)) return;
    visited.add(task);
    for (const other of tasks) if (task.after?.includes(other.name)) add(other);
    ordered.add(task);
  };
  tasks.forEach(add);
  return [...ordered];
}

function assertValidOrder(tasks: readonly StartupTask[]): void {
  const earlier = new Map<string, StartupPhase>();
  for (const { name, phase, after = [] } of tasks) {
    if (earlier.has(name)) throw new Error(`Start-up task "${name}" is listed twice`);
    for (const dependency of after) {
      const other = earlier.get(dependency);
      const isReachable =
        other === phase ||
        (other &&
          !uncertainPhases.includes(other) &&
          phases.indexOf(other) < phases.indexOf(phase));
      if (!isReachable) throw new Error(`Start-up task "${name}" cannot wait for "${dependency}"`);
    }
    earlier.set(name, phase);
  }
}

function elapsedSince(startedAt: number): number {
  return Math.round(performance.now() - startedAt);
}
