import path from 'node:path';
import { SingleFlight } from '#shared/async/single-flight.ts';
import type { FileSearchRequest, FoundFile } from '#shared/files/file-records.ts';
import type { FileAccessScope } from '../access/file-access-scope.ts';
import { scanDirectory } from './scan-directory.ts';

export interface SearchResult {
  items: FoundFile[];
  hasMore: boolean;
}

/** The list is cached while the user types, but briefly enough for new files to appear. */
const listLifetimeMs = 5000;

/** Searches a directory for files and folders by name. */
export class FileSearch {
  readonly #lists = new Map<string, { entries: FoundFile[]; timestamp: number }>();
  readonly #scans = new SingleFlight<string, FoundFile[]>();

  /** Returns a page of matches. A folder that cannot be listed has none. */
  async search(
    { projectPath, query, limit, offset = 0 }: FileSearchRequest,
    scope?: FileAccessScope,
  ): Promise<SearchResult> {
    scope?.assertCurrent();
    try {
      const select = (entries: FoundFile[]) =>
        rank(entries, query).slice(offset, offset + limit + 1);
      const page = projectPath ? await this.getEntryList(projectPath, scope, select) : [];
      return { items: page.slice(0, limit), hasMore: page.length > limit };
    } catch {
      scope?.assertCurrent();
      return { items: [], hasMore: false };
    }
  }

  /** Returns the tree's entries. `select` narrows them first, because checking access to each one is slow. */
  async getEntryList(
    root: string,
    scope?: FileAccessScope,
    select = (entries: FoundFile[]) => entries,
  ): Promise<FoundFile[]> {
    scope?.assertCurrent();
    scope?.assertPath(root);
    const key = scope ? JSON.stringify([scope.cacheKey, root]) : root;
    const now = Date.now();
    for (const [oldKey, { timestamp }] of this.#lists) {
      if (now - timestamp >= listLifetimeMs) this.#lists.delete(oldKey);
    }
    const entries =
      this.#lists.get(key)?.entries ??
      (await this.#scans.run(key, async () => {
        const scanned = await scanDirectory(root, { scope });
        this.#lists.set(key, { entries: scanned, timestamp: Date.now() });
        return scanned;
      }));
    scope?.assertCurrent();
    return select(entries).filter((entry) => scope?.canRead(path.join(root, entry.path)) ?? true);
  }
}

/** Orders the matches by name prefix, name substring and path substring, and within each by path length. */
function rank(entries: FoundFile[], query: string): FoundFile[] {
  // macOS stores accents apart from their letters.
  const wanted = query.normalize().toLowerCase().replaceAll(path.sep, '/');
  const [best, good, fair]: [FoundFile[], FoundFile[], FoundFile[]] = [[], [], []];
  for (const entry of entries) {
    const text = entry.path.normalize().toLowerCase();
    const nameStart = text.lastIndexOf('/') + 1;
    if (text.startsWith(wanted, nameStart)) best.push(entry);
    else if (text.includes(wanted, nameStart)) good.push(entry);
    else if (text.includes(wanted)) fair.push(entry);
  }
  return [best, good, fair].flatMap((group) => group.sort((a, b) => a.path.length - b.path.length));
}
