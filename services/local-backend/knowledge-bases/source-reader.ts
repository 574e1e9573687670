import path from 'node:path';
import { getReaderPool } from '#platform/reader-process/reader-pool.ts';
import { errorMessage, hasErrorCode } from '#shared/errors.ts';
import type { Call } from '../core/call.ts';
import { Connections } from '../core/connections.ts';
import { isReadable, UnreadableSource } from './readable-files.ts';
import type { NotebookStore, StoredSource } from './notebook-store.ts';
import type { SourceFiles } from './source-files.ts';

const maxPageBytes = 10 * 1024 * 1024;
const downloadTimeoutMs = 30_000;
const extensionsByType: Partial<Record<string, string>> = {
  'text/html': '.html',
  'application/xhtml+xml': '.html',
  'text/markdown': '.md',
  'text/plain': '.txt',
  'application/pdf': '.pdf',
};

type Caller = Pick<Call, 'headers'>;

interface Deps {
  store: NotebookStore;
  files: SourceFiles;
}

/** Reads the text of new sources, one after the other. */
export class SourceReader {
  readonly #deps: Deps;
  readonly #connections = new Connections();
  #last: Promise<void> = Promise.resolve();

  constructor(deps: Deps) {
    this.#deps = deps;
    for (const source of deps.store.listUnreadSources()) this.enqueue(source);
  }

  /** Reads the source after the earlier ones. A linked page is fetched through the proxy that `call` names. */
  enqueue(source: StoredSource, call: Caller = { headers: {} }): void {
    this.#last = this.#last
      .then(() => this.#readUnlessDeleted(source, call))
      .catch((error: unknown) => {
        console.error('Local services: a source was not stored.', errorMessage(error));
      });
  }

  async #readUnlessDeleted(source: StoredSource, call: Caller): Promise<void> {
    const { store, files } = this.#deps;
    const isDeleted = (): boolean => !store.findSource(source.notebookId, source.id);
    if (isDeleted()) return;
    await this.#read(source, call);
    // A linked page may have been saved after its source was deleted.
    if (isDeleted()) await files.delete([source.id]);
  }

  async #read(source: StoredSource, call: Caller): Promise<void> {
    const { store, files } = this.#deps;
    try {
      const extension =
        source.url === null
          ? path.extname(source.name).toLowerCase()
          : await this.#download(source, call);
      // A source is read when it is new, and again only if the user asks for it.
      const sections = await getReaderPool().read(
        'sections',
        files.pathOf(source.id),
        { extension },
        { isRetry: true },
      );
      if ('failure' in sections) throw new UnreadableSource(sections.failure);
      await store.saveText(source, sections);
    } catch (error) {
      const isExpected = error instanceof UnreadableSource;
      if (!isExpected) console.error('Local services: a source was not read.', errorMessage(error));
      const reason = hasErrorCode(error, 'MESSAGE_TOO_LARGE') ? 'too-large' : 'damaged';
      store.markFailed(source.id, isExpected ? error.reason : reason);
    }
  }

  /** Saves a linked page as the source's file. Returns the extension that its type stands for. */
  async #download({ id, url }: StoredSource, call: Caller): Promise<string> {
    const response = await this.#connections
      .fetchPublic(call, url ?? '', { signal: AbortSignal.timeout(downloadTimeoutMs) })
      .catch(() => undefined);
    if (!response?.ok || !response.body) throw new UnreadableSource('unreachable');
    const type = response.headers.get('content-type')?.split(';')[0]?.trim().toLowerCase() ?? '';
    const extension = extensionsByType[type];
    if (!extension || !isReadable(extension)) throw new UnreadableSource('unsupported');
    const pieces: Uint8Array[] = [];
    let size = 0;
    for await (const piece of response.body as unknown as AsyncIterable<Uint8Array>) {
      size += piece.length;
      if (size > maxPageBytes) throw new UnreadableSource('too-large');
      pieces.push(piece);
    }
    await this.#deps.files.save(id, Buffer.concat(pieces));
    return extension;
  }
}
