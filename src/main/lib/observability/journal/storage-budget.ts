import { lstat, mkdir, readdir, rm, stat, writeFile } from 'node:fs/promises';
import path from 'node:path';
import type { Dispose } from '#shared/async/disposable.ts';
import { errorCode } from '#shared/errors.ts';

const maxInventoryFiles = 100_000;
const scopeName = /^[0-9a-f]{64}$/;
/** Backup programs leave out a directory with this file. */
const privacyMarker = {
  name: 'CACHEDIR.TAG',
  text: 'Signature: 8a477f597d28d172789f06886806bc55\n',
};
/** All scopes together may use this many times what one may. */
const scopesInBudget = 2;

interface Write {
  scope: string;
  file: string;
  bytes: number;
  /** Set if the bytes are added to the file, and do not replace it. */
  isAppended?: boolean;
  maxBytes: number;
  cooldownMs: number;
}

/** Bounds the disk space of all journals below a directory, and lets them rest after a failed write. */
export class DiagnosticStorageBudget {
  static readonly #budgets = new Map<string, DiagnosticStorageBudget>();
  readonly #directory: string;
  readonly #bytes = new Map<string, number>();
  readonly #resets = new Map<string, Set<() => void>>();
  /** No journal may write before this time. */
  retryAt = 0;

  private constructor(directory: string) {
    this.#directory = directory;
  }

  /** Returns the budget that all journals below the directory share. */
  static forDirectory(directory: string): DiagnosticStorageBudget {
    const key = path.resolve(directory);
    const budget = this.#budgets.get(key) ?? new DiagnosticStorageBudget(key);
    this.#budgets.set(key, budget);
    return budget;
  }

  /** Tells a journal when its files have been removed. */
  registerScope(scope: string, onReset: () => void): Dispose {
    const listeners = this.#resets.get(scope) ?? new Set();
    this.#resets.set(scope, listeners.add(onReset));
    return () => {
      listeners.delete(onReset);
      if (listeners.size === 0) this.#resets.delete(scope);
    };
  }

  /** Creates the directory of a scope, which only this user can read and which backups leave out. */
  async ensurePrivacyMarker(scope: string): Promise<void> {
    const directory = path.join(this.#directory, scope);
    await mkdir(directory, { recursive: true, mode: 0o700 });
    const found = await lstat(directory);
    // Whoever can replace the directory with a link could have the files written elsewhere.
    if (!found.isDirectory()) throw new Error('diagnostic_directory_invalid');
    try {
      await writeFile(path.join(directory, privacyMarker.name), privacyMarker.text, {
        flag: 'wx',
        mode: 0o600,
      });
    } catch (error) {
      if (errorCode(error) !== 'EEXIST') throw error;
    }
  }

  /** Returns the space that a scope uses. */
  async measure(scope: string): Promise<number> {
    const known = this.#bytes.get(scope);
    if (known !== undefined) return known;
    const { bytes } = await this.#takeInventory(scope);
    this.#bytes.set(scope, bytes);
    return bytes;
  }

  /** Runs a write if there is room for it. After a failure, all journals pause. */
  async admit<Result>(write: Write, run: () => Promise<Result>): Promise<Result> {
    const { scope, file, bytes, isAppended = false, maxBytes, cooldownMs } = write;
    if (this.retryAt > Date.now()) throw new Error('diagnostic_storage_cooldown');
    const replaced = isAppended ? 0 : await sizeOf(file);
    const after = (await this.measure(scope)) - replaced + bytes;
    if (after > maxBytes) throw new Error('diagnostic_quota_exceeded');
    try {
      const result = await run();
      this.#bytes.set(scope, after);
      return result;
    } catch (error) {
      // A part may have been written.
      this.#bytes.delete(scope);
      const code = errorCode(error);
      if (code === 'ENOENT') await this.reset(scope);
      // Our own refusals, which have no code, say nothing about the disk.
      else if (code) this.retryAt = Date.now() + cooldownMs;
      throw error;
    }
  }

  /** Removes a file of a scope. */
  async remove(scope: string, file: string): Promise<void> {
    const size = await sizeOf(file);
    await rm(file, { force: true });
    const known = this.#bytes.get(scope);
    if (known !== undefined) this.#bytes.set(scope, Math.max(0, known - size));
  }

  /** Removes all files of a scope. Its journals begin anew. */
  async reset(scope: string): Promise<void> {
    await rm(path.join(this.#directory, scope), { recursive: true, force: true });
    this.#bytes.delete(scope);
    for (const onReset of this.#resets.get(scope) ?? []) onReset();
  }

  /** Removes what scopes that are no longer in use have left, once it is old or takes too much space. */
  async removeOldScopes(maxBytes: number, retentionMs: number): Promise<void> {
    const names = await readdir(this.#directory).catch(() => []);
    const scopes = await Promise.all(
      names
        .filter((name) => scopeName.test(name))
        .map(async (name) => {
          // What cannot be read cannot be delivered either.
          const unreadable = { bytes: Infinity, changedAt: 0 };
          return { name, ...(await this.#takeInventory(name).catch(() => unreadable)) };
        }),
    );
    let total = 0;
    for (const scope of scopes.toSorted((a, b) => b.changedAt - a.changedAt)) {
      total += scope.bytes;
      if (this.#resets.has(scope.name)) {
        this.#bytes.set(scope.name, scope.bytes);
        continue;
      }
      const isOld = scope.changedAt + retentionMs < Date.now();
      if (!isOld && total <= maxBytes * scopesInBudget) continue;
      await this.reset(scope.name);
      total -= scope.bytes;
    }
  }

  async #takeInventory(scope: string): Promise<{ bytes: number; changedAt: number }> {
    const directory = path.join(this.#directory, scope);
    const names = await readdir(directory).catch((error: unknown) => {
      if (errorCode(error) === 'ENOENT') return [];
      throw error;
    });
    if (names.length > maxInventoryFiles) throw new Error('diagnostic_inventory_limit');
    let bytes = 0;
    let changedAt = 0;
    for (const name of names) {
      const found = await stat(path.join(directory, name)).catch(() => undefined);
      bytes += found?.size ?? 0;
      changedAt = Math.max(changedAt, found?.mtimeMs ?? 0);
    }
    return { bytes, changedAt };
  }
}

async function sizeOf(file: string): Promise<number> {
  const found = await stat(file).catch(() => undefined);
  return found?.size ?? 0;
}
