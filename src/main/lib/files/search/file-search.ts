import path from 'node:path';
import { runProgram } from '#main/lib/system/run-program.ts';
import type { FoundFile } from '#shared/files/file-records.ts';

interface ListedFile {
  file: FoundFile;
  /** Holds the lower-case path; the next field is the offset of the file name in it. */
  text: string;
  nameStart: number;
}

/** The list is cached while the user types, but briefly enough for new files to appear. */
const listLifetime = 5000;
const listTimeout = 3000;
const maxListBytes = 16 * 1024 * 1024;

/** Searches a directory for files and folders by name. */
export class FileSearch {
  #last: { directory: string; at: number; files: Promise<ListedFile[]> } | undefined;

  /** Returns the matches in rank order: name prefix, then name substring, then path substring. */
  async search(directory: string, query: string, limit: number): Promise<FoundFile[]> {
    const wanted = query.toLowerCase();
    const [best, good, fair]: [FoundFile[], FoundFile[], FoundFile[]] = [[], [], []];
    for (const { file, text, nameStart } of await this.#list(directory)) {
      if (text.startsWith(wanted, nameStart)) best.push(file);
      else if (text.includes(wanted, nameStart)) good.push(file);
      else if (text.includes(wanted)) fair.push(file);
      if (best.length === limit) break;
    }
    return [...best, ...good, ...fair].slice(0, limit);
  }

  #list(directory: string): Promise<ListedFile[]> {
    const now = Date.now();
    if (this.#last?.directory !== directory || now - this.#last.at > listLifetime) {
      this.#last = { directory, at: now, files: this.#read(directory) };
    }
    return this.#last.files;
  }

  /**
   * Lists the files that are not hidden or ignored, shortest path first. The list is partial if reading times
   * out.
   */
  async #read(directory: string): Promise<ListedFile[]> {
    const { rgPath } = await import('@vscode/ripgrep');
    const { stdout } = await runProgram(
      rgPath,
      // NUL separates the names because they may contain line breaks.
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
    ]
      .toSorted((a, b) => a.path.length - b.path.length)
      .map((file) => {
        const text = file.path.toLowerCase();
        return { file, text, nameStart: text.lastIndexOf(path.sep) + 1 };
      });
  }
}
