import { type FSWatcher, lstatSync, readdirSync, statSync, watch } from 'node:fs';
import path from 'node:path';
import type { Dispose } from '#shared/async/disposable.ts';
import { errorCode } from '#shared/errors.ts';
import { toolFolders } from '../skill-directories.ts';

interface Handlers {
  onChange: () => void;
  onError: (error: unknown) => void;
}

/**
 * Watches a directory and everything below it, with one watch for each folder. Where the system has no recursive
 * watch, Node's own watches every file, and goes blind to a file or folder that is replaced.
 */
export function watchTree(root: string, { onChange, onError }: Handlers): Dispose {
  const watchers = new Map<string, FSWatcher>();
  const close = (folder: string): void => {
    // Most events concern files. What lies below a folder is watched only together with it.
    if (!watchers.has(folder)) return;
    for (const [watched, watcher] of watchers) {
      if (watched !== folder && !watched.startsWith(folder + path.sep)) continue;
      watcher.close();
      watchers.delete(watched);
    }
  };
  const open = (folder: string): void => {
    if (toolFolders.has(path.basename(folder)) || !statSync(folder).isDirectory()) return;
    // A link may lead to a folder above it, so what is below its target is left out.
    const isLink = folder !== root && lstatSync(folder).isSymbolicLink();
    const watcher = watch(folder, { persistent: false, encoding: 'utf8' }, (kind, name) => {
      if (kind === 'rename' && name !== null && !isLink) reopen(path.join(folder, name));
      onChange();
    });
    watchers.set(folder, watcher.on('error', onError));
    if (isLink) return;
    for (const entry of readdirSync(folder, { withFileTypes: true })) {
      if (!entry.isFile()) skipUnreadable(() => open(path.join(folder, entry.name)));
    }
  };
  const reopen = (folder: string): void => {
    close(folder);
    try {
      skipUnreadable(() => open(folder));
    } catch (error) {
      onError(error);
    }
  };
  reopen(root);
  return () => close(root);
}

/** A folder may be gone again, or closed to us. Only a lack of watches concerns the others too. */
function skipUnreadable(work: () => void): void {
  try {
    work();
  } catch (error) {
    if (['ENOSPC', 'EMFILE'].includes(errorCode(error) ?? '')) throw error;
  }
}
