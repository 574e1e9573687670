import path from 'node:path';
import { runProgram } from '#main/lib/system/run-program.ts';
import type { FoundFile } from '#shared/files/file-records.ts';

/** Long enough for a person who types, short enough for new files to appear. */
const listLifetime = 5000;
const listTimeout = 3000;
const maxListBytes = 16 * 1024 * 1024;

/** Finds files and folders of a directory by a part of their names. */
export class FileSearch {
  #last: { directory: string; at: number; entries: Promise<FoundFile[]> } | undefined;

  /** The best matches first: whose name begins so, whose name holds it, whose path holds it. */
  async search(directory: string, query: string, limit: number): Promise<FoundFile[]> {
    const wanted = query.toLowerCase();
    const ranked = (await this.#list(directory)).flatMap((entry) => {
      const name = path.basename(entry.path).toLowerCase();
      const place = name.indexOf(wanted);
      if (place < 0 && !entry.path.toLowerCase().includes(wanted)) return [];
      return [{ entry, rank: place === 0 ? 0 : place > 0 ? 1 : 2 }];
    });
    return ranked
      .toSorted((a, b) => a.rank - b.rank || a.entry.path.length - b.entry.path.length)
      .slice(0, limit)
      .map(({ entry }) => entry);
  }

  #list(directory: string): Promise<FoundFile[]> {
    const now = Date.now();
    if (this.#last?.directory !== directory || now - this.#last.at > listLifetime) {
      this.#last = { directory, at: now, entries: this.#read(directory) };
    }
    return this.#last.entries;
  }

  /** Without what is hidden or ignored. Of a huge directory, as much as can be read in time. */
  async #read(directory: string): Promise<FoundFile[]> {
    const { rgPath } = await import('@vscode/ripgrep');
    const { stdout } = await runProgram(
      rgPath,
      // Names may hold line breaks.
      ['--no-config', '--files', '--null', '--glob', '!node_modules'],
      { cwd: directory, timeout: listTimeout, maxOutput: maxListBytes },
    );
    const files = stdout.split('\0').slice(0, -1);
    const folders = new Set<string>();
    for (const file of files) {
      let folder = path.dirname(file);
      for (; folder !== '.' && !folders.has(folder); folder = path.dirname(folder))
        folders.add(folder);
    }
    return [
      ...Array.from(folders, (folder): FoundFile => ({ path: folder, type: 'folder' })),
      ...files.map((file): FoundFile => ({ path: file, type: 'file' })),
    ];
  }
}
