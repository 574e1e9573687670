import path from 'node:path';
import { delay } from '#shared/async/abort.ts';
import type { SourceDirectory } from './source-catalogue.ts';
import {
  type OnSourceEvent,
  type SourceWatcher,
  watchSourceDirectories,
} from './watch-directories.ts';
import { healthDirectoryName, probeWatcher } from './watch-root.ts';
import { watchWindowsNativeSource } from './watch-windows.ts';

interface Deps {
  platform: string;
  watchWindows?: (root: string, onEvent: OnSourceEvent) => SourceWatcher;
  /** Called without a path if any file may have changed. */
  onChange: (relativePath: string | undefined) => void;
  onError: (error: unknown) => void;
}

export const healthProbeTimeoutMs = 2000;
const healthProbePauseMs = 25;

/** Watches one set of directories at a time, and checks that the system really reports changes in them. */
export class ContentWatcher {
  readonly #deps: Deps;
  #watcher: SourceWatcher | undefined;
  #probe: AbortController | undefined;
  readonly #seenProbes = new Set<string>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  get isOpen(): boolean {
    return this.#watcher !== undefined;
  }

  /** Throws if the directories cannot be watched. */
  open(root: string, directories: readonly SourceDirectory[]): void {
    const watcher: SourceWatcher = this.#create(root, directories, (_kind, relativePath) => {
      if (this.#watcher !== watcher) return;
      if (!relativePath?.startsWith(healthDirectoryName)) this.#deps.onChange(relativePath);
      else this.#seenProbes.add(path.basename(relativePath));
    });
    const onError = (error: unknown): void => {
      if (this.#watcher === watcher) this.#deps.onError(error);
    };
    watcher.on('error', onError);
    watcher.ready?.catch(onError);
    this.#watcher = watcher;
  }

  /** Resolves to false if no change is reported in time, or if the probe is cancelled. */
  async probe(root: string): Promise<boolean> {
    const probe = new AbortController();
    this.#probe = probe;
    const signal = AbortSignal.any([probe.signal, AbortSignal.timeout(healthProbeTimeoutMs)]);
    try {
      return await probeWatcher(root, (name) => this.#seenProbes.has(name), {
        signal,
        pause: () => delay(healthProbePauseMs),
      });
    } finally {
      this.#seenProbes.clear();
    }
  }

  cancelProbe(): void {
    this.#probe?.abort();
  }

  close(): void {
    const watcher = this.#watcher;
    this.#watcher = undefined;
    watcher?.close();
  }

  #create(
    root: string,
    directories: readonly SourceDirectory[],
    onEvent: OnSourceEvent,
  ): SourceWatcher {
    const { platform, watchWindows = watchWindowsNativeSource } = this.#deps;
    if (platform === 'win32') return watchWindows(root, onEvent);
    const watched = directories.map(({ path: directory }) => directory);
    return watchSourceDirectories(
      root,
      [...watched, path.join(root, healthDirectoryName)],
      onEvent,
    );
  }
}
