import type { RunProgram } from '#main/lib/system/run-program.ts';
import type { BrowserProcess } from '#platform/shell/api.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { TaskProcessRow } from '#shared/task-manager.ts';
import { activeChildRoles } from './child-roles.ts';
import { sanitize } from './command-line.ts';
import { buildProcessSubtree, enumeratePosix, enumerateWindows } from './process-tree.ts';
import { readTaskProcesses, type TaskProcess } from './task-table.ts';

const maxCommandInput = 8192;
const maxCommandOutput = 1024;
const maxReadings = 5;

interface Deps {
  platform: string;
  runProgram: RunProgram;
  getBrowserProcesses: () => Promise<BrowserProcess[]>;
  mainPid?: number;
  now?: () => number;
  log: Pick<CategoryLogger, 'warn'>;
}

interface Reading {
  at: number;
  processes: ReadonlyMap<number, TaskProcess>;
}

/** Lists the main process and its descendants with what they use. */
export class ProcessRows {
  readonly #deps: Deps;
  /** The latest readings, oldest first. */
  #readings: Reading[] = [];

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async read(): Promise<TaskProcessRow[]> {
    const { platform, getBrowserProcesses, mainPid = process.pid, now = Date.now } = this.#deps;
    const enumerate = platform === 'win32' ? enumerateWindows : enumeratePosix;
    const browser = await getBrowserProcesses().catch(() => []);
    // One after the other, so that neither table lists the program that prints the other one.
    const records = await enumerate(this.#deps);
    const tasks = await readTaskProcesses(platform);
    const processes = new Map(tasks.map((task) => [task.pid, task]));
    const browserTypes = new Map(browser.map(({ pid, type }) => [pid, type]));
    const types = new Map(
      tasks.map(({ pid }) => [pid, { type: browserTypes.get(pid) ?? 'ChildProcess' }]),
    );
    const creationTimes = new Map(tasks.map(({ pid, creationTime }) => [pid, creationTime]));
    const roles = activeChildRoles(types, creationTimes, undefined, mainPid);
    const reading = { at: now(), processes };
    const main = records.find(({ pid }) => pid === mainPid);
    const nodes = [
      ...(main ? [{ ...main, depth: 0, chain: [mainPid] }] : []),
      ...buildProcessSubtree(mainPid, records),
    ].toSorted((one, other) => compareChains(one.chain, other.chain));
    const rows = nodes.flatMap(({ pid, depth, command }) => {
      const task = processes.get(pid);
      // The programs that print the tables have ended by now.
      if (!task) return [];
      const entries = roles.get(pid) ?? [];
      const id = entries.find((entry) => entry.debugger?.open)?.debugger?.id;
      // The browser names its services like "network.mojom.NetworkService".
      const type = browserTypes.get(pid)?.split('.').at(-1);
      return {
        pid,
        depth,
        executable: task.executable,
        commandLine: sanitize(command, maxCommandInput, maxCommandOutput, {
          isUnquoted: platform !== 'win32',
        }).commandLine,
        roles: type ? [type] : [...new Set(entries.map(({ role }) => role))],
        cpuPercent: this.#cpuPercent(task, reading.at),
        memoryBytes: task.memoryBytes,
        ...(id !== undefined && { processDebuggerId: id }),
      };
    });
    this.#readings = [...this.#readings, reading].slice(-maxReadings);
    return rows;
  }

  #cpuPercent({ pid, cpuTimeMs, creationTime }: TaskProcess, at: number): number | null {
    // Linux counts in whole seconds, so the share is measured over several readings.
    const previous = this.#readings.find(({ processes }) => processes.has(pid));
    const before = previous?.processes.get(pid);
    const elapsed = at - (previous?.at ?? at);
    if (before?.cpuTimeMs === undefined || cpuTimeMs === undefined || elapsed <= 0) return null;
    // The system may have given the id to another process.
    if (before.creationTime !== creationTime) return null;
    return Math.max(0, ((cpuTimeMs - before.cpuTimeMs) / elapsed) * 100);
  }
}

/** Orders the processes so that each is followed by its own children. */
function compareChains(one: readonly number[], other: readonly number[]): number {
  const index = one.findIndex((pid, position) => pid !== other[position]);
  if (index === -1) return one.length - other.length;
  return index < other.length ? one[index]! - other[index]! : 1;
}
