import type { Dirent } from 'node:fs';
import { lstat, readdir, realpath } from 'node:fs/promises';
import path from 'node:path';
import { currentLanguage } from '#main/lib/desktop/current-language.ts';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { readRegularFile } from '#main/lib/system/contained-files.ts';
import { businessAdmission } from '#main/lib/system/lifecycle/business-admission.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { mapWithConcurrency } from '#shared/async/map-with-concurrency.ts';
import { decodeText } from '#shared/decode-text.ts';
import { errorCode, hasErrorCode } from '#shared/errors.ts';
import {
  referenceKitDisplayName,
  type ReferenceKitDetailView,
  type ReferenceKitList,
  referenceKitNameSchema,
  referenceKitPageCommandSchema,
  type ReferenceKitProgress,
} from '#shared/reference-kits/records.ts';
import {
  markReferenceKitDocumentUsed,
  readReferenceKitDocument,
  renameReferenceKitDocument,
} from './document.ts';
import { downloadReferenceKitAssets } from './downloads/download-assets.ts';
import { log, logFailure, ReferenceKitDataError, withFailureCode } from './errors.ts';
import { inspectLocalDirectory, readLocalFileBytes } from './local-files.ts';
import { allocateStaging, removeStaging, removeStaleStaging } from './staging.ts';
import {
  type AllocateStaging,
  type DownloadReferenceKitAssets,
  REFERENCE_KIT_DETAIL_MAX_RESPONSE_BYTES,
  REFERENCE_KIT_DOCUMENT_FILENAME,
  type ReferenceKitDocument,
  type ReferenceKitEditSource,
  type ReferenceKitReference,
  type ReferenceKitRepository,
  type ReferenceKitScan,
} from './types.ts';
import {
  countLocalFiles,
  localFileDisplayUrl,
  readLocalDetail,
  toMineRecordView,
  type ToDisplayUrl,
} from './views.ts';

const parallelReads = 64;

/** The real paths of the roots whose interrupted edits have been looked for in this process. */
const recoveredRoots = new Set<string>();
/** Runs the changes of one root one at a time, even if an old repository of the root is still at work. */
const rootChanges = new KeyedMutex();

interface RepositoryOptions {
  root: string;
  download?: DownloadReferenceKitAssets;
  atomicWrite?: typeof writeFileAtomic;
  now?: () => Date;
  toDisplayUrl?: ToDisplayUrl;
  onChanged?: () => void;
  assertActive?: () => void;
  /** Finishes or undoes edits that were interrupted. `first` is set for the first call of a root in this process. */
  recoverEdits?: (root: string, first: boolean) => Promise<void>;
}

/** Holds the kits of one identity, each in a folder of its own that is named like the kit. */
export class ReferenceKitFolderRepository implements ReferenceKitRepository {
  readonly root: string;
  readonly adding = new Map<string, ReferenceKitProgress>();
  readonly atomicWrite: typeof writeFileAtomic;
  readonly assertActive: () => void;
  readonly #options: RepositoryOptions;
  readonly #toDisplayUrl: ToDisplayUrl;
  readonly #ending = new AbortController();

  constructor(options: RepositoryOptions) {
    this.#options = options;
    this.root = path.resolve(options.root);
    this.atomicWrite = options.atomicWrite ?? writeFileAtomic;
    this.assertActive = options.assertActive ?? (() => {});
    this.#toDisplayUrl = options.toDisplayUrl ?? localFileDisplayUrl;
  }

  readonly download: DownloadReferenceKitAssets = (jobs, options = {}) => {
    const { signal = this.#ending.signal } = options;
    const ended = AbortSignal.any([signal, this.#ending.signal]);
    return (this.#options.download ?? downloadReferenceKitAssets)(jobs, {
      ...options,
      signal: ended,
    });
  };

  async scan(): Promise<ReferenceKitScan> {
    this.assertActive();
    return withFailureCode('scan', 'readFailed', async () => {
      const items = (await this.#readRoot()).filter(({ name }) => !name.startsWith('.'));
      const scan: ReferenceKitScan = { entries: [], documents: [], unreadable: [] };
      const found = await mapWithConcurrency(items, parallelReads, async (item) => {
        if (!item.isDirectory()) return undefined;
        return this.#readDocument(item.name).catch((error: unknown) => {
          this.assertActive();
          logFailure(error, 'scan-entry', 'readFailed');
          return undefined;
        });
      });
      this.assertActive();
      for (const [index, item] of items.entries()) {
        const { name } = item;
        const doc = found[index]?.doc;
        scan.entries.push({ name, marketId: doc?.frontmatter.ext.market?.id ?? null });
        if (doc) scan.documents.push(doc);
        else if (item.isDirectory()) scan.unreadable.push({ name, reason: 'read' });
        if (doc?.nameMismatch) {
          const details = { errorName: 'NameMismatch', step: 'scan' };
          log.debug('Reference kit directory name mismatch', details);
        }
      }
      return scan;
    });
  }

  async #readRoot(): Promise<Dirent[]> {
    try {
      return await readdir(this.root, { withFileTypes: true });
    } catch (error) {
      if (errorCode(error) === 'ENOENT') return [];
      throw error;
    }
  }

