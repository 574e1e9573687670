import { createHash } from 'node:crypto';
import type { Dir } from 'node:fs';
import { opendir, stat } from 'node:fs/promises';
import path from 'node:path';
import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { authorizeExistingPath } from '#main/lib/data/workspaces/authorize-path.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { CodedError } from '#shared/errors.ts';
import type {
  BrowserContext,
  DirectoryPage,
  DirectoryRequest,
} from '#shared/files/workspace-browser.ts';
import { isSecretFile } from '../access/secret-files.ts';
import { readTaskWorkspaceBrowserContext } from './browser-context.ts';
import { decodeCursor, encodeCursor } from './cursor.ts';
import { DirectoryHandles } from './directory-handles.ts';
import { readEntries, waitForIndex, type DirectoryIndex, type Listing } from './directory-index.ts';
import { fail } from './failure.ts';
import { assertRelativePath, findRoot } from './resolve-target.ts';

interface Deps {
  readContext: (chatId: string, subChatId: string) => BrowserContext;
  isSecret: (file: string) => Promise<boolean>;
  onIdentityChanged: (listener: () => void) => Dispose;
  /** A directory is read and sorted in batches of `batchSize`, which is a multiple of `pageSize`. */
  limits?: { pageSize: number; batchSize: number };
}

interface IndexSource {
  key: string;
  directory: string;
  includeHidden: boolean;
  assertCurrent: () => void;
}

const indexLifetimeMs = 30_000;

/** Lists the directories of a task, page by page. */
export class WorkspaceBrowser {
  readonly #deps: Required<Deps>;
  readonly #handles: DirectoryHandles;
  readonly #indexes = new Map<string, DirectoryIndex>();

  constructor(deps: Deps) {
    this.#deps = { limits: { pageSize: 200, batchSize: 10_000 }, ...deps };
    this.#handles = new DirectoryHandles(deps);
  }

  /** Throws for a cursor of another listing, and for one whose directory has changed since. */
  async list(request: DirectoryRequest, signal?: AbortSignal): Promise<DirectoryPage> {
    const { chatId, subChatId, rootId, includeHidden } = request;
    const { readContext, isSecret, limits } = this.#deps;
    const context = readContext(chatId, subChatId);
    const assertCurrent = (): void => {
      const { signature } = readContext(chatId, subChatId);
      if (signature !== context.signature) fail('Task workspace is unavailable');
    };
    assertRelativePath(request.path, { allowEmpty: true });
    const root = findRoot(context, rootId);
    const directory = await authorizeExistingPath(path.join(root.path, request.path), [root.path]);
    if (await isSecret(directory)) throw new CodedError('FILE_ACCESS_DENIED');

    const scopeId = createHash('sha256').update(context.signature).digest('base64url');
    const revision = String((await stat(directory, { bigint: true })).mtimeNs);
    const place = { scopeId, rootId, path: request.path, revision, includeHidden };
    const key = encodeCursor({ ...place, offset: 0 });
    const cursor = decodeCursor(request.cursor ?? key);
    const { offset } = cursor;
    if (encodeCursor({ ...place, offset }) !== encodeCursor({ ...place, ...cursor })) {
      fail('Invalid workspace browser cursor');
    }

    const end = offset + limits.pageSize;
    const source = { key, directory, includeHidden, assertCurrent };
    const { entries, isComplete } = await this.#readUpTo(end, source, signal);
    assertCurrent();
    const hasMore = end < entries.length || !isComplete;
    return {
      entries: entries.slice(offset, end),
      nextCursor: hasMore ? encodeCursor({ ...place, offset: end }) : undefined,
    };
  }

  async #readUpTo(end: number, source: IndexSource, signal?: AbortSignal): Promise<Listing> {
    this.#dropExpired();
    for (;;) {
      const index = this.#indexes.get(source.key) ?? this.#build(source);
      const listing = await waitForIndex(index, signal);
      if (listing.isComplete || listing.entries.length >= end) return listing;
      // Another request may have started the next batch already.
      if (this.#indexes.get(source.key) === index) this.#build(source, listing);
    }
  }

  #build(source: IndexSource, earlier?: Listing): DirectoryIndex {
    const controller = new AbortController();
    const promise = this.#readBatch(source, earlier, controller.signal);
    const index: DirectoryIndex = { promise, controller, consumers: 0, expiresAt: Infinity };
    const forget = (): void => {
      if (this.#indexes.get(source.key) === index) this.#indexes.delete(source.key);
    };
    this.#indexes.set(source.key, index);
    controller.signal.addEventListener('abort', forget);
    promise.then(() => (index.expiresAt = Date.now() + indexLifetimeMs), forget);
    return index;
  }

  /** Continues an earlier listing if its handle is still open, and starts again otherwise. */
  async #readBatch(
    { key, directory, includeHidden, assertCurrent }: IndexSource,
    earlier: Listing | undefined,
    signal: AbortSignal,
  ): Promise<Listing> {
    const retained = earlier && this.#handles.take(key);
    const handle: Dir = retained ?? (await opendir(directory, { bufferSize: 256 }));
    let isRetained = false;
    try {
      const limit = this.#deps.limits.batchSize;
      const { entries, isComplete } = await readEntries(handle, { limit, includeHidden, signal });
      isRetained = !isComplete;
      if (isRetained) this.#handles.retainDirectoryHandle(key, handle, assertCurrent);
      return { entries: retained ? [...earlier.entries, ...entries] : entries, isComplete };
    } finally {
      if (!isRetained) await handle.close();
    }
  }

  #dropExpired(): void {
    for (const [key, { consumers, expiresAt }] of this.#indexes) {
      if (consumers === 0 && expiresAt <= Date.now()) this.#indexes.delete(key);
    }
  }
}

let browser: WorkspaceBrowser | undefined;

export function getWorkspaceBrowser(): WorkspaceBrowser {
  browser ??= new WorkspaceBrowser({
    readContext: readTaskWorkspaceBrowserContext,
    isSecret: isSecretFile,
    onIdentityChanged: (listener) => getAuthManagerV2().onLocalIdentityStatusChanged(listener),
  });
  return browser;
}
