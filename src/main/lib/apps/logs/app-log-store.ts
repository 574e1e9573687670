import { lstat, mkdir, open, readdir, readFile, rm } from 'node:fs/promises';
import path from 'node:path';
import { untilAborted } from '#shared/async/abort.ts';
import { waitAtMost } from '#shared/async/deadline.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { CodedError, errorCode } from '#shared/errors.ts';
import { appLogLevels } from '../runtime/worker-logs.ts';
import {
  type AppLogEntry,
  type AppLogLevel,
  type AppLogQuery,
  findEntries,
  formatCursor,
  parseCursor,
  type Position,
  validateQuery,
} from './app-log-query.ts';

const mebibyte = 1024 ** 2;
const dayMs = 86_400_000;
const maxQueuedOperations = 512;

export type AppLogErrorCode = 'APP_LOG_UNAVAILABLE' | 'APP_LOG_CORRUPT';

export interface AppLogSnapshot {
  /** The oldest entry comes first. */
  readonly entries: readonly AppLogEntry[];
  /** Entries after the cursor have been deleted. */
  readonly gap: boolean;
  readonly cursor: string;
}

interface StoreOptions {
  readonly maxFileBytes?: number;
  readonly maxAppBytes?: number;
  readonly retentionDays?: number;
  readonly minLevel?: AppLogLevel;
  readonly now?: () => number;
}

interface Shard {
  readonly name: string;
  readonly size: number;
  /** Midnight, in epoch milliseconds. */
  readonly day: number;
  readonly part: number;
}

/** Keeps the logs of all applications of an identity, in files for each day. */
export class AppLogStore {
  readonly #root: string;
  readonly #limits: Required<Omit<StoreOptions, 'minLevel' | 'now'>>;
  readonly #minLevel: number;
  readonly #now: () => number;
  readonly #queue = new KeyedMutex();
  readonly #queued = new Map<string, number>();
  readonly #appended = new Emitter<string>();
  /** The shard that each application writes to. */
  readonly #open = new Map<string, Shard>();
  #revision = 0;
  #isCleaned = false;

