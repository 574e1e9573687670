import { type FSWatcher, watch } from 'node:fs';
import path from 'node:path';
import { readSmallFile } from '#main/lib/system/read-small-file.ts';
import { Emitter } from '#shared/async/emitter.ts';
import type { CategoryLogger } from '#shared/logger.ts';

export interface GitBranchChange {
  projectPath: string;
  /** Null while HEAD is detached. */
  branch: string | null;
}

interface Entry {
  watcher: FSWatcher;
  lastBranch: string | null;
  timer?: NodeJS.Timeout;
}

/** HEAD is read once it has not been written for this long. */
const stabilityMs = 100;
const maxHeadBytes = 4096;

/** Reports when another branch is checked out in a project's directory. */
export class GitBranchWatcher {
  readonly #log: CategoryLogger;
  readonly #entries = new Map<string, Entry>();
  readonly #changes = new Emitter<GitBranchChange>();
  #isClosed = false;

  readonly onBranchChanged = this.#changes.on;

  constructor(deps: { log: CategoryLogger }) {
    this.#log = deps.log;
  }

  /** Starts watching, unless the directory is already watched or is not a repository. */
  async watchGitBranch(projectPath: string): Promise<void> {
    if (this.#entries.has(projectPath)) return;
    const initialBranch = await readBranch(projectPath);
    if (initialBranch === undefined) {
      this.#log.debug('Skip git branch watch: not a git repo', { projectPath });
      return;
    }
    // An overlapping call may have finished while the branch was being read.
    if (this.#isClosed || this.#entries.has(projectPath)) return;
    // Git replaces HEAD by a rename, which would end a watch on the file itself.
    const watcher = watch(path.join(projectPath, '.git'), { persistent: false });
    const entry: Entry = { watcher, lastBranch: initialBranch };
    watcher.on('change', (_event, name) => {
      if (name && name !== 'HEAD') return;
      clearTimeout(entry.timer);
      entry.timer = setTimeout(() => void this.#check(projectPath, entry), stabilityMs).unref();
    });
    watcher.on('error', (error) => {
      this.#log.warn('Git HEAD watcher error', { projectPath, error: String(error) });
      this.#stop(projectPath);
    });
    this.#entries.set(projectPath, entry);
    this.#log.debug('Started git branch watcher', { projectPath, initialBranch });
  }

  close(): void {
    this.#isClosed = true;
    for (const projectPath of this.#entries.keys()) this.#stop(projectPath);
  }

  async #check(projectPath: string, entry: Entry): Promise<void> {
    // HEAD is unreadable while the repository is being removed or replaced, which is not a change of branch.
    const branch = await readBranch(projectPath);
    if (branch === undefined || branch === entry.lastBranch) return;
    this.#log.debug('Git branch changed', { projectPath, from: entry.lastBranch, to: branch });
    entry.lastBranch = branch;
    this.#changes.emit({ projectPath, branch });
  }

  #stop(projectPath: string): void {
    const entry = this.#entries.get(projectPath);
    clearTimeout(entry?.timer);
    entry?.watcher.close();
    this.#entries.delete(projectPath);
  }
}

/** Returns null while HEAD is detached, and undefined if it cannot be read. */
async function readBranch(projectPath: string): Promise<string | null | undefined> {
  const head = await readSmallFile(path.join(projectPath, '.git', 'HEAD'), maxHeadBytes);
  return head === undefined ? undefined : (/^ref: refs\/heads\/(.+)/.exec(head)?.[1] ?? null);
}
