import { realpath, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import path from 'node:path';
import { isPathInside } from '#platform/system/path-inside.ts';
import { errorCode } from '#shared/errors.ts';
import { movedPathMessage } from './pinned-path.ts';
import { type ToolCall, type ToolGuard, ToolError } from './tool.ts';

/** Names what the host keeps from the file tools, even inside the session's directories. */
export interface FileRestrictions {
  /** Returns whether touching the real path needs permission. */
  isHidden: (file: string) => boolean;
  /** Searches skip these real paths. */
  hiddenPaths: readonly string[];
}

/** Tracks the directories that an agent's file tools may use, and the files that it has read. */
export class FileAccess {
  readonly #cwd: string;
  readonly #getRestrictions: ((cwd: string) => FileRestrictions | undefined) | undefined;
  /** These are real paths, so that a symbolic link cannot lead outside them. */
  readonly #directories: Set<string>;
  readonly #readOnly: Set<string>;
  /** Maps each file that the agent has seen to its modification time at that point. */
  readonly #known = new Map<string, number>();

  constructor(
    cwd: string,
    getRestrictions?: (cwd: string) => FileRestrictions | undefined,
    directories = new Set<string>(),
    readOnly = new Set<string>(),
  ) {
    this.#cwd = cwd;
    this.#getRestrictions = getRestrictions;
    this.#directories = directories;
    this.#readOnly = readOnly;
  }

  /** Returns the access of a sub-agent, which shares the directories but has read no files yet. */
  forAnotherAgent(): FileAccess {
    return new FileAccess(this.#cwd, this.#getRestrictions, this.#directories, this.#readOnly);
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
    return this.#isAllowed(target, 'read') ? undefined : { blockedPath: target };
  }

  /** Returns the real path of a call that has passed its guard. Throws if it now leads to a path that would not. */
  async resolveGuarded(
    file: string,
    access: 'read' | 'write',
    { approvedPath }: ToolCall,
  ): Promise<string> {
    const target = await this.resolve(file);
    if (target === approvedPath || this.#isAllowed(target, access)) return target;
    throw new ToolError(movedPathMessage);
  }

  /** Returns the paths that a search of the real directory must skip, relative to it. */
  listHiddenBelow(directory: string): string[] {
    const { hiddenPaths = [] } = this.#getRestrictions?.(this.#cwd) ?? {};
    return hiddenPaths
      .filter((hidden) => hidden !== directory && isPathInside(directory, hidden))
      .map((hidden) => path.relative(directory, hidden));
  }

  async guardWriting(file: string): Promise<ToolGuard> {
    const target = await this.resolve(file);
    return this.#isAllowed(target, 'write') ? {} : { blockedPath: target };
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

  #isAllowed(target: string, access: 'read' | 'write'): boolean {
    const isListed =
      isBelowOne(this.#directories, target) ||
      (access === 'read' && isBelowOne(this.#readOnly, target));
    return isListed && !this.#getRestrictions?.(this.#cwd)?.isHidden(target);
  }
}

function isBelowOne(directories: Set<string>, target: string): boolean {
  return Array.from(directories).some((directory) => isPathInside(directory, target));
}
