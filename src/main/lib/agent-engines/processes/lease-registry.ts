import { mkdir, readFile } from 'node:fs/promises';
import path from 'node:path';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { errorCode, errorMessage } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';
import type { ProcessSnapshot } from './process-inspection.ts';
import {
  type EngineProcessDescriptor,
  isEngineProcessDescriptor,
  matchesLeaseFingerprint,
} from './process-lease.ts';

type Lease = EngineProcessDescriptor;

export interface LeaseRegistryDeps {
  leasePath: string;
  ownerPid: number;
  isProcessAlive: (pid: number) => boolean;
  isProcessTreeAlive: (pid: number) => boolean;
  inspectProcess: (pid: number) => Promise<ProcessSnapshot | undefined>;
  isTrustedLease: (lease: Lease) => boolean;
  releaseResource: (lease: Lease) => Promise<boolean>;
  terminateProcessTree: (pid: number) => Promise<boolean>;
  onDiagnostic: (level: 'info' | 'warn', message: string, detail: object) => void;
}

/** Keeps a file of the running engine processes. Its failures are reported, and never stop an engine. */
export class EngineProcessRegistry {
  readonly #deps: LeaseRegistryDeps;
  readonly #queue = new KeyedMutex();
  readonly #ownLeases = new Set<string>();

  constructor(deps: LeaseRegistryDeps) {
    this.#deps = deps;
  }

  /** Records a process. The returned function releases the lease once the process is gone. */
  register(started: Omit<Lease, 'ownerPid'>): () => Promise<void> {
    const lease = { ...started, ownerPid: this.#deps.ownerPid };
    this.#ownLeases.add(keyOf(lease));
    void this.#update((leases) => [...leases, lease]);
    return async () => {
      this.#ownLeases.delete(keyOf(lease));
      await this.#release(lease);
    };
  }

  /** Ends the processes that an earlier run of the application left behind, and releases what they held. */
  async sweep(): Promise<void> {
    const { ownerPid, isProcessAlive, onDiagnostic } = this.#deps;
    const leases = await this.#queue.run('file', () => this.#read());
    // In a container every run of the application can have the same process id.
    const isOrphaned = (lease: Lease): boolean =>
      lease.ownerPid === ownerPid
        ? !this.#ownLeases.has(keyOf(lease))
        : !isProcessAlive(lease.ownerPid);
    for (const lease of leases.filter(isOrphaned)) {
      try {
        if (await this.#reap(lease)) await this.#release(lease);
      } catch (error) {
        const detail = { pid: lease.pid, error: errorMessage(error) };
        onDiagnostic('warn', 'Failed to identify an orphaned engine process', detail);
      }
    }
  }

  /** Returns false if the leased process is still running. */
  async #reap(lease: Lease): Promise<boolean> {
    const deps = this.#deps;
    const { pid, engineId } = lease;
    const snapshot = deps.isProcessAlive(pid) ? await deps.inspectProcess(pid) : undefined;
    // Descendants of a root that is gone cannot be identified, so they are only waited for.
    if (!snapshot) return !deps.isProcessTreeAlive(pid);
    if (!matchesLeaseFingerprint(lease, snapshot)) return true;
    if (!deps.isTrustedLease(lease)) {
      deps.onDiagnostic('warn', 'Ignored the lease of an unknown program', { pid, engineId });
      return true;
    }
    const hasExited = await deps.terminateProcessTree(pid);
    if (hasExited) deps.onDiagnostic('info', 'Ended an orphaned engine process', { pid, engineId });
    else deps.onDiagnostic('warn', 'Failed to end an orphaned engine process', { pid, engineId });
    return hasExited;
  }

  /** A lease whose resource cannot be released stays, so that the next sweep tries again. */
  async #release(lease: Lease): Promise<void> {
    if (!(await this.#deps.releaseResource(lease))) return;
    await this.#update((leases) => leases.filter((each) => keyOf(each) !== keyOf(lease)));
  }

  async #read(): Promise<Lease[]> {
    const text = await readFile(this.#deps.leasePath, 'utf8').catch((error: unknown) => {
      if (errorCode(error) === 'ENOENT') return '';
      throw error;
    });
    const entries = parseJson(text);
    return Array.isArray(entries) ? entries.filter(isEngineProcessDescriptor) : [];
  }

  async #update(change: (leases: Lease[]) => Lease[]): Promise<void> {
    const { leasePath, onDiagnostic } = this.#deps;
    try {
      await this.#queue.run('file', async () => {
        const leases = change(await this.#read());
        await mkdir(path.dirname(leasePath), { recursive: true, mode: 0o700 });
        await writeFileAtomic(leasePath, JSON.stringify(leases));
      });
    } catch (error) {
      onDiagnostic('warn', 'Failed to write the engine lease file', { code: errorCode(error) });
    }
  }
}

function keyOf({ pid, startedAtMs }: Lease): string {
  return `${pid}:${startedAtMs}`;
}