  async readDocument(name: string): Promise<ReferenceKitEditSource> {
    this.assertActive();
    return withFailureCode('read-document', 'readFailed', async () => {
      const directory = path.resolve(this.root, name);
      const isEntry = path.dirname(directory) === this.root && path.basename(directory) === name;
      if (!isEntry) throw new ReferenceKitDataError('invalidInput');
      if (!(await lstat(directory)).isDirectory()) throw new ReferenceKitDataError('readFailed');
      return this.#readDocument(name);
    });
  }

  /** Reads the document of a folder that is known to be one. */
  async #readDocument(name: string): Promise<ReferenceKitEditSource> {
    const directory = path.join(this.root, name);
    const file = path.join(directory, REFERENCE_KIT_DOCUMENT_FILENAME);
    const bytes = await readRegularFile(file, REFERENCE_KIT_DETAIL_MAX_RESPONSE_BYTES);
    const raw = await decodeText(bytes);
    this.assertActive();
    return { directory, file, raw, doc: readReferenceKitDocument(raw, name) };
  }

  async readReference(name: string): Promise<ReferenceKitReference> {
    this.assertActive();
    assertName(name);
    const directory = await inspectLocalDirectory(this.root, name);
    const limit = REFERENCE_KIT_DETAIL_MAX_RESPONSE_BYTES;
    const bytes = await readLocalFileBytes(directory, REFERENCE_KIT_DOCUMENT_FILENAME, limit);
    const raw = await decodeText(bytes);
    this.assertActive();
    return { directory, raw, doc: readReferenceKitDocument(raw, name) };
  }

  async readDetail(name: string): Promise<ReferenceKitDetailView> {
    return withFailureCode('read-detail', 'readFailed', async () => {
      if (!referenceKitPageCommandSchema.safeParse({ operation: 'mineDetail', name }).success) {
        throw new ReferenceKitDataError('invalidInput');
      }
      const { doc, directory } = await this.readDocument(name);
      const detail = await readLocalDetail(doc, directory, this.#toDisplayUrl);
      this.assertActive();
      return detail;
    });
  }

  async list(): Promise<ReferenceKitList> {
    const adding = Array.from(this.adding, ([marketId, progress]) => ({ marketId, progress }));
    const { documents } = await this.scan();
    const items = documents.map((doc) => {
      const toUrl: ToDisplayUrl = (file) =>
        this.#toDisplayUrl(path.join(this.root, doc.dirName, file));
      return toMineRecordView(doc, toUrl, countLocalFiles(doc));
    });
    const addedAt = (item: { addedAt: string }): number => Date.parse(item.addedAt) || 0;
    items.sort((first, second) => addedAt(second) - addedAt(first));
    // The user should see the kits even if nothing can be cleaned up.
    await this.#prepare().catch((error: unknown) => logFailure(error, 'prepare', 'readFailed'));
    this.assertActive();
    return { items, adding };
  }

  async markUsed(
    name: string,
    { now, isCurrent }: { now?: string; isCurrent?: () => boolean } = {},
  ): Promise<{ ok: true } | { ok: false; code: 'notFound' }> {
    this.#assertWritable();
    return withFailureCode('mark-used', 'saveFailed', async () => {
      assertName(name);
      try {
        await inspectLocalDirectory(this.root);
        return await this.withRoot(async () => {
          const { directory, raw } = await this.readReference(name);
          const text = markReferenceKitDocumentUsed(raw, now ?? this.#now());
          if (isCurrent?.() === false) throw new ReferenceKitDataError('unsupported');
          await this.#write(path.join(directory, REFERENCE_KIT_DOCUMENT_FILENAME), text);
          return { ok: true };
        });
      } catch (error) {
        if (hasErrorCode(error, 'not_found')) return { ok: false, code: 'notFound' };
        throw error;
      }
    });
  }

  async renamePersonal(
    name: string,
    names: { nameDisplay: string; description: string },
  ): Promise<ReferenceKitList> {
    this.#assertWritable();
    return withFailureCode('rename-personal', 'saveFailed', async () => {
      const command = { ...names, operation: 'mineRename', name };
      const { data } = referenceKitPageCommandSchema.safeParse(command);
      if (data?.operation !== 'mineRename') throw new ReferenceKitDataError('invalidInput');
      if (!(await lstat(this.root)).isDirectory()) throw new ReferenceKitDataError('saveFailed');
      await this.#prepare();
      await this.withRoot(async () => {
        const { file, raw, doc } = await this.readDocument(name);
        if (doc.frontmatter.ext.source !== 'personal') {
          throw new ReferenceKitDataError('invalidInput');
        }
        const others = (await this.list()).items.filter(({ id }) => id !== name);
        const isTaken = others.some((other) => {
          const shown = referenceKitDisplayName(other, currentLanguage.get());
          return comparable(shown) === comparable(data.nameDisplay);
        });
        if (isTaken) throw new ReferenceKitDataError('conflict');
        await this.#write(file, renameReferenceKitDocument(raw, data, this.#now()));
        this.#options.onChanged?.();
      });
      return this.list();
    });
  }

  async withEditSource<Result>(
    name: string,
    step: (source: ReferenceKitEditSource) => Promise<Result>,
    onNotFound?: () => Error,
  ): Promise<Result> {
    this.assertActive();
    assertName(name);
    await this.#prepare();
    return this.withRoot(async () => {
      await this.#recoverEdits();
      const reference = await this.readReference(name).catch((error: unknown) => {
        throw (hasErrorCode(error, 'not_found') && onNotFound?.()) || error;
      });
      const file = path.join(reference.directory, REFERENCE_KIT_DOCUMENT_FILENAME);
      return step({ ...reference, file });
    });
  }

  async #recoverEdits(): Promise<void> {
    const { recoverEdits } = this.#options;
    if (!recoverEdits || businessAdmission.isTaskExecutionBlocked()) return;
    const root = await realpath(this.root).catch((error: unknown) => {
      // Reading the kit tells the caller that there is none.
      if (errorCode(error) !== 'ENOENT') throw error;
    });
    if (!root) return;
    await recoverEdits(root, !recoveredRoots.has(root));
    recoveredRoots.add(root);
  }

  async withEditStaging<Result>(step: (directory: string) => Promise<Result>): Promise<Result> {
    this.#assertWritable();
    await withFailureCode('prepare', 'saveFailed', () => this.#prepare());
    const directory = await allocateStaging(this.root);
    try {
      return await step(directory);
    } finally {
      await removeStaging(directory);
    }
  }

  async withPublication<Result>(
    step: (root: string, allocate: AllocateStaging) => Promise<Result>,
    check: () => void = () => {},
  ): Promise<Result> {
    this.#assertWritable();
    check();
    await withFailureCode('prepare', 'saveFailed', () => this.#prepare());
    check();
    return this.withRoot(async () => {
      this.assertActive();
      check();
      let isAllocated = false;
      let staging: string | undefined;
      const allocate: AllocateStaging = async () => {
        this.assertActive();
        if (isAllocated) throw new Error('staging already prepared');
        isAllocated = true;
        check();
        staging = await allocateStaging(this.root);
        return staging;
      };
      try {
        const result = await step(this.root, allocate);
        this.#options.onChanged?.();
        return result;
      } finally {
        if (staging) await removeStaging(staging);
      }
    });
  }

  /** Runs a change while no other one of the root runs. Must not be called within another. */
  withRoot<Result>(change: () => Promise<Result>): Promise<Result> {
    // A migration waits for the change before it moves the kits.
    const admitted = (): Promise<Result> => rootChanges.run(this.root, change);
    return businessAdmission.run(admitted, 'profile.reference-kits');
  }

  announceChange(): void {
    this.#options.onChanged?.();
  }

  cleanupStaleStaging(): Promise<void> {
    const now = Date.parse(this.#now());
    return removeStaleStaging(this.root, { now, assertActive: this.assertActive });
  }

  async listMemoryDocuments(): Promise<ReferenceKitDocument[]> {
    return (await this.scan()).documents;
  }

  async scanMemoryDocuments() {
    const { documents, unreadable } = await this.scan();
    const unreadableNames = unreadable.map(({ name }) => name);
    const presentNames = [...documents.map(({ dirName }) => dirName), ...unreadableNames];
    return { documents, presentNames, unreadable: unreadableNames };
  }

  /** Ends the downloads. The repository's other work ends by itself, because its identity is gone. */
  dispose(): void {
    this.#ending.abort();
    this.adding.clear();
  }

  #prepare(): Promise<void> {
    return this.cleanupStaleStaging();
  }

  #assertWritable(): void {
    this.assertActive();
    businessAdmission.assertAvailable();
  }

  #write(file: string, text: string): Promise<void> {
    return this.atomicWrite(file, text, { beforePublish: () => this.#assertWritable() });
  }

  #now(): string {
    return (this.#options.now?.() ?? new Date()).toISOString();
  }
}

function assertName(name: string): void {
  if (!referenceKitNameSchema.safeParse(name).success) {
    throw new ReferenceKitDataError('invalidInput');
  }
}

/** Two names that differ only in case or width look the same to users. */
function comparable(name: string): string {
  return name.normalize('NFKC').trim().toLowerCase();
}
