import { randomUUID } from 'node:crypto';
import * as z from 'zod';
import { type CloudRecord, cloudRecordSchema } from '#shared/memory/cloud-records.ts';
import { CloudMemoryMigrationIssue } from '../errors.ts';
import type { CloudMemoryService } from '../service/cloud-memory-service.ts';
import { createEditorStep } from '../service/editor-writes.ts';
import {
  type LocalEntry,
  type MigrationInput,
  migrationDigest,
  toLocalEntries,
} from './local-source.ts';
import type { CloudMemoryLocalMigration } from './local-migration.ts';

export interface MigrationWriter {
  /** Writes the entries of `source` that the cloud does not have, unless `current` has lost them since. */
  writeMissing(
    migration: CloudMemoryLocalMigration,
    source: MigrationInput,
    current: MigrationInput,
  ): Promise<void>;
  /** Repeats in the cloud what was changed in the local files since `source` was read. */
  writeLater(
    migration: CloudMemoryLocalMigration,
    source: MigrationInput,
    latest: MigrationInput,
  ): Promise<void>;
  /** Removes what was written of `source`, so that the move can begin anew. */
  removeWritten(migration: CloudMemoryLocalMigration, source: MigrationInput): Promise<void>;
  /** Reads the result, so that there is memory to work with as soon as the local files are out of use. */
  finish(): Promise<unknown>;
}

/** Returns the keys of the entries that say something new. */
export type SelectEntries = (
  entries: readonly LocalEntry[],
  core: readonly CloudRecord[],
) => Promise<string[]>;

const entriesPerSave = 25;
const entriesPerPlan = 256;

/** Writes local entries to the cloud, each exactly once. */
export class CloudMigrationWriter implements MigrationWriter {
  readonly #service: CloudMemoryService;
  readonly #selectEntries: SelectEntries;

  constructor(service: CloudMemoryService, selectEntries: SelectEntries) {
    this.#service = service;
    this.#selectEntries = selectEntries;
  }

  finish(): Promise<unknown> {
    return this.#service.refresh(true);
  }

