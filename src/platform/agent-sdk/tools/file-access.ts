import { realpath, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import path from 'node:path';
import { isPathInside } from '#platform/system/path-inside.ts';
import { errorCode } from '#shared/errors.ts';
import { type ToolGuard, ToolError } from './tool.ts';

/** Tracks the directories that an agent's file tools may use, and the files that it has read. */
export class FileAccess {
  readonly #cwd: string;
  /** These are real paths, so that a symbolic link cannot lead outside them. */
  readonly #directories: Set<string>;
  readonly #readOnly: Set<string>;
  /** Maps each file that the agent has seen to its modification time at that point. */
  readonly #known = new Map<string, number>();

  constructor(cwd: string, directories = new Set<string>(), readOnly = new Set<string>()) {
    this.#cwd = cwd;
    this.#directories = directories;
    this.#readOnly = readOnly;
  }

  /** Returns the access of a sub-agent, which shares the directories but has read no files yet. */
  forAnotherAgent(): FileAccess {
    return new FileAccess(this.#cwd, this.#directories, this.#readOnly);
  }

  get directories(): string[] {
    return [...this.#directories];
  }

  /** Allows a directory. Returns false if it does not exist. */
  async allow(directory: string): Promise<boolean> {
    const target = await this.resolve(directory);
    if (!(await stat(target).catch(() => undefined))?.isDirectory()) return false;
    this.#directories.add(target);
    return true;
  }

  async allowReading(directory: string): Promise<void> {
    this.#readOnly.add(await this.resolve(directory));
  }

  /** Returns the real path with all symbolic links resolved, whether or not the file exists. */
  async resolve(file: string): Promise<string> {
    if (file.includes('\0')) throw new ToolError('The path is not valid');
    const expanded = file === '~' || file.startsWith('~/') ? homedir() + file.slice(1) : file;
    const missing: string[] = [];
    for (let current = path.resolve(this.#cwd, expanded); ; current = path.dirname(current)) {
      try {
        return path.join(await realpath(current), ...missing);
      } catch (error) {
        if (errorCode(error) !== 'ENOENT' || current === path.dirname(current)) throw error;
        missing.unshift(path.basename(current));
      }
    }
  }

  async guardReading(file: string): Promise<ToolGuard | undefined> {
    const target = await this.resolve(file);
    const isAllowed = isBelowOne(this.#directories, target) || isBelowOne(this.#readOnly, target);
    return isAllowed ? undefined : { blockedPath: target };
  }

  async guardWriting(file: string): Promise<ToolGuard> {
    const target = await this.resolve(file);
    return isBelowOne(this.#directories, target) ? {} : { blockedPath: target };
  }

  async remember(target: string): Promise<void> {
    this.#known.set(target, (await stat(target)).mtimeMs);
  }

  /** Throws if the agent has not read the file, or if the file has changed since. */
  async assertKnown(target: string): Promise<void> {
    const known = this.#known.get(target);
    if (known === undefined) throw new ToolError('Read the file before you change it');
    if ((await stat(target)).mtimeMs !== known) {
      throw new ToolError('The file has changed since you read it. Read it again');
    }
  }
}

function isBelowOne(directories: Set<string>, target: string): boolean {
  return Array.from(directories).some((directory) => isPathInside(directory, target));
}
