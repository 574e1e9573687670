import { readFile, rm } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { Lease } from '#main/lib/system/lease.ts';
import { parseJson } from '#shared/json.ts';
import { type CloudSnapshot, cloudSnapshotSchema } from '../client/snapshot.ts';
import { ReplicaPathError } from '../errors.ts';
import { ensureDirectory, isSoleFile, statIfExists } from './account-root.ts';
import {
  type CloudOperation,
  type CloudOperations,
  operationsSchema,
  pruneOperations,
} from './operations.ts';
import { projectRolloutLocalMemory, writeProjectedFiles } from './projected-files.ts';

interface Options {
  /** The account's directory below ".cloud-memory" in the awareness directory. */
  root: string;
  awarenessDir: string;
  lease: Lease;
  /** Throws as the lease does, and also while the account is being confirmed. */
  assertConfirmed?: () => void;
}

const dirtySchema = z.object({ generation: z.int().positive() });
const snapshotFile = 'snapshot.json';

const log = createCategoryLogger('CloudMemory');

/** Keeps an account's copy of its cloud memory on disk, and the journal of what was sent. */
export class CloudMemorySnapshotStore {
  readonly root: string;
  readonly awarenessDir: string;
  /** Holds the memory files of the copy. */
  readonly files: string;
  /** Counts the writes that the copy may not have yet. */
  dirty = 0;
  operations: CloudOperations = {};
  readonly #lease: Lease;
  readonly #assertConfirmed: () => void;
  #snapshot: CloudSnapshot | undefined;
  #isDirty = false;

  constructor({ root, awarenessDir, lease, assertConfirmed }: Options) {
    this.root = root;
    this.files = path.join(root, 'files');
    this.#assertConfirmed = assertConfirmed ?? lease.assertCurrent;
    this.awarenessDir = awarenessDir;
    this.#lease = lease;
  }

  /** Reads what an earlier run has stored. A damaged copy is read from the service again. */
  async load(): Promise<void> {
    const journal = await this.#read('operations.json');
    if (journal !== undefined) {
      const { data: operations } = operationsSchema.safeParse(parseJson(journal));
      // The memory is worth more than the journal, which only keeps requests from being sent twice.
      if (!operations) log.error('The journal of the cloud memory is damaged');
      this.operations = operations ?? {};
    }
    const marker = await this.#read('sync-dirty.json');
    if (marker !== undefined) {
      this.dirty = dirtySchema.safeParse(parseJson(marker)).data?.generation ?? 1;
      this.#isDirty = true;
    }
    if ((await this.#read('CURRENT')) === undefined) return;
    const text = await this.#read(snapshotFile);
    const snapshot = cloudSnapshotSchema.safeParse(parseJson(text ?? '')).data;
    if (!snapshot) return;
    // An earlier run may have ended before all files were written.
    await this.#writeFiles(projectRolloutLocalMemory(snapshot));
    this.#snapshot = snapshot;
  }

  snapshot(): CloudSnapshot | undefined {
    return this.#snapshot;
  }

  /** Returns whether there is a complete copy to read from. */
  healthy(): boolean {
    return this.#snapshot !== undefined;
  }

  /** Returns the directory with the memory files. Throws while it is unknown whose they are. */
  directory(): string {
    this.#assertConfirmed();
    return this.files;
  }

  operation(key: string): CloudOperation | undefined {
    return this.operations[key];
  }

  findReflection(
    predicate: (operation: CloudOperation) => boolean,
  ): { key: string; operation: CloudOperation } | undefined {
    const found = Object.entries(this.operations).find(([, operation]) => predicate(operation));
    return found && { key: found[0], operation: found[1] };
  }

  hasDirty(): boolean {
    return this.#isDirty;
  }

  /** Replaces the copy. Whoever reads the files meanwhile sees each of them either old or new. */
  async saveSnapshot(snapshot: CloudSnapshot): Promise<void> {
    if (snapshot === this.#snapshot) return;
    const files = projectRolloutLocalMemory(snapshot);
    await this.ensureRoot();
    await this.#write(snapshotFile, JSON.stringify(snapshot));
    await this.#writeFiles(files);
    if (!this.#snapshot) await this.#write('CURRENT', snapshotFile);
    this.#snapshot = snapshot;
  }

  /** Notes that the service may have more than this copy, also for the next run. */
  async markDirty(): Promise<void> {
    const generation = this.dirty + 1;
    if (generation > Number.MAX_SAFE_INTEGER) {
      throw new Error('Cloud memory dirty generation overflow');
    }
    await this.ensureRoot();
    await this.#read('sync-dirty.json');
    await this.#write('sync-dirty.json', JSON.stringify({ generation }));
    this.dirty = generation;
    this.#isDirty = true;
  }

  /** Removes the note, unless something was written since the generation. */
  async clearDirty(generation: number): Promise<void> {
    if (!this.#isDirty || generation !== this.dirty) return;
    this.#isDirty = false;
    await rm(path.join(this.root, 'sync-dirty.json'), { force: true });
  }

  async saveOperation(key: string, operation: CloudOperation): Promise<void> {
    const operations = pruneOperations({ ...this.operations, [key]: operation });
    await this.ensureRoot();
    await this.#write('operations.json', JSON.stringify(operations));
    this.operations = operations;
  }

  /** Forgets what was sent, with the texts in it. */
  async clearOperations(): Promise<void> {
    await rm(path.join(this.root, 'operations.json'), { force: true });
    this.operations = {};
  }

  async ensureRoot(): Promise<void> {
    for (const directory of [this.awarenessDir, path.dirname(this.root), this.root]) {
      await ensureDirectory(directory);
    }
  }

  #writeFiles(files: ReadonlyMap<string, string>): Promise<void> {
    return writeProjectedFiles(this.files, files, this.#lease);
  }

  async #read(name: string): Promise<string | undefined> {
    const file = path.join(this.root, name);
    const stats = await statIfExists(file);
    if (!stats) return undefined;
    if (!isSoleFile(stats)) throw new ReplicaPathError('Invalid cloud memory file');
    return readFile(file, 'utf8');
  }

  #write(name: string, text: string): Promise<void> {
    return this.#lease.writeFile(path.join(this.root, name), text);
  }
}
