import type { Dirent } from 'node:fs';
import { lstat, readdir } from 'node:fs/promises';
import path from 'node:path';
import { errorCode, errorMessage } from '#shared/errors.ts';

/** Lists what directories hold. Those that cannot be read are noted in the archive, and count as empty. */
export class SourceDirectories {
  readonly #errors: string[];

  /** `errors` are the archive's. */
  constructor(errors: string[]) {
    this.#errors = errors;
  }

  /** Lists the directories in a directory, the last modified first. Links do not count. */
  async listDirectories(parent: string): Promise<{ name: string }[]> {
    const entries = await this.#readDirectory(parent);
    const directories = await Promise.all(
      entries
        .filter((entry) => entry.isDirectory())
        .map(async ({ name }) => {
          const found = await lstat(path.join(parent, name)).catch(() => undefined);
          return { name, modifiedAt: found?.mtimeMs ?? 0 };
        }),
    );
    return directories.toSorted((a, b) => b.modifiedAt - a.modifiedAt);
  }

  /** Lists all files below a directory, the last modified first. */
  async listFiles(root: string): Promise<{ file: string; name: string; modifiedAt: number }[]> {
    const files: { file: string; name: string; modifiedAt: number }[] = [];
    const visit = async (directory: string): Promise<void> => {
      for (const entry of await this.#readDirectory(directory)) {
        const file = path.join(directory, entry.name);
        if (entry.isDirectory()) await visit(file);
        else {
          const found = await lstat(file).catch(() => undefined);
          files.push({ file, name: entry.name, modifiedAt: found?.mtimeMs ?? 0 });
        }
      }
    };
    await visit(root);
    return files.toSorted((a, b) => b.modifiedAt - a.modifiedAt);
  }

  async #readDirectory(directory: string): Promise<Dirent[]> {
    try {
      return await readdir(directory, { withFileTypes: true });
    } catch (error) {
      this.noteError(`stat ${directory}`, error);
      return [];
    }
  }

  /** Notes a failure, but not that something is missing. */
  noteError(what: string, error: unknown): undefined {
    if (errorCode(error) !== 'ENOENT') this.#errors.push(`${what}: ${errorMessage(error)}`);
  }
}

/** Joins the parts of an entry's path, which may come from this system. */
export function toZipPath(...parts: string[]): string {
  return parts.join('/').replaceAll('\\', '/');
}
