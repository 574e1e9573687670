import { EventEmitter } from 'node:events';
import { type FSWatcher, readdirSync, watch } from 'node:fs';
import path from 'node:path';
import { errorCode } from '#shared/errors.ts';
import { isMissingPathError } from '../runtime-paths.ts';

export type SourceEventKind = 'change' | 'rename';
/** Gets paths relative to the watched root. An event without one may concern any file. */
export type OnSourceEvent = (kind: SourceEventKind, relativePath: string | undefined) => void;

/** Emits "error" if the directories can no longer be watched. */
export interface SourceWatcher extends EventEmitter<{ error: [unknown] }> {
  /** Rejects if watching cannot start. Without it, watching has started. */
  ready?: Promise<void>;
  close(): void;
}

/**
 * Watches the directories and the folders in them. Linux needs a watch for every directory, so deeper levels, which
 * hold the many files of plugins, are left to the check that each turn makes.
 */
export function watchSourceDirectories(
  root: string,
  directories: readonly string[],
  onEvent: OnSourceEvent,
): SourceWatcher {
  const events = new EventEmitter<{ error: [unknown] }>();
  const watchers = new Map<string, FSWatcher>();
  const close = (directory: string): void => {
    watchers.get(directory)?.close();
    watchers.delete(directory);
  };
  const open = (directory: string, onName: (name: string | null) => void): void => {
    if (watchers.has(directory)) return;
    try {
      const watcher = watch(directory, { persistent: false, encoding: 'utf8' }, (kind, name) => {
        onEvent(kind, name === null ? undefined : path.relative(root, path.join(directory, name)));
        onName(name);
      });
      // A removed folder is reported by its parent.
      watcher.on('error', (error) => {
        close(directory);
        if (!isMissingPathError(error)) events.emit('error', error);
      });
      watchers.set(directory, watcher);
    } catch (error) {
      if (!isMissingPathError(error)) throw error;
    }
  };
  const openFolder = (folder: string): void => {
    try {
      open(folder, () => {});
    } catch (error) {
      // The system allows no more watches. Each turn looks into the folder anyway.
      if (!['ENOSPC', 'EMFILE'].includes(errorCode(error) ?? '')) throw error;
    }
  };
  const openSource = (directory: string): void => {
    open(directory, (name) => {
      if (name === null) return;
      const folder = path.join(directory, name);
      close(folder);
      if (isDirectory(folder)) openFolder(folder);
    });
    for (const folder of listFolders(directory)) openFolder(folder);
  };
  const openMissingSources = (): void => {
    for (const directory of directories) if (!watchers.has(directory)) openSource(directory);
  };
  // A source directory may be created later.
  for (const parent of new Set([
    root,
    ...directories.map((directory) => path.dirname(directory)),
  ])) {
    if (!directories.includes(parent)) open(parent, openMissingSources);
  }
  openMissingSources();
  return Object.assign(events, {
    close() {
      for (const directory of Array.from(watchers.keys())) close(directory);
    },
  });
}

function listFolders(directory: string): string[] {
  try {
    return readdirSync(directory, { withFileTypes: true })
      .filter((entry) => entry.isDirectory())
      .map(({ name }) => path.join(directory, name));
  } catch (error) {
    if (isMissingPathError(error)) return [];
    throw error;
  }
}

function isDirectory(file: string): boolean {
  try {
    readdirSync(file);
    return true;
  } catch {
    return false;
  }
}
