import { type ChildProcess, spawn } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, mkdtempSync } from 'node:fs';
import { rm, stat, writeFile } from 'node:fs/promises';
import { availableParallelism, tmpdir } from 'node:os';
import path from 'node:path';
import type { Socket } from 'node:net';
import { FramePeer } from '#platform/confined-worker/frames.ts';
import { untilAborted } from '#shared/async/abort.ts';
import { Slots } from '#shared/async/slots.ts';
import { CodedError, errorMessage, hasErrorCode } from '#shared/errors.ts';
import type { FileRequests } from './requests.ts';

/** An absolute path, or the bytes. */
export type FileSource = string | Uint8Array;

export interface ReadOptions {
  signal?: AbortSignal;
  /** The processor time that the file may take, which a busy computer does not prolong. */
  timeoutMs?: number;
  /** A screen or a search reads many such files. However long they take, one process stays free for others. */
  isOneOfMany?: boolean;
  /** The user has asked for another try, so an earlier failure does not count. */
  isRetry?: boolean;
}

interface ReaderProcess {
  child: ChildProcess;
  peer: FramePeer;
  /** For temporary files. It disappears with the process. */
  scratch: string;
  /** The parts of a list that it is sending. */
  parts: unknown[][];
}

const defaultTimeoutMs = 20_000;
/** A busy computer or a slow drive can make a harmless file wait for this many times its processor time. */
const maxWaiting = 10;
const maxRemembered = 1000;
/** A list comes in parts of about 1 MB. */
const maxParts = 200;
const passedOn = ['LANG', 'LC_ALL', 'TZ', 'SystemRoot', 'FONTCONFIG_PATH'];

/**
 * Reads files that come from outside, in processes that may die. Each process reads one file at a time, so a crafted one
 * costs nobody else anything. Processes start at the first use and end when there is nothing more to read.
 */
export class ReaderPool {
  /** How many files are read at once. */
  readonly size: number;
  readonly #options: { program: string; memoryMb: number; idleMs: number };
  readonly #slots: Slots;
  readonly #slotsForMany: Slots;
  readonly #idle: ReaderProcess[] = [];
  /** What has ended a process is not read a second time until it changes. */
  readonly #refused = new Set<string>();
  #idleTimer?: NodeJS.Timeout;

  constructor({
    program = findProgram(),
    size = Math.min(4, Math.max(1, availableParallelism() >> 1)) + 1,
    memoryMb = 1024,
    idleMs = 30_000,
  } = {}) {
    this.size = size;
    this.#slots = new Slots({ concurrency: size });
    this.#slotsForMany = new Slots({ concurrency: Math.max(1, size - 1) });
    this.#options = { program, memoryMb, idleMs };
  }

