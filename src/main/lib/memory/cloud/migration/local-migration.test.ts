import { existsSync, mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it, vi } from 'vitest';
import { Lease } from '#main/lib/system/lease.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { writeMigrationArchive } from './archive.ts';
import { CloudMemoryLocalMigration } from './local-migration.ts';
import { migrationDigest } from './local-source.ts';
import type { MigrationWriter } from './write-entries.ts';

const journal = { records: {}, complete: false };
const source = { files: { 'MEMORY.md': 'Has a cat' } };

function createMigration() {
  const parent = temporaryDirectory();
  const [stateDirectory, sourceDirectory] = [path.join(parent, 'state'), temporaryDirectory()];
  const writer = {
    writeMissing: vi.fn<MigrationWriter['writeMissing']>(async () => {}),
    writeLater: async () => {},
    removeWritten: async () => {},
    finish: async () => {},
  };
  const options = {
    client: { readPersonaConfig: async () => undefined, savePersonaConfig: vi.fn<never>() },
    stateDirectory,
    sourceDirectory,
    lease: new Lease(),
    writer,
    closeSource: () => () => {},
  };
  const store = (name: string, value: unknown): void => {
    mkdirSync(stateDirectory, { recursive: true });
    writeFileSync(path.join(stateDirectory, name), JSON.stringify(value));
  };
  const storeInput = (checksum: string): void =>
    store('migration-input.json', { sourceDirectory, checksum, source });
  const migration = new CloudMemoryLocalMigration(options);
  return { migration, writer, parent, stateDirectory, sourceDirectory, store, storeInput };
}

type Setup = ReturnType<typeof createMigration>;

it.each<[string, (setup: Setup) => void]>([
  ['invalid_journal', ({ store }) => store('migration.json', { records: 1 })],
  ['missing_migration_journal', ({ storeInput }) => storeInput(migrationDigest(source))],
  [
    'missing_migration_input',
    ({ store }) => store('migration.json', { ...journal, inputHash: 'a' }),
  ],
  [
    'invalid_migration_input',
    ({ store, storeInput }) => {
      store('migration.json', journal);
      storeInput('changed');
    },
  ],
  ['unsafe_journal', ({ parent, stateDirectory }) => symlinkSync(parent, stateDirectory)],
])('stops with the conflict "%s" and writes nothing', async (reason, damage) => {
  const setup = createMigration();
  damage(setup);
  await expect(setup.migration.run()).rejects.toMatchObject({ kind: 'conflict', reason });
  expect(setup.writer.writeMissing).not.toHaveBeenCalled();
});

it('is over once the archive exists, whatever the journal says', async () => {
  const { migration, store, stateDirectory, sourceDirectory } = createMigration();
  store('migration.json', 'damaged');
  const origin = { sourceDirectory, outcome: 'cloud-selected' } as const;
  await writeMigrationArchive(stateDirectory, source, origin, new Lease());
  await migration.loadState();
  expect(migration).toMatchObject({ complete: true, loadError: undefined });
  expect(migration.journal.resolution).toBe('cloud');
});

it('goes on after the disk was full, and runs once at a time', async () => {
  const { migration, writer, stateDirectory, sourceDirectory } = createMigration();
  writeFileSync(path.join(sourceDirectory, 'MEMORY.md'), 'Has a cat');
  writer.writeMissing.mockRejectedValueOnce(
    Object.assign(new Error('no space'), { code: 'ENOSPC', errno: -28 }),
  );
  const run = migration.run();
  expect(migration.run()).toBe(run);
  await expect(run).rejects.toMatchObject({ code: 'MIGRATION_ARCHIVE_IO', status: 503 });
  expect(migration.complete).toBe(false);
  await migration.run();
  expect(migration.complete).toBe(true);
  expect(existsSync(path.join(stateDirectory, 'migration-input.json'))).toBe(false);
});
