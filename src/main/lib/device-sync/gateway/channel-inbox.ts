import Database from '#platform/system/sqlite.ts';
import { backoffDelay } from '#shared/async/backoff.ts';
import { waitAtMost } from '#shared/async/deadline.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { PushEvent } from '#shared/device-sync/push-pack.ts';
import { onGatewaySyncEvent } from './push-dispatch.ts';

const closeTimeoutMs = 5000;
const retryDelays = { firstMs: 1000, maxMs: 60_000 };

interface InboxOptions {
  syncDbPath: string;
  /** The streams that each consumer reads. */
  consumers: Readonly<Record<string, readonly string[]>>;
  onDiagnostic: CategoryLogger;
}

interface InboxRow extends PushEvent {
  id: number;
}

/** Stores what the gateway pushes to the streams of the consumers, until they have handled it. */
export class ChannelInbox {
  readonly #database: Database.Database;
  readonly #log: CategoryLogger;
  readonly #added = new Emitter();
  readonly #stops: Dispose[];
  readonly #reading = new Set<Promise<void>>();
  #isClosed = false;

  constructor({ syncDbPath, consumers, onDiagnostic }: InboxOptions) {
    this.#log = onDiagnostic;
    this.#database = new Database(syncDbPath);
    this.#database.pragma('journal_mode = WAL');
    this.#database.exec(`CREATE TABLE IF NOT EXISTS inbox (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      consumer TEXT NOT NULL,
      push_id TEXT NOT NULL,
      stream TEXT NOT NULL,
      type TEXT NOT NULL,
      event_key TEXT NOT NULL,
      data BLOB NOT NULL,
      is_handled INTEGER NOT NULL DEFAULT 0,
      UNIQUE (push_id, consumer, stream, type, event_key)
    )`);
    // The gateway repeats only recent pushes.
    this.#database.exec(`DELETE FROM inbox WHERE is_handled = 1 AND id <
      (SELECT max(id) FROM inbox) - 1000`);
    this.#stops = Object.entries(consumers).flatMap(([consumer, streams]) =>
      streams.map((stream) =>
        onGatewaySyncEvent(stream, {
          listener: (event, { mid }) => this.#store(consumer, mid, event),
          retryOnFailure: true,
        }),
      ),
    );
  }

  /**
   * Calls `onEvent` for each event of the consumer, one after another, until disposed. An event that it fails to handle is
   * delivered again before the next one.
   */
  follow(consumer: string, onEvent: (event: PushEvent) => Promise<void>): Dispose {
    let isStopped = false;
    let isReading = false;
    let failures = 0;
    let retry: NodeJS.Timeout | undefined;
    const read = async (): Promise<void> => {
      isReading = true;
      try {
        for (;;) {
          const row = isStopped || this.#isClosed ? undefined : this.#next(consumer);
          if (!row) return;
          const { id, ...event } = row;
          await onEvent(event);
          failures = 0;
          this.#database
            .prepare("UPDATE inbox SET is_handled = 1, data = x'' WHERE id = ?")
            .run(id);
        }
      } catch (error) {
        this.#log.warn('Failed to handle a channel event', {
          consumer,
          error: errorMessage(error),
        });
        clearTimeout(retry);
        retry = setTimeout(start, backoffDelay(failures++, retryDelays)).unref();
      } finally {
        isReading = false;
      }
    };
    const start = (): void => {
      if (isReading || isStopped) return;
      const reading = read().finally(() => this.#reading.delete(reading));
      this.#reading.add(reading);
    };
    const stop = this.#added.on(start);
    start();
    return () => {
      isStopped = true;
      clearTimeout(retry);
      stop();
    };
  }

  /** Waits for the events that are being handled, but not for long. */
  async close(): Promise<void> {
    this.#isClosed = true;
    disposeAll(this.#stops.splice(0));
    await waitAtMost(closeTimeoutMs, Promise.all(this.#reading));
    this.#database.close();
  }

  #store(consumer: string, pushId: string, { streamId, eventType, eventKey, data }: PushEvent) {
    this.#database
      .prepare(
        `INSERT OR IGNORE INTO inbox (consumer, push_id, stream, type, event_key, data)
         VALUES (?, ?, ?, ?, ?, ?)`,
      )
      .run(consumer, pushId, streamId, eventType, eventKey, data);
    this.#added.emit();
  }

  #next(consumer: string): InboxRow | undefined {
    return this.#database
      .prepare<[string], InboxRow>(
        `SELECT id, stream AS streamId, type AS eventType, event_key AS eventKey, data FROM inbox
         WHERE consumer = ? AND is_handled = 0 ORDER BY id LIMIT 1`,
      )
      .get(consumer);
  }
}
