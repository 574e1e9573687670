import { createHash, randomUUID } from 'node:crypto';
import { mkdir, readdir, rm, stat, utimes, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { type JudgedPath, withPinnedPath } from '#platform/system/judged-path.ts';
import { renameWithRetry } from '#platform/system/rename-retry.ts';
import { mapWithConcurrency } from '#shared/async/map-with-concurrency.ts';
import { errorCode, hasErrorCode } from '#shared/errors.ts';
import type { Section, SourceFailure } from '#shared/knowledge-bases/records.ts';
import { getReaderPool, type ReaderPool } from './reader-pool.ts';

/** A name that begins with "~$" belongs to a lock file. */
const documentName = /(?:^|[/\\])(?!~\$)[^/\\]+\.(?:docx|xlsx|pptx|pdf)$/i;
/** Raise this when the readers return another text for the same file. */
const version = 1;
const unusedMs = 7 * 24 * 3_600_000;
/** A running search still needs what was used last. */
const inUseMs = 10 * 60_000;
const statConcurrency = 32;
/** Maps the texts that were used lately to the time at which their files were marked as used. */
const marked = new Map<string, number>();

export interface DocumentText {
  document: string;
  /** A UTF-8 file, which may be replaced at the next call. */
  textFile?: string;
  /** Why there is no text. "unread" means that the time was up. */
  failure?: SourceFailure | 'unread';
}

export function isDocument(file: string): boolean {
  return documentName.test(file);
}

/**
 * Returns the text of documents, and keeps it so that each version of a file is read once. The directory must belong to
 * one account. What was not used for a week, or does not fit any more, is deleted.
 */
export class DocumentTexts {
  readonly #directory: string;
  readonly #pool: Pick<ReaderPool, 'read' | 'size'>;
  readonly #maxBytes: number;
  readonly #settledMs: number;

  constructor(
    directory: string,
    { pool = getReaderPool(), maxBytes = 256 * 1024 * 1024, settledMs = 3000 }: Partial<Deps> = {},
  ) {
    this.#directory = directory;
    this.#pool = pool;
    this.#maxBytes = maxBytes;
    this.#settledMs = settledMs;
  }

  /** Returns one entry for each document, given by its real path. One that has disappeared is left out. */
  async prepare(
    documents: readonly string[],
    { signal, budgetMs = 30_000, isForSearch = false }: PrepareOptions = {},
  ): Promise<DocumentText[]> {
    await mkdir(this.#directory, { recursive: true, mode: 0o700 });
    const known = new Set(await readdir(this.#directory));
    const found = await mapWithConcurrency(documents, statConcurrency, async (document) => {
      const current = await identify(document, document).catch(() => undefined);
      if (!current) return undefined;
      const entry = findEntry(known, nameOf(current.key, document, isForSearch));
      if (entry) await this.#touch(entry);
      return { document, entry };
    });
    const deadline = Date.now() + budgetMs;
    let isGrown = false;
    const texts = await mapWithConcurrency(found, this.#pool.size, async (each) => {
      if (!each) return [];
      const isLate = !each.entry && Date.now() > deadline;
      if (isLate) return [{ document: each.document, failure: 'unread' as const }];
      isGrown ||= !each.entry;
      const entry =
        each.entry ?? (await this.#add(each.document as JudgedPath, isForSearch, signal));
      return entry ? [{ document: each.document, ...this.#describe(entry) }] : [];
    });
    if (isGrown) await this.#prune();
    return texts.flat();
  }

  /** Stores the text, or why there is none, under a name that stands for this version of the file. */
  async #add(
    document: JudgedPath,
    isForSearch: boolean,
    signal?: AbortSignal,
  ): Promise<string | undefined> {
    const extension = path.extname(document).toLowerCase();
    try {
      return await withPinnedPath(document, async (pinned) => {
        const before = await identify(document, pinned);
        const sections = await this.#pool
          .read('sections', pinned, { extension, isForSearch }, { signal, isOneOfMany: true })
          .catch((error: unknown) => {
            // One document must not end a search of thousands.
            signal?.throwIfAborted();
            const isTooLarge = hasErrorCode(error, 'MESSAGE_TOO_LARGE');
            return { failure: isTooLarge ? ('too-large' as const) : ('damaged' as const) };
          });
        const { key } = await identify(document, pinned);
        const isReusable = before.ageMs >= this.#settledMs && before.key === key;
        const [text, ending] =
          'failure' in sections ? ['', sections.failure] : [toText(sections), 'txt'];
        const entry = `${nameOf(isReusable ? key : randomUUID(), document, isForSearch)}.${ending}`;
        const temporary = path.join(this.#directory, randomUUID());
        await writeFile(temporary, text, { mode: 0o600 });
        const file = path.join(this.#directory, entry);
        await renameWithRetry(temporary, file);
        marked.set(file, Date.now());
        return entry;
      });
    } catch (error) {
      signal?.throwIfAborted();
      if (hasErrorCode(error, 'PATH_HAS_MOVED') || errorCode(error) === 'ENOENT') return undefined;
      throw error;
    }
  }

  #describe(entry: string): Pick<DocumentText, 'textFile' | 'failure'> {
    if (entry.endsWith('.txt')) return { textFile: path.join(this.#directory, entry) };
    return { failure: path.extname(entry).slice(1) as SourceFailure };
  }

  async #touch(entry: string): Promise<void> {
    const file = path.join(this.#directory, entry);
    const now = Date.now();
    // Marking a thousand files takes longer than searching them.
    if (now - (marked.get(file) ?? 0) < inUseMs / 2) return;
    marked.set(file, now);
    await utimes(file, now / 1000, now / 1000).catch(() => {});
  }

  async #prune(): Promise<void> {
    const names = await readdir(this.#directory);
    const entries = await mapWithConcurrency(names, statConcurrency, async (name) => {
      const file = path.join(this.#directory, name);
      const { size = 0, mtimeMs = 0 } = (await stat(file).catch(() => undefined)) ?? {};
      return { file, size, mtimeMs };
    });
    let bytes = 0;
    for (const { file, size, mtimeMs } of entries.sort((a, b) => b.mtimeMs - a.mtimeMs)) {
      bytes += size;
      const age = Date.now() - mtimeMs;
      if (age < inUseMs || (bytes <= this.#maxBytes && age < unusedMs)) continue;
      marked.delete(file);
      await rm(file, { force: true });
    }
  }
}

interface PrepareOptions {
  signal?: AbortSignal;
  /** Documents that were never read and do not fit into this time stay unread. */
  budgetMs?: number;
  isForSearch?: boolean;
}

interface Deps {
  pool: Pick<ReaderPool, 'read' | 'size'>;
  maxBytes: number;
  /**
   * The text of a file that has changed more recently is not kept. A second change within one tick of the file system's
   * clock leaves no trace, and some systems count in steps of two seconds.
   */
  settledMs: number;
}

/**
 * Returns a key for the version of the document at `place`, and its age. The time of the last status change (ctime) is part
 * of the key, because programs can set back the time of modification, but not this one.
 */
async function identify(document: string, place: string): Promise<{ key: string; ageMs: number }> {
  const stats = await stat(place, { bigint: true });
  const { dev, ino, size, mtimeNs, ctimeNs, ctimeMs } = stats;
  const stamp = [version, document, dev, ino, size, mtimeNs, ctimeNs].join('\n');
  const key = createHash('sha256').update(stamp).digest('hex').slice(0, 32);
  return { key, ageMs: Date.now() - Number(ctimeMs) };
}

/** Office files have a second text, for searches. */
function nameOf(key: string, document: string, isForSearch: boolean): string {
  return isForSearch && !/\.pdf$/i.test(document) ? `${key}-search` : key;
}

const endings = ['txt', 'no-text', 'encrypted', 'damaged', 'too-large', 'unsupported'];

function findEntry(known: ReadonlySet<string>, key: string): string | undefined {
  return endings.map((ending) => `${key}.${ending}`).find((entry) => known.has(entry));
}

function toText(sections: Section[]): string {
  const parts = sections.map(({ page, heading, text }) => {
    const place = page === undefined ? (text.startsWith('#') ? '' : heading) : `Page ${page}`;
    return place ? `[${place}]\n${text}` : text;
  });
  return `${parts.join('\n\n')}\n`;
}
