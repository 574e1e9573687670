import { randomBytes } from 'node:crypto';
import { mkdir, readdir, rm, stat } from 'node:fs/promises';
import path from 'node:path';
import { isDeepStrictEqual } from 'node:util';

/** The conversation that a run belongs to. */
export interface SpoolOwner {
  executionScope?: string;
  context: { chatId: string; subChatId: string; sessionId?: string };
}

export interface Spool {
  runId: string;
  /** Belongs to this run alone. */
  directory: string;
  /** Aborts when somebody removes the run while it is active. */
  signal: AbortSignal;
}

const SPOOL_RUN_ID_PATTERN = /^[\da-f]{32}$/;
const SPOOL_TTL_MS = 24 * 60 * 60_000;
const MAX_ARG_COUNT = 1000;
const MAX_ARG_LENGTH = 128 * 1024;

/** Returns why the arguments cannot be used, or null. */
export function validateArgs(args: readonly unknown[]): string | null {
  if (args.length > MAX_ARG_COUNT) return `too many arguments (max ${MAX_ARG_COUNT})`;
  for (const [index, arg] of args.entries()) {
    if (typeof arg !== 'string') return `argument ${index} is not a string`;
    if (arg.includes('\0')) return `argument ${index} contains NUL`;
    if (arg.length > MAX_ARG_LENGTH)
      return `argument ${index} exceeds ${MAX_ARG_LENGTH} characters`;
  }
  return null;
}

/** Keeps the files of each run in a directory of its own, until its owner removes it or it expires. */
export class CliSpools {
  readonly #getRoot: () => string;
  readonly #owners = new Map<string, SpoolOwner>();
  readonly #active = new Map<string, { cancel: () => void; completion: Promise<unknown> }>();

  constructor(getRoot: () => string) {
    this.#getRoot = getRoot;
  }

  /** Runs the work with a new directory, which stays afterwards. */
  async run<Result>(owner: SpoolOwner, work: (spool: Spool) => Promise<Result>): Promise<Result> {
    const runId = randomBytes(16).toString('hex');
    const directory = path.join(this.#getRoot(), runId);
    const cancellation = new AbortController();
    const { signal } = cancellation;
    this.#owners.set(runId, owner);
    const completion = mkdir(directory, { recursive: true, mode: 0o700 }).then(() =>
      work({ runId, directory, signal }),
    );
    this.#active.set(runId, { cancel: () => cancellation.abort(), completion });
    try {
      return await completion;
    } finally {
      this.#active.delete(runId);
    }
  }

  /** Removes a run's directory, and ends the run first. Returns false if the run belongs to somebody else. */
  async removeCliSpool(runId: string, owner?: SpoolOwner): Promise<boolean> {
    if (!SPOOL_RUN_ID_PATTERN.test(runId)) return false;
    if (owner && !isDeepStrictEqual(this.#owners.get(runId), owner)) return false;
    const active = this.#active.get(runId);
    active?.cancel();
    await active?.completion.catch(() => {});
    await rm(path.join(this.#getRoot(), runId), { recursive: true, force: true, maxRetries: 3 });
    this.#owners.delete(runId);
    return true;
  }

  /** Removes the directories that have outlived their runs, also those of earlier starts. Never rejects. */
  async cleanupExpiredCliSpools(now = Date.now()): Promise<void> {
    const root = this.#getRoot();
    const entries = await readdir(root, { withFileTypes: true }).catch(() => []);
    for (const entry of entries) {
      const { name } = entry;
      if (!entry.isDirectory() || !SPOOL_RUN_ID_PATTERN.test(name) || this.#active.has(name))
        continue;
      const directory = path.join(root, name);
      try {
        if (now - (await stat(directory)).mtimeMs < SPOOL_TTL_MS) continue;
        await rm(directory, { recursive: true, force: true });
        this.#owners.delete(name);
      } catch {
        // The next sweep tries again.
      }
    }
  }
}
