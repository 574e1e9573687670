import path from 'node:path';
import { SingleFlight } from '#shared/async/single-flight.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { type RuntimeKind, runtimeKinds, type RuntimeRelease } from './installation.ts';
import { acquirePreparationLock } from './preparation-lock.ts';
import type { HostRuntimeProvider } from './providers.ts';

export interface HostRuntimeStatus {
  phase: 'idle' | 'preparing' | 'ready' | 'failed' | 'unsupported';
  canRetry: boolean;
  error?: string;
}

interface Deps {
  binRoot: string;
  releases: Record<RuntimeKind, RuntimeRelease>;
  provider: Pick<HostRuntimeProvider, 'discover' | 'install'>;
  /** Returns the directories that an interpreter needs on `PATH`. */
  pathEntries: (kind: RuntimeKind, executable: string) => string[];
  log: CategoryLogger;
}

/** Makes sure that there is a Python and a Node.js. One that fails does not hold up the other. */
export class HostRuntimePreparationService {
  readonly #deps: Deps;
  readonly #flight = new SingleFlight<'prepare', string[]>();
  readonly #entries = new Map<RuntimeKind, string[]>();
  #status: HostRuntimeStatus = { phase: 'idle', canRetry: true };

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  getStatus(): HostRuntimeStatus {
    return this.#status;
  }

  getPathEntries(): string[] {
    return runtimeKinds.flatMap((kind) => this.#entries.get(kind) ?? []);
  }

  prepare(pathValue: string): Promise<string[]> {
    return this.#flight.run('prepare', async () => {
      this.#status = { phase: 'preparing', canRetry: false };
      try {
        await this.#prepareLocked(pathValue);
      } catch (error) {
        this.#status = { phase: 'failed', canRetry: true, error: errorMessage(error) };
        throw error;
      }
      this.#status = { phase: 'ready', canRetry: false };
      return this.getPathEntries();
    });
  }

  async #prepareLocked(pathValue: string): Promise<void> {
    const { binRoot, releases, provider, pathEntries, log } = this.#deps;
    const release = await acquirePreparationLock(path.join(binRoot, '.host-runtime.sqlite'));
    const failures: string[] = [];
    for (const kind of runtimeKinds) {
      try {
        const found = await provider.discover(kind, releases[kind], pathValue);
        const { executable } = found ?? (await provider.install(kind, releases[kind]));
        this.#entries.set(kind, pathEntries(kind, executable));
      } catch (error) {
        log.warn('Failed to prepare a host runtime', { kind, error });
        failures.push(errorMessage(error));
      }
    }
    release();
    if (failures.length > 0) throw new Error(failures.join('\n'));
  }
}