  async removeWritten(migration: CloudMemoryLocalMigration, source: MigrationInput): Promise<void> {
    await this.#service.recoverReflection(() => {});
    const shared = new Set(migration.journal.shared);
    await this.#removeEntries(
      migration,
      toLocalEntries(source).filter(({ metadata }) => !shared.has(metadata.source_key)),
      await this.#listAll(),
    );
    await this.#service.forgetOperations();
    await this.#service.refresh(true);
  }

  async writeMissing(
    migration: CloudMemoryLocalMigration,
    source: MigrationInput,
    current: MigrationInput,
  ): Promise<void> {
    await this.#service.recoverReflection(() => {});
    const remote = await this.#listAll();
    // An earlier run may have removed the others from the cloud already.
    const missing = findShared(toLocalEntries(source), toLocalEntries(current)).filter((entry) => {
      const record = migration.find(entry, remote);
      if (record) migration.journal.records[entry.metadata.source_key] = record.id;
      return !record;
    });
    migration.journal.shared ??= Object.keys(migration.journal.records);
    await migration.save();
    const isCore = ({ scope }: { scope: string }): boolean =>
      scope === 'memory' || scope === 'user';
    const written = new Set(Object.values(migration.journal.records));
    const core = remote.filter((record) => isCore(record) && !written.has(record.id));
    const isMerge = core.length > 0 || migration.journal.corePending !== undefined;
    const missingCore = missing.filter(isCore);
    if (isMerge && missingCore.length > 0) await this.#merge(migration, missingCore, core);
    const others = missing.filter((entry) => !isCore(entry));
    await this.#writeEach(migration, isMerge ? others : missing);
  }

  async writeLater(
    migration: CloudMemoryLocalMigration,
    source: MigrationInput,
    latest: MigrationInput,
  ): Promise<void> {
    const [before, after] = [toLocalEntries(source), toLocalEntries(latest)];
    const kept = new Set(findShared(before, after));
    const removed = before.filter((entry) => !kept.has(entry));
    const same = new Set(findShared(after, before));
    const added = after.filter((entry) => !same.has(entry));
    if (added.length === 0 && removed.length === 0) return;
    const remote = await this.#listAll();
    await this.#removeEntries(migration, removed, remote);
    const isKnown = ({ scope, memory }: LocalEntry): boolean =>
      remote.some((record) => record.scope === scope && record.memory === memory);
    await this.#writeEach(
      migration,
      added.filter((entry) => !isKnown(entry)),
    );
  }

  async #writeEach(
    migration: CloudMemoryLocalMigration,
    entries: readonly LocalEntry[],
  ): Promise<void> {
    for (const [index, entry] of entries.entries()) {
      migration.assertWanted();
      const key = `migrate_${keyOf(migration, [entry.metadata.source_key, entry.memory])}`;
      const answer = await this.#service.writeEditorStep(createEditorStep(undefined, entry, key));
      const { id } = cloudRecordSchema.parse(answer);
      migration.journal.records[entry.metadata.source_key] = id;
      // An entry that is not in the journal yet is recognised by its key.
      if (index % entriesPerSave === entriesPerSave - 1) await migration.save();
    }
    await migration.save();
  }

  /** Merges the entries into a core that was not empty. What the user has in both places is kept once. */
  async #merge(
    migration: CloudMemoryLocalMigration,
    entries: readonly LocalEntry[],
    core: readonly CloudRecord[],
  ): Promise<void> {
    const digest = migrationDigest(migration.journal.inputHash ?? '');
    if (migration.journal.corePending?.digest !== digest) {
      const input = await this.#selectEntries(entries, core);
      migration.journal.corePending = { digest, input };
      await migration.save();
    }
    const selected = new Set(z.array(z.string()).parse(migration.journal.corePending.input));
    const chosen = entries.filter(({ metadata }) => selected.has(metadata.source_key));
    for (let start = 0; start < chosen.length; start += entriesPerPlan) {
      const step = chosen.slice(start, start + entriesPerPlan);
      assertNotImported(this.#service, step);
      const { coreETag, datasetId } = await this.#service.reflectionSnapshot();
      const sources = step.map(({ metadata }) => metadata.source_key);
      const plan = {
        changes: step.map((entry) => ({ ...entry, action: 'add' as const })),
        migration_sources: sources,
        datasetId,
        coreETag,
      };
      const key = keyOf(migration, [sources, coreETag]);
      await this.#service.rearmRejectedMigration(plan, key);
      await this.#service.commitReflection(plan, key);
    }
  }

  async #removeEntries(
    migration: CloudMemoryLocalMigration,
    entries: readonly LocalEntry[],
    remote: readonly CloudRecord[],
  ): Promise<void> {
    const { journal } = migration;
    const outdated = entries.flatMap(({ memory, metadata: { source_key: key } }) => {
      // Merged entries are not in the journal.
      const isSame = (record: CloudRecord): boolean =>
        record.id === journal.records[key] ||
        (record.metadata.source_key === key && record.memory === memory);
      return remote.find(isSame) ?? [];
    });
    for (const { metadata } of entries) delete journal.records[metadata.source_key];
    journal.keySeed = randomUUID();
    await migration.save();
    for (const record of outdated) {
      await this.#service.writeEditorStep(createEditorStep(record, undefined));
    }
  }

  #listAll(): Promise<CloudRecord[]> {
    const { client, lifetime } = this.#service;
    return client.list({}, true, lifetime);
  }
}

/** Returns a key that is the same each time while a write may have to be repeated. */
function keyOf({ journal }: CloudMemoryLocalMigration, parts: readonly unknown[]): string {
  return migrationDigest([journal.inputHash, journal.keySeed ?? '', ...parts]);
}

/** Returns the entries that `others` have too, with the same text. */
function findShared(entries: readonly LocalEntry[], others: readonly LocalEntry[]): LocalEntry[] {
  const idOf = ({ memory, metadata }: LocalEntry): string => `${metadata.source_key}\n${memory}`;
  const known = new Set(others.map(idOf));
  return entries.filter((entry) => known.has(idOf(entry)));
}

/** An entry that was imported once and is missing now was removed by the user. */
function assertNotImported(service: CloudMemoryService, entries: readonly LocalEntry[]): void {
  const keys = new Set(entries.map(({ metadata }) => metadata.source_key));
  const earlier = service.store.findReflection(
    ({ reflection, result }) =>
      (!result || result.success) &&
      reflection.plan.json.migration_sources?.some((key) => keys.has(key)) === true,
  );
  if (earlier) throw new CloudMemoryMigrationIssue('migration_progress_mismatch');
}
