import { randomUUID } from 'node:crypto';
import { constants, type Stats } from 'node:fs';
import fs from 'node:fs/promises';
import path from 'node:path';
import { isSameFile } from '#main/lib/system/open-examined.ts';
import { errorCode } from '#shared/errors.ts';

const { O_RDONLY, O_WRONLY, O_CREAT, O_EXCL, O_NOFOLLOW, O_NONBLOCK } = constants;
/** A UUID, or a name that is as harmless in a path. */
const idPattern = /^[A-Za-z\d][\w-]{7,79}$/;

export type FileSystem = Pick<
  typeof fs,
  'chmod' | 'lstat' | 'mkdir' | 'open' | 'readdir' | 'realpath' | 'rename' | 'rm'
>;

export function isDiagnosticId(value: unknown): value is string {
  return typeof value === 'string' && idPattern.test(value);
}

/** The private directories of the timelines, one for each. Links are never followed below the root. */
export class TimelineFiles {
  readonly #root: string;
  readonly #fs: FileSystem;

  constructor(root: string, fileSystem: FileSystem = fs) {
    this.#root = path.resolve(root);
    this.#fs = fileSystem;
  }

  /** Returns the ids of the stored timelines. */
  async list(): Promise<string[]> {
    const entries = await this.#fs.readdir(await this.#safeRoot(false), { withFileTypes: true });
    return entries
      .filter((entry) => entry.isDirectory() && isDiagnosticId(entry.name))
      .map(({ name }) => name);
  }

  /** Returns the directory of a timeline. Throws if it is a link or, with `exclusive`, if it exists. */
  async safeDirectory(diagnosticId: string, create = false, exclusive = false): Promise<string> {
    if (!isDiagnosticId(diagnosticId)) throw new Error('Invalid diagnostic ID');
    const directory = path.join(await this.#safeRoot(create), diagnosticId);
    if (create) {
      try {
        await this.#fs.mkdir(directory, { mode: 0o700 });
      } catch (error) {
        if (exclusive || errorCode(error) !== 'EEXIST') throw error;
      }
    }
    await this.#assertDirectory(directory);
    if (create) await this.#fs.chmod(directory, 0o700);
    return directory;
  }

  /** Replaces a file of a timeline. After a crash it holds either the old or the new content. */
  async atomicWrite(directory: string, name: string, data: string, sync: boolean): Promise<void> {
    await this.#checkFile(directory, name);
    // `removeUnfinishedWrites` finds this name, should the process be killed.
    const temporary = path.join(directory, `.${name}.${randomUUID()}.tmp`);
    try {
      const handle = await this.#fs.open(
        temporary,
        O_WRONLY | O_CREAT | O_EXCL | O_NOFOLLOW,
        0o600,
      );
      try {
        await handle.writeFile(data);
        if (sync) await handle.sync();
      } finally {
        await handle.close();
      }
      await this.safeDirectory(path.basename(directory));
      await this.#checkFile(directory, name);
      await this.#fs.rename(temporary, path.join(directory, name));
    } finally {
      await this.#fs.rm(temporary, { force: true }).catch(() => {});
    }
  }

  /** Reads at most `maxBytes` of a file. Throws if it is larger, unless `allowLarger` is set. */
  async readBounded(
    directory: string,
    name: string,
    maxBytes: number,
    allowLarger = false,
  ): Promise<{ text: string; truncated: boolean; size: number }> {
    const before = await this.#checkFile(directory, name);
    const handle = await this.#fs.open(
      path.join(directory, name),
      O_RDONLY | O_NOFOLLOW | O_NONBLOCK,
    );
    try {
      const stat = await handle.stat();
      if (!stat.isFile() || !isSameFile(stat, before) || (stat.size > maxBytes && !allowLarger)) {
        throw new Error('Invalid diagnostic file');
      }
      const content = Buffer.alloc(Math.min(stat.size, maxBytes));
      let length = 0;
      while (length < content.length) {
        const { bytesRead } = await handle.read(content, length, content.length - length);
        if (bytesRead === 0) break;
        length += bytesRead;
      }
      const text = content.toString('utf8', 0, length);
      return { text, truncated: length < stat.size, size: stat.size };
    } finally {
      await handle.close();
    }
  }

  async remove(directory: string): Promise<void> {
    await this.#fs.rm(directory, { recursive: true, force: true });
  }

  /** Returns the root's real path, so that a linked home folder is no obstacle. */
  async #safeRoot(create: boolean): Promise<string> {
    if (create) await this.#fs.mkdir(this.#root, { recursive: true, mode: 0o700 });
    const stat = await this.#fs.lstat(this.#root);
    if (!stat.isDirectory()) throw new Error('Unsafe diagnostic directory');
    return this.#fs.realpath(this.#root);
  }

  async #assertDirectory(directory: string): Promise<void> {
    const stat = await this.#fs.lstat(directory);
    if (!stat.isDirectory() || (await this.#fs.realpath(directory)) !== directory) {
      throw new Error('Unsafe diagnostic directory');
    }
  }

  /** Returns the status of a regular file, or undefined if there is none. */
  async #checkFile(directory: string, name: string): Promise<Stats | undefined> {
    try {
      const stat = await this.#fs.lstat(path.join(directory, name));
      if (!stat.isFile()) throw new Error('Invalid diagnostic file');
      return stat;
    } catch (error) {
      if (errorCode(error) === 'ENOENT') return undefined;
      throw error;
    }
  }
}
