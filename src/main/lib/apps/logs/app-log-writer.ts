import type { PageLogLine } from '#main/lib/mcp/servers/pool-client.ts';
import type { WorkerIdentity, WorkerOutput } from '#platform/app-runtime/protocol.ts';
import { redactRuntimeLogText, type WorkerLogRecord } from '../runtime/worker-logs.ts';
import type { AppLogEntry } from './app-log-query.ts';
import type { AppLogStore } from './app-log-store.ts';

const maxOutputLength = 2048;

/** Writes what the workers of applications log and print into the log store. */
export class AppLogWriter {
  readonly #store: Pick<AppLogStore, 'append'>;
  /** Applications whose last line could not be written. Only the first such line is reported. */
  readonly #failing = new Set<string>();

  constructor(store: Pick<AppLogStore, 'append'>) {
    this.#store = store;
  }

  write(record: WorkerLogRecord): Promise<void> {
    const { appId, installationId, level, timestamp, message, fields: data } = record;
    const { runtimeEntity, invocation, ...worker } = record;
    const { workerId, workerRole, generation, processInstanceId, pid } = worker;
    const source = runtimeEntity.kind === 'definition' ? 'main' : runtimeEntity.kind;
    const identity = { workerId, workerRole, generation, processInstanceId, pid };
    const fields = { runtimeEntity, invocation, ...identity, data };
    const entry = { appId, installationId, source, level, timestamp, message, fields } as const;
    return this.#append({ ...entry, origin: 'logger' });
  }

  /** Writes what a page of an application logs. */
  writePage(
    { appId, installationId }: Pick<AppLogEntry, 'appId' | 'installationId'>,
    line: PageLogLine,
  ): Promise<void> {
    const entry = { appId, installationId, source: 'ui', origin: 'logger', ...line } as const;
    return this.#append({ ...entry, timestamp: Date.now(), fields: {} });
  }

  /** Programs print what they like, so secrets are removed from it. */
  async writeOutput({
    identity,
    stream,
    text,
  }: Omit<WorkerOutput, 'identity'> & { readonly identity?: WorkerIdentity }): Promise<void> {
    if (!identity) throw new Error('App output requires an exclusive Worker identity');
    const { appId, installationId, ...worker } = identity;
    const level = stream === 'stderr' ? 'warn' : 'info';
    for (const line of text.split('\n').filter((content) => content.trim() !== '')) {
      await this.#append({
        appId,
        installationId,
        source: 'process',
        origin: stream,
        level,
        timestamp: Date.now(),
        message: redactRuntimeLogText(line, maxOutputLength),
        fields: { ...worker, stream },
      });
    }
  }

  async #append(entry: Parameters<AppLogStore['append']>[0]): Promise<void> {
    const { appId } = entry;
    try {
      await this.#store.append(entry);
      this.#failing.delete(appId);
    } catch (error) {
      if (this.#failing.has(appId)) return;
      this.#failing.add(appId);
      throw error;
    }
  }
}
