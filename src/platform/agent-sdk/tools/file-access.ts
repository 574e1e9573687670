import { readdir, stat } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import {
  assertUnmoved,
  type JudgedPath,
  movedError,
  resolveJudgedPath,
} from '#platform/system/judged-path.ts';
import { DocumentTexts } from '#platform/reader-process/document-texts.ts';
import { isPathInside } from '#platform/system/path-inside.ts';
import { type ToolCall, type ToolGuard } from './tool.ts';

/** The file that a call is about. */
export const filePathSchema = z
  .string()
  .min(1)
  .describe('The whole path, or one relative to the working directory');

/** Names what the host keeps from the file tools, even inside the session's directories. */
export interface FileRestrictions {
  /** Returns whether touching the real path needs permission. */
  isHidden: (file: string) => boolean;
  /** Searches skip these real paths. */
  hiddenPaths: readonly string[];
}

export interface FileAccessOptions {
  /** Returns what the file tools must not read unasked. It is called for each use of such a tool. */
  fileRestrictions?: (cwd: string) => FileRestrictions | undefined;
  /** Returns whether the user has attached the file, given by its real path. Attaching it is the permission to read it. */
  isAttached?: (file: string) => boolean;
  /** Returns the path of the attached file with this name, if there is exactly one. */
  findAttached?: (name: string) => string | undefined;
  /** Returns where the text of documents is kept for the next search. The folder must belong to one account. */
  documentTextDirectory?: () => string;
  /** Returns the path that the model means, if it has seen only a placeholder for a part of it. */
  restorePath?: (file: string) => string;
  searchLimitMs?: number;
}

/** Tracks the directories that an agent's file tools may use, and the files that it has read. */
export class FileAccess {
  readonly #cwd: string;
  readonly #options: FileAccessOptions;
  /** These are real paths, so that a symbolic link cannot lead outside them. */
  readonly #directories: Set<string>;
  readonly #readOnly: Set<string>;
  /** Maps each file that the agent has seen to its modification time at that point. */
  readonly #known = new Map<string, number>();

  constructor(
    cwd: string,
    options: FileAccessOptions = {},
    directories = new Set<string>(),
    readOnly = new Set<string>(),
  ) {
    this.#cwd = cwd;
    this.#options = options;
    this.#directories = directories;
    this.#readOnly = readOnly;
  }

  /** Ripgrep would wait for ever for a ".gitignore" that is a named pipe, which an archive can bring. */
  get searchLimitMs(): number {
    return this.#options.searchLimitMs ?? 60_000;
  }

  /** Returns the access of a sub-agent, which shares the directories but has read no files yet. */
  forAnotherAgent(): FileAccess {
    return new FileAccess(this.#cwd, this.#options, this.#directories, this.#readOnly);
  }

  get documents(): DocumentTexts {
    const directory = this.#options.documentTextDirectory?.();
    if (!directory) throw new Error('There is no place for the text of documents');
    return new DocumentTexts(directory);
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
  async resolve(file: string): Promise<JudgedPath> {
    if (file.includes('\0')) throw new Error('The path is not valid');
    return resolveJudgedPath(this.#options.restorePath?.(file) ?? file, this.#cwd);
  }

  /**
   * Makes the paths with which lines begin relative to the working directory, if they are inside. Its own path is long, and
   * small models copy it wrongly.
   */
  async shortenPaths(text: string): Promise<string> {
    const start = (await this.resolve('.')) + path.sep;
    const lines = text.split('\n');
    return lines
      .map((line) => (line.startsWith(start) ? line.slice(start.length) : line))
      .join('\n');
  }

  /** Finds an attached file also by its name alone, which is how users and small models speak of it. */
  async #resolveForReading(file: string): Promise<JudgedPath> {
    const target = await this.resolve(file);
    const attached = path.basename(file) === file && this.#options.findAttached?.(file);
    const isMissing = attached && !(await stat(target).catch(() => undefined));
    return isMissing ? this.resolve(attached) : target;
  }

  async guardReading(file: string): Promise<ToolGuard | undefined> {
    const target = await this.#resolveForReading(file);
    return this.#isAllowed(target, 'read') ? undefined : { path: target, blockedPath: target };
  }

  /**
   * Returns the path that the call may use: the one that was approved or, for a call that needed no approval, one that
   * still needs none. Throws if the path leads elsewhere by now.
   */
  async resolveGuarded(
    file: string,
    access: 'read' | 'write',
    { approvedPath }: ToolCall,
  ): Promise<JudgedPath> {
    if (approvedPath !== undefined) return assertUnmoved(approvedPath);
    const target = await (access === 'read' ? this.#resolveForReading(file) : this.resolve(file));
    if (this.#isAllowed(target, access)) return target;
    throw movedError();
  }

  /** Returns the paths that a search of the real directory must skip, relative to it. */
  listHiddenBelow(directory: string): string[] {
    const { hiddenPaths = [] } = this.#options.fileRestrictions?.(this.#cwd) ?? {};
    return hiddenPaths
      .filter((hidden) => hidden !== directory && isPathInside(directory, hidden))
      .map((hidden) => path.relative(directory, hidden));
  }

  /** Returns the names in a real directory, as far as the agent may see them unasked. */
  async listNames(directory: string): Promise<string[]> {
    if (!this.#isAllowed(directory, 'read')) return [];
    const names = await readdir(directory).catch(() => []);
    return names.filter((name) => this.#isAllowed(path.join(directory, name), 'read'));
  }

  async guardWriting(file: string): Promise<ToolGuard> {
    const target = await this.resolve(file);
    return { path: target, ...(!this.#isAllowed(target, 'write') && { blockedPath: target }) };
  }

  async remember(target: string): Promise<void> {
    this.#known.set(target, (await stat(target)).mtimeMs);
  }

  /** Throws if the agent has not read the file, or if the file has changed since. */
  async assertKnown(target: string): Promise<void> {
    const known = this.#known.get(target);
    if (known === undefined) throw new Error('Read the file before you change it');
    if ((await stat(target)).mtimeMs !== known) {
      throw new Error('The file has changed since you read it. Read it again');
    }
  }

  #isAllowed(target: string, access: 'read' | 'write'): boolean {
    if (access === 'read' && this.#options.isAttached?.(target)) return true;
    const isListed =
      isBelowOne(this.#directories, target) ||
      (access === 'read' && isBelowOne(this.#readOnly, target));
    return isListed && !this.#options.fileRestrictions?.(this.#cwd)?.isHidden(target);
  }
}

function isBelowOne(directories: Set<string>, target: string): boolean {
  return Array.from(directories).some((directory) => isPathInside(directory, target));
}
