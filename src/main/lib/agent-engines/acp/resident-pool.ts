import type { EngineKernel } from '../processes/engine-kernel.ts';
import type { AcpProcess } from './acp-process.ts';
import { ResidentAcpProcess } from './resident-acp-process.ts';

/** An engine takes several hundred megabytes. */
const maxResidentProcesses = 3;

interface PoolEntry {
  key: string;
  acp: AcpProcess;
  resident: ResidentAcpProcess;
}

/** Holds the resident engine processes. A process is reused only for the key that it was started with. */
export class ResidentAcpPool {
  readonly #starting = new Set<Promise<PoolEntry>>();
  readonly #live = new Set<PoolEntry>();
  #generation = 0;
  #shutdown: Promise<void> | undefined;

  /** Takes an idle process, if there is one for the key. */
  reclaim(key: string): PoolEntry | undefined {
    const entry = [...this.#live].find(
      (each) => each.key === key && each.resident.isAvailable && each.acp.connection.isOpen,
    );
    entry?.resident.acquire();
    return entry;
  }

  /** Returns why no process can be added. Makes room by stopping an idle one, if it must. */
  admit(): 'pool-shutting-down' | 'pool-full' | undefined {
    if (this.#shutdown) return 'pool-shutting-down';
    if (this.#live.size + this.#starting.size < maxResidentProcesses) return undefined;
    const idle = [...this.#live].find(({ resident }) => resident.isAvailable);
    idle?.resident.stopInBackground();
    return idle ? undefined : 'pool-full';
  }

  async start(
    key: string,
    startProcess: () => Promise<AcpProcess>,
    { platform, onDiagnostic }: Pick<EngineKernel, 'platform' | 'onDiagnostic'>,
  ): Promise<PoolEntry> {
    const generation = this.#generation;
    const starting = startProcess().then((acp) => {
      const { process, connection, telemetry } = acp;
      const onStopped = (): void => void this.#live.delete(entry);
      const deps = { process, connection, telemetry, platform, onDiagnostic, onStopped };
      const entry: PoolEntry = { key, acp, resident: new ResidentAcpProcess(deps) };
      this.#live.add(entry);
      void process.exited.then(() => entry.resident.stopInBackground());
      return entry;
    });
    this.#starting.add(starting);
    const entry = await starting.finally(() => this.#starting.delete(starting));
    if (generation !== this.#generation) throw new Error('Resident engine stopped');
    return entry;
  }

  stopIdle(): void {
    for (const { resident } of this.#live) if (resident.isAvailable) resident.stopInBackground();
  }

  /** Replaces every process by a new one, but lets running sessions end first. */
  retire(): void {
    for (const { resident } of this.#live) resident.retire();
    for (const starting of this.#starting)
      starting.then(({ resident }) => resident.retire()).catch(() => {});
  }

  describe(): { liveProcessCount: number; startingProcessCount: number } {
    return { liveProcessCount: this.#live.size, startingProcessCount: this.#starting.size };
  }

  shutdown(): Promise<void> {
    this.#shutdown ??= this.#stopAll().finally(() => (this.#shutdown = undefined));
    return this.#shutdown;
  }

  async #stopAll(): Promise<void> {
    this.#generation += 1;
    await Promise.allSettled(this.#starting);
    const stops = await Promise.allSettled([...this.#live].map(({ resident }) => resident.stop()));
    const errors = stops.flatMap((stop) =>
      stop.status === 'rejected' ? [stop.reason as unknown] : [],
    );
    if (errors.length > 0) throw new AggregateError(errors, 'Resident engine cleanup failed');
  }
}

let pool: ResidentAcpPool | undefined;

export function getResidentAcpPool(): ResidentAcpPool {
  pool ??= new ResidentAcpPool();
  return pool;
}

/** Stops every resident process. Rejects with an `AggregateError` if any survives. */
export function shutdownResidentAcp(): Promise<void> {
  return getResidentAcpPool().shutdown();
}
