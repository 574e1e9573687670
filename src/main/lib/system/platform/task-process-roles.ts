import type { ChildProcess } from 'node:child_process';
import type { Dispose } from '#shared/async/disposable.ts';

export interface ProcessRole {
  role: string;
  debugger?: ProcessDebugger;
}

interface ProcessDebugger {
  id: string;
  /** Opens developer tools for the process, or for one of the units that it runs. Returns false if that fails. */
  open?: (executionUnitId?: string) => Promise<boolean>;
}

interface ProcessRoleEntry extends ProcessRole {
  pid: number;
  /** Tells the process from a later one that reuses its id. */
  observedAt: number;
}

/** Returns the entries that the source currently vouches for. */
type RoleSource = () => Iterable<ProcessRoleEntry>;

const maxSources = 512;
const maxEntries = 2000;

/** Records which child process belongs to which part of the application. It never throws. */
export class TaskProcessRoleRegistry {
  readonly #sources = new Set<RoleSource>();

  /** Adds a source and returns its removal. A source beyond the limit is ignored. */
  register(source: RoleSource): Dispose {
    if (this.#sources.size >= maxSources) return () => {};
    this.#sources.add(source);
    return () => void this.#sources.delete(source);
  }

  list(): ProcessRoleEntry[] {
    const entries: ProcessRoleEntry[] = [];
    for (const source of this.#sources) {
      try {
        for (const entry of source()) {
          if (Number.isSafeInteger(entry.pid) && entry.pid > 0) entries.push(entry);
          if (entries.length === maxEntries) return entries;
        }
      } catch {
        // One broken source must not hide the others.
      }
    }
    return entries;
  }

  debugger(id: string): ProcessRole['debugger'] {
    return this.list().find((entry) => entry.debugger?.id === id)?.debugger;
  }
}

let registry: TaskProcessRoleRegistry | undefined;

export function getTaskProcessRoleRegistry(): TaskProcessRoleRegistry {
  registry ??= new TaskProcessRoleRegistry();
  return registry;
}

/** Lists a running child process under a role until it ends. */
export function registerTaskChildProcess(child: ChildProcess, role: ProcessRole): void {
  const { pid } = child;
  if (!pid) return;
  const entry = { pid, observedAt: Date.now(), ...role };
  const isRunning = () => child.pid === pid && child.exitCode === null && !child.signalCode;
  const unregister = getTaskProcessRoleRegistry().register(() => (isRunning() ? [entry] : []));
  const forget = (): void => {
    unregister();
    child.off('exit', forget).off('error', forget);
  };
  child.on('exit', forget).on('error', forget);
}