  /** Throws `FILE_NOT_READABLE` if reading takes too long or too much memory, or did so the last time. */
  async read<Name extends keyof FileRequests>(
    name: Name,
    source: FileSource,
    input: FileRequests[Name]['input'],
    { isOneOfMany = false, ...options }: ReadOptions = {},
  ): Promise<FileRequests[Name]['output']> {
    const read = () => this.#read<FileRequests[Name]['output']>(name, source, input, options);
    if (!isOneOfMany) return read();
    await this.#slotsForMany.acquire(options.signal);
    return read().finally(() => this.#slotsForMany.release());
  }

  async #read<Output>(
    name: string,
    source: FileSource,
    input: object,
    { signal, timeoutMs = defaultTimeoutMs, isRetry = false }: ReadOptions,
  ): Promise<Output> {
    // Opening a pipe would wait for its writer, and a device never ends.
    if (typeof source === 'string' && !(await stat(source)).isFile()) {
      throw notReadable('it is no regular file');
    }
    await this.#slots.acquire(signal);
    try {
      const key = this.#refused.size > 0 ? await identify(name, source) : undefined;
      if (key && isRetry) this.#refused.delete(key);
      if (key && this.#refused.has(key)) throw notReadable('it could not be read before');
      return await this.#call(name, source, input, timeoutMs, signal);
    } finally {
      this.#slots.release();
    }
  }

  /** Ends the processes that have nothing to do. */
  stopIdle(): void {
    // They remove their files first, because this process may be about to end.
    for (const { child } of this.#idle.splice(0)) child.stdin?.destroy();
  }

  async #call<Output>(
    name: string,
    source: FileSource,
    input: object,
    timeoutMs: number,
    signal?: AbortSignal,
  ): Promise<Output> {
    const reader = this.#idle.pop() ?? this.#start();
    let isUsable = false;
    try {
      const file = await openTo(reader, source);
      const params = { input: { ...input, file }, timeoutMs };
      const calling = reader.peer.call(name, params, timeoutMs * maxWaiting);
      const answer = await untilAborted(calling, signal);
      const { value = reader.parts.flat(), isWorn } = answer as {
        value?: unknown;
        isWorn: boolean;
      };
      isUsable = !isWorn;
      return value as Output;
    } catch (error) {
      signal?.throwIfAborted();
      const hasDied = hasErrorCode(error, 'WORKER_EXITED');
      isUsable = !hasDied && !hasErrorCode(error, 'INVOCATION_TIMEOUT');
      if (isUsable) throw error;
      if (this.#refused.size >= maxRemembered) this.#refused.clear();
      if (hasDied) this.#refused.add(await identify(name, source));
      throw notReadable(errorMessage(error));
    } finally {
      reader.parts.length = 0;
      if (isUsable) this.#keep(reader);
      else reader.child.kill('SIGKILL');
    }
  }

  #keep(reader: ReaderProcess): void {
    this.#idle.push(reader);
    clearTimeout(this.#idleTimer);
    this.#idleTimer = setTimeout(() => this.stopIdle(), this.#options.idleMs).unref();
  }

  #start(): ReaderProcess {
    const { program, memoryMb } = this.#options;
    const scratch = mkdtempSync(path.join(tmpdir(), 'reader-'));
    const child = spawn(
      process.execPath,
      [`--max-old-space-size=${memoryMb >> 1}`, program, String(memoryMb), scratch],
      {
        // A crafted file may take the process over, so it gets no secrets.
        env: {
          ...Object.fromEntries(passedOn.map((variable) => [variable, process.env[variable]])),
          TMPDIR: scratch,
          TEMP: scratch,
        },
        stdio: ['pipe', 'ignore', 'ignore', 'pipe'],
        windowsHide: true,
      },
    );
    const forget = (): void => {
      // The system may have ended it while it was idle. The next file has nothing to do with that.
      const place = this.#idle.indexOf(reader);
      if (place >= 0) this.#idle.splice(place, 1);
      channel.destroy();
      void rm(scratch, { recursive: true, force: true, maxRetries: 3 }).catch(() => {});
    };
    child.on('exit', forget).on('error', forget).unref();
    const [lifeline, , , channel] = child.stdio as unknown as [Socket, null, null, Socket];
    lifeline.on('error', () => {}).unref();
    channel.unref();
    const parts: unknown[][] = [];
    const answer = (_method: string, part: unknown): void => {
      if (parts.push(part as unknown[]) > maxParts) throw new CodedError('MESSAGE_TOO_LARGE');
    };
    const peer = new FramePeer(channel, { answer, isTrusted: true });
    const reader = { child, scratch, parts, peer };
    return reader;
  }
}

let pool: ReaderPool | undefined;

export function getReaderPool(): ReaderPool {
  pool ??= new ReaderPool();
  return pool;
}

/** Returns a path at which the process finds the file. */
async function openTo({ scratch }: ReaderProcess, source: FileSource): Promise<string> {
  if (typeof source === 'string') {
    return source.replace(/^\/proc\/self\//, `/proc/${process.pid}/`);
  }
  const file = path.join(scratch, 'input');
  await writeFile(file, source, { mode: 0o600 });
  return file;
}

async function identify(name: string, source: FileSource): Promise<string> {
  if (typeof source !== 'string') {
    return `${name} ${createHash('sha256').update(source).digest('hex')}`;
  }
  const stats = await stat(source, { bigint: true });
  return [name, stats.dev, stats.ino, stats.size, stats.mtimeNs, stats.ctimeNs].join(' ');
}

function notReadable(reason: string): CodedError {
  const message = `The file cannot be read: ${reason}. It may be damaged or made to do harm`;
  return new CodedError('FILE_NOT_READABLE', { message });
}

/** Returns the built program, from any of the bundles in `dist` and from source. */
function findProgram(): string {
  let folder = import.meta.dirname;
  const at = (): string => path.join(folder, 'dist/readers/main.js');
  while (!existsSync(at()) && folder !== path.dirname(folder)) folder = path.dirname(folder);
  return at();
}
