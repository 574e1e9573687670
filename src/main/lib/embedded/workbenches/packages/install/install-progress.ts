import type { Dispose } from '#shared/async/disposable.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { WorkbenchInstallProgress } from '#shared/workbenches/records.ts';
import { captureVadavorInstallOwner, type VadavorInstallOwner } from '../install-owner.ts';

type Phase = WorkbenchInstallProgress['phase'];
type Listener = (event: WorkbenchInstallProgress) => void;

/** The share of the whole that each phase has. */
const rangesWithDownload: Readonly<Record<Phase, readonly [number, number]>> = {
  download: [0, 70],
  extract: [70, 85],
  install: [85, 100],
};
const rangesWithoutDownload: typeof rangesWithDownload = {
  download: [0, 0],
  extract: [0, 50],
  install: [50, 100],
};

/** Passes the progress of installations on to the windows of the identity that started them. */
export class VadavorInstallProgressHub {
  readonly #listeners = new Map<symbol, { owner: VadavorInstallOwner; listener: Listener }>();
  readonly #running = new Map<
    string,
    { owner: VadavorInstallOwner; event: WorkbenchInstallProgress }
  >();
  readonly #log: Pick<CategoryLogger, 'warn'>;

  constructor(log: Pick<CategoryLogger, 'warn'>) {
    this.#log = log;
  }

  /** Calls the listener with what runs now, and then with every event. */
  readonly subscribe = (listener: Listener): Dispose => {
    const owner = captureVadavorInstallOwner();
    const id = Symbol('listener');
    this.#listeners.set(id, { owner, listener });
    for (const [taskKey, running] of Array.from(this.#running)) {
      if (!isCurrent(running.owner)) this.#running.delete(taskKey);
      else if (running.owner.key === owner.key) this.#deliver(id, running.event);
    }
    return () => void this.#listeners.delete(id);
  };

  emit(event: WorkbenchInstallProgress, owner = captureVadavorInstallOwner()): void {
    const taskKey = `${owner.key}:${event.taskId}`;
    if (!isCurrent(owner)) {
      this.#running.delete(taskKey);
      return;
    }
    if (event.status === 'running') this.#running.set(taskKey, { owner, event });
    else this.#running.delete(taskKey);
    for (const [id, entry] of Array.from(this.#listeners)) {
      if (entry.owner.key === owner.key) this.#deliver(id, event);
    }
  }

  #deliver(id: symbol, event: WorkbenchInstallProgress): void {
    const entry = this.#listeners.get(id);
    if (!entry) return;
    if (!isCurrent(entry.owner)) {
      this.#listeners.delete(id);
      return;
    }
    try {
      entry.listener(event);
    } catch (error) {
      this.#log.warn('Vadavor install progress listener threw', { error });
    }
  }
}

export interface InstallProgressReporter {
  readonly taskId: string;
  /** `percent` counts within the phase. */
  reportPhase(phase: Phase, percent: number): void;
  /** Names the package in later events, once its archive has been read. */
  attachVadavorId(id: string): void;
  succeed(): void;
  fail(code: string): void;
}

/** Creates the reporter of one operation. Its percentage never falls, and nothing follows its end. */
export function createInstallProgressReporter(
  request: {
    taskId: string;
    vadavorId: string;
    operation: WorkbenchInstallProgress['operation'];
    withDownload: boolean;
  },
  hub: VadavorInstallProgressHub,
): InstallProgressReporter {
  const { taskId, operation, withDownload } = request;
  const owner = captureVadavorInstallOwner();
  const ranges = withDownload ? rangesWithDownload : rangesWithoutDownload;
  let { vadavorId } = request;
  let phase: Phase = withDownload ? 'download' : 'extract';
  let percent = 0;
  let isFinished = false;
  const emit = (outcome: Pick<WorkbenchInstallProgress, 'status' | 'error'>): void =>
    hub.emit({ taskId, vadavorId, operation, phase, percent, ...outcome }, owner);
  const finish = (outcome: Pick<WorkbenchInstallProgress, 'status' | 'error'>): void => {
    if (isFinished) return;
    isFinished = true;
    if (outcome.status === 'success') [phase, percent] = ['install', 100];
    emit(outcome);
  };
  return {
    taskId,
    reportPhase(next, value) {
      if (isFinished) return;
      const [start, end] = ranges[next];
      const share = Math.min(100, Math.max(0, value)) / 100;
      percent = Math.max(percent, Math.round(start + (end - start) * share));
      phase = next;
      emit({ status: 'running' });
    },
    attachVadavorId: (id) => void (vadavorId = id),
    succeed: () => finish({ status: 'success' }),
    fail: (error) => finish({ status: 'error', error }),
  };
}

function isCurrent(owner: VadavorInstallOwner): boolean {
  try {
    owner.assertCurrent();
    return true;
  } catch {
    return false;
  }
}