  /** The root holds a folder of data for each application. */
  constructor(
    root: string,
    {
      maxFileBytes = 10 * mebibyte,
      maxAppBytes = 100 * mebibyte,
      retentionDays = 7,
      minLevel = 'debug',
      now = Date.now,
    }: StoreOptions = {},
  ) {
    this.#root = root;
    this.#limits = { maxFileBytes, maxAppBytes, retentionDays };
    this.#minLevel = appLogLevels.indexOf(minLevel);
    this.#now = now;
    const isValid =
      path.isAbsolute(root) &&
      Object.values(this.#limits).every((limit) => Number.isSafeInteger(limit) && limit > 0) &&
      maxAppBytes >= maxFileBytes &&
      this.#minLevel >= 0;
    if (!isValid) throw new TypeError('Invalid App log store configuration');
  }

  async append(entry: Omit<AppLogEntry, 'id'>): Promise<void> {
    if (appLogLevels.indexOf(entry.level) < this.#minLevel) return;
    await this.enqueue(entry.appId, () => this.#write(entry));
    this.#revision += 1;
    this.#appended.emit(entry.appId);
    // Once in each run, also for applications that no longer log anything.
    if (this.#isCleaned) return;
    this.#isCleaned = true;
    this.cleanup().catch(() => undefined);
  }

  async #write(entry: Omit<AppLogEntry, 'id'>): Promise<void> {
    const { appId } = entry;
    const directory = this.#directoryOf(appId);
    const today = Math.floor(this.#now() / dayMs) * dayMs;
    const last = this.#open.get(appId) ?? (await this.#reopen(directory));
    // Forgotten until the write has succeeded, so that a failure never leaves a wrong size.
    this.#open.delete(appId);
    const createLine = ({ name, size }: Shard): string =>
      `${JSON.stringify({ id: `${name.replace('.jsonl', '')}.${size}`, ...entry })}\n`;
    let shard = last?.day === today ? last : createShard(today, 0);
    const isFull = shard.size + Buffer.byteLength(createLine(shard)) > this.#limits.maxFileBytes;
    if (isFull && shard.size > 0) shard = createShard(today, shard.part + 1);
    if (shard.size === 0) {
      await mkdir(directory, { recursive: true, mode: 0o700 });
      await this.#prune(directory);
    }
    const line = createLine(shard);
    const file = await open(path.join(directory, shard.name), 'a', 0o600);
    try {
      await file.appendFile(line);
    } finally {
      await file.close();
    }
    this.#open.set(appId, { ...shard, size: shard.size + Buffer.byteLength(line) });
  }

  /** Returns the newest shard. A line that a crash has cut is ended, so that the next one stays readable. */
  async #reopen(directory: string): Promise<Shard | undefined> {
    const shard = (await this.files(directory)).at(-1);
    if (!shard?.size) return shard;
    const file = await open(path.join(directory, shard.name), 'a+');
    try {
      const { buffer } = await file.read(Buffer.alloc(1), 0, 1, shard.size - 1);
      if (buffer.toString() === '\n') return shard;
      await file.appendFile('\n');
      return { ...shard, size: shard.size + 1 };
    } finally {
      await file.close();
    }
  }

  /** Returns matching entries. If there are none yet, it waits for the next entry of the application. */
  async read(given: unknown, signal?: AbortSignal): Promise<AppLogSnapshot> {
    const query = validateQuery(given);
    const { appId, waitMs = 0 } = query;
    const revision = this.#revision;
    const take = () => this.enqueue(appId, () => this.#takeSnapshot(query));
    const first = await take();
    if (first.entries.length > 0 || first.gap || waitMs === 0) return first;
    if (revision === this.#revision) await this.#waitForEntry(appId, waitMs, signal);
    signal?.throwIfAborted();
    return take();
  }

  async #waitForEntry(appId: string, waitMs: number, signal?: AbortSignal): Promise<void> {
    let wake = (): void => {};
    const appended = new Promise<void>((resolve) => (wake = resolve));
    const stop = this.#appended.on((id) => {
      if (id === appId) wake();
    });
    try {
      await waitAtMost(waitMs, signal ? untilAborted(appended, signal) : appended);
    } finally {
      stop();
    }
  }

  async #takeSnapshot(query: AppLogQuery): Promise<AppLogSnapshot> {
    const { limit = 100, cursor } = query;
    const directory = this.#directoryOf(query.appId);
    const shards = await this.files(directory);
    const last = shards.at(-1);
    const end = last ? formatCursor({ ...last, offset: last.size }) : formatCursor(start);
    const readMatches = async (shard: Shard, offset = 0) => {
      const content = await readFile(path.join(directory, shard.name));
      return findEntries(content, offset, query);
    };
    if (cursor === undefined) {
      let entries: AppLogEntry[] = [];
      for (const shard of shards.toReversed()) {
        entries = (await readMatches(shard)).map(({ entry }) => entry).concat(entries);
        if (entries.length >= limit) break;
      }
      return { entries: entries.slice(-limit), gap: false, cursor: end };
    }
    const position = parseCursor(cursor)!;
    const entries: AppLogEntry[] = [];
    for (const shard of shards) {
      const order = compareShards(shard, position);
      if (order < 0) continue;
      for (const match of await readMatches(shard, order === 0 ? position.offset : 0)) {
        entries.push(match.entry);
        if (entries.length < limit) continue;
        const next = formatCursor({ ...shard, offset: match.end });
        return { entries, gap: isPruned(position, shards), cursor: next };
      }
    }
    return { entries, gap: isPruned(position, shards), cursor: end };
  }

  /** Lists the shards of a log from the oldest to the newest. */
  async files(directory: string): Promise<Shard[]> {
    const stats = await lstat(directory).catch((error: unknown) => {
      if (errorCode(error) === 'ENOENT') return undefined;
      throw error;
    });
    if (!stats) return [];
    if (!stats.isDirectory()) throw notRegular();
    const shards: Shard[] = [];
    for (const name of await readdir(directory)) {
      const match = shardName.exec(name);
      if (!match) continue;
      const file = await lstat(path.join(directory, name));
      if (!file.isFile()) throw notRegular();
      const [, date = '', digits] = match;
      const day = Date.parse(`${date}T00:00:00Z`);
      const part = Number(digits);
      const isDay = !Number.isNaN(day) && formatDay(day) === date;
      if (!isDay || !Number.isSafeInteger(part)) {
        throw new CodedError('APP_LOG_CORRUPT', { message: '应用日志分片名称无效。' });
      }
      shards.push({ name, size: file.size, day, part });
    }
    return shards.toSorted(compareShards);
  }

  /** Deletes what is too old or too much in the logs of all applications. A damaged log does not save the others. */
  async cleanup(): Promise<void> {
    const entries = await readdir(this.#root, { withFileTypes: true }).catch((error: unknown) => {
      if (errorCode(error) === 'ENOENT') return [];
      throw error;
    });
    const results = await Promise.allSettled(
      entries
        .filter((entry) => entry.isDirectory())
        .map(({ name }) => this.enqueue(name, () => this.#prune(this.#directoryOf(name)))),
    );
    const failed = results.find((result) => result.status === 'rejected');
    if (failed) throw failed.reason;
  }

  async #prune(directory: string): Promise<void> {
    const { retentionDays, maxAppBytes, maxFileBytes } = this.#limits;
    const oldestDay = (Math.floor(this.#now() / dayMs) - retentionDays + 1) * dayMs;
    const shards = await this.files(directory);
    const newest = shards.at(-1);
    // There must be room for another full shard.
    let bytes = maxFileBytes;
    for (const shard of shards.toReversed()) {
      bytes += shard.size;
      const isKept = shard.day >= oldestDay && (bytes <= maxAppBytes || shard === newest);
      if (!isKept) await rm(path.join(directory, shard.name), { force: true });
    }
  }

  /** Runs the operations of a key one after another. */
  async enqueue<Result>(key: string, operation: () => Promise<Result>): Promise<Result> {
    const count = this.#queued.get(key) ?? 0;
    if (count >= maxQueuedOperations) throw unavailable('应用日志队列已满。');
    this.#queued.set(key, count + 1);
    try {
      return await this.#queue.run(key, operation);
    } catch (error) {
      const code = errorCode(error);
      if (code === undefined || !/^E[A-Z]+$/.test(code)) throw error;
      throw unavailable(`应用日志读写失败：${code}`, error);
    } finally {
      const left = this.#queued.get(key)! - 1;
      if (left > 0) this.#queued.set(key, left);
      else this.#queued.delete(key);
    }
  }

  #directoryOf(appId: string): string {
    return path.join(this.#root, appId, 'logs');
  }
}

const shardName = /^(\d{4}-\d{2}-\d{2})\.(\d+)\.jsonl$/;

const start: Position = { day: 0, part: 0, offset: 0 };

function createShard(day: number, part: number): Shard {
  return { name: `${formatDay(day)}.${part}.jsonl`, size: 0, day, part };
}

function formatDay(day: number): string {
  return new Date(day).toISOString().slice(0, 10);
}

function compareShards(a: Omit<Position, 'offset'>, b: Omit<Position, 'offset'>): number {
  return a.day - b.day || a.part - b.part;
}

/** The shard at the position has been deleted, perhaps with entries that nobody has read. */
function isPruned(position: Position, shards: readonly Shard[]): boolean {
  return position.day > 0 && !shards.some((shard) => compareShards(shard, position) === 0);
}

function unavailable(message: string, cause?: unknown): CodedError {
  return new CodedError('APP_LOG_UNAVAILABLE', { message, cause });
}

function notRegular(): CodedError {
  return unavailable('应用日志分片不是普通文件。');
}
