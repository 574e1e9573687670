import { readdir } from 'node:fs/promises';
import path from 'node:path';
import { errorCode } from '#shared/errors.ts';
import { listNamedDocuments } from './shell-files.ts';

const maxFolders = 100;
const maxDepth = 3;
const isSkipped = (name: string): boolean => name.startsWith('.') || name === 'node_modules';
/** Some systems ignore case and store accents apart from their letters. */
const toKey = (name: string): string => name.normalize().toLowerCase();

/** Knows the files that were there before a command ran. */
export class EarlierFiles {
  /** Maps each folder that was read to the names in it. */
  readonly #folders: ReadonlyMap<string, ReadonlySet<string>>;

  private constructor(folders: ReadonlyMap<string, ReadonlySet<string>>) {
    this.#folders = folders;
  }

  /** Reads the folders that the command names, and those near its start directory. */
  static async read(command: string, directory: string): Promise<EarlierFiles> {
    const named = listNamedDocuments({ command, output: '', earlierFiles: [] }, [directory]);
    const folders = new Map<string, Set<string>>();
    let level = [directory, ...named.map((file) => path.dirname(file))];
    for (let depth = 0; depth <= maxDepth && level.length > 0; depth += 1) {
      const next: string[] = [];
      for (const folder of new Set(level)) {
        if (folders.has(folder)) continue;
        if (folders.size === maxFolders) return new EarlierFiles(folders);
        const entries = await readdir(folder, { withFileTypes: true }).catch((error: unknown) =>
          // Nothing is in a folder that does not exist. Of any other, the content is unknown.
          errorCode(error) === 'ENOENT' ? [] : undefined,
        );
        if (!entries) continue;
        folders.set(folder, new Set(entries.map(({ name }) => toKey(name))));
        for (const entry of entries) {
          if (entry.isDirectory() && !isSkipped(entry.name))
            next.push(path.join(folder, entry.name));
        }
      }
      level = next;
    }
    return new EarlierFiles(folders);
  }

  /** Returns whether the file is known not to have existed. */
  lacked(file: string): boolean {
    const folder = path.dirname(file);
    const names = this.#folders.get(folder);
    if (names) return !names.has(toKey(path.basename(file)));
    // The folder itself may be new.
    return folder !== file && this.lacked(folder);
  }
}
