import { lstatSync } from 'node:fs';
import path from 'node:path';
import type { Lease } from '#main/lib/system/lease.ts';
import { parseJson } from '#shared/json.ts';
import type { CloudRecord } from '#shared/memory/cloud-records.ts';
import type { CloudMemoryClient } from '../client/cloud-memory-client.ts';
import { CloudMemoryError, CloudMemoryMigrationIssue, isOutcomeUnknown } from '../errors.ts';
import {
  type ArchiveManifest,
  clearMigrationArchive,
  frozenInputSchema,
  hasMigrationArchive,
  readMigrationArchive,
  writeMigrationArchive,
} from './archive.ts';
import {
  type LocalEntry,
  type MigrationInput,
  migrationDigest,
  personaFile,
  readMigrationInput,
  readSource,
  withoutByteOrderMark,
} from './local-source.ts';
import { findRecord, matches } from './match-records.ts';
import {
  type MigrationChoice,
  migrationChoiceSchema,
  type MigrationJournal,
  parseJournal,
  readStateFile,
  removeStateFile,
  writeStateFile,
} from './state-files.ts';
import type { MigrationWriter } from './write-entries.ts';

interface Options {
  client: Pick<CloudMemoryClient, 'readPersonaConfig' | 'savePersonaConfig'>;
  /** The account's directory. */
  stateDirectory: string;
  /** The agent's local awareness directory. */
  sourceDirectory: string;
  /** The directories that an archive may come from, by default the source directory. */
  allowedArchiveSources?: readonly string[];
  /** False while it is unknown whether the local memory belongs to the account. */
  isOwnershipConfirmed?: boolean;
  lease: Lease;
  writer: MigrationWriter;
  /** Stops writes to the local files until the returned function is called. */
  closeSource: () => () => void;
}

const inputFile = 'migration-input.json';
const ioErrorCodes = new Set(['EACCES', 'EPERM', 'EBUSY', 'ENOSPC', 'EIO', 'ENOENT']);

/** Moves an agent's local memory to the cloud, once. It can be killed at any time and then goes on where it was. */
export class CloudMemoryLocalMigration {
  journal: MigrationJournal = { records: {}, complete: false };
  loadError: unknown;
  archivePresent = false;
  archive: ArchiveManifest | undefined;
  choice: MigrationChoice | undefined;
  readonly #options: Options;
  #isPersisted = false;
  #isInputFixed = false;
  #running: Promise<void> | undefined;

  constructor(options: Options) {
    this.#options = options;
  }

  get complete(): boolean {
    return this.journal.complete;
  }

  get requiresOwnershipConfirmation(): boolean {
    return this.#options.isOwnershipConfirmed === false;
  }

  /** Reads how far an earlier run came. What is wrong with it is kept in `loadError`. */
  async loadState(): Promise<void> {
    const { stateDirectory, sourceDirectory } = this.#options;
    this.loadError = undefined;
    try {
      await this.#loadJournal();
    } catch (error) {
      this.loadError = error;
    }
    try {
      this.choice = migrationChoiceSchema.safeParse(
        parseJson((await this.read('migration-choice.json')) ?? ''),
      ).data;
      this.archivePresent = true;
      this.archivePresent = await hasMigrationArchive(stateDirectory);
      const sources = this.#options.allowedArchiveSources ?? [sourceDirectory];
      this.archive = await readMigrationArchive(stateDirectory, sources);
      if (!this.archive) return;
      this.journal.complete = true;
      if (this.archive.outcome === 'cloud-selected') this.journal.resolution = 'cloud';
      this.loadError = undefined;
    } catch (error) {
      this.loadError = error;
    }
  }

  /** Moves what is not in the cloud yet. A call during a run joins it. */
  run(): Promise<void> {
    this.#running ??= this.#run().finally(() => (this.#running = undefined));
    return this.#running;
  }

  /** Returns the frozen input, or the current files while nothing has been sent. */
  async migrationSource(): Promise<MigrationInput> {
    const sourceDirectory = path.resolve(this.#options.sourceDirectory);
    const text = await this.read(inputFile);
    if (text === undefined) {
      if (this.journal.inputHash) throw new CloudMemoryMigrationIssue('missing_migration_input');
      return readMigrationInput(sourceDirectory);
    }
    const input = frozenInputSchema.safeParse(parseJson(text)).data;
    const isValid =
      input?.sourceDirectory === sourceDirectory &&
      migrationDigest(input.source) === input.checksum &&
      (!this.journal.inputHash || this.journal.inputHash === input.checksum);
    if (!isValid) throw new CloudMemoryMigrationIssue('invalid_migration_input');
    this.journal.inputHash = input.checksum;
    await this.save();
    this.#isInputFixed = true;
    return input.source;
  }

  async setChoice(choice: MigrationChoice): Promise<void> {
    await this.write('migration-choice.json', choice);
    this.choice = choice;
  }

  save(): Promise<void> {
    return this.write('migration.json', this.journal);
  }

  read(name: string): Promise<string | undefined> {
    return readStateFile(this.#options.stateDirectory, name);
  }

  async write(name: string, value: unknown): Promise<void> {
    const { stateDirectory, lease } = this.#options;
    await writeStateFile(stateDirectory, name, value, lease);
    if (name === 'migration.json') this.#isPersisted = true;
  }

  matches(local: LocalEntry, remote: CloudRecord): boolean {
    return matches(local, remote);
  }

  find(local: LocalEntry, remoteRecords: readonly CloudRecord[]): CloudRecord | undefined {
    return findRecord(local, remoteRecords, this.journal.records[local.metadata.source_key]);
  }

  /** Moves the persona. One that the cloud has already wins. Returns false if the service keeps none. */
  async migrateConfiguredPersona(sourceToken: string, content: string): Promise<boolean> {
    const { client } = this.#options;
    const config = await client.readPersonaConfig();
    if (!config) return false;
    if (config.settings.persona.initialized) return true;
    try {
      await client.savePersonaConfig(config.config_version, content, undefined, () =>
        this.assertSource(sourceToken),
      );
    } catch (error) {
      if (!isOutcomeUnknown(error, [412, 502, 503, 504])) throw error;
      const stored = await client.readPersonaConfig();
      if (!stored?.settings.persona.initialized) throw error;
    }
    return true;
  }

  /** Removes from the cloud what an unfinished move has written there. The next one begins anew. */
  async undo(): Promise<void> {
    if (this.complete || (await this.read(inputFile)) === undefined) return;
    const source = await this.migrationSource().catch((error: unknown) => {
      // A damaged input no longer says what was written.
      if (!(error instanceof CloudMemoryMigrationIssue)) throw error;
    });
    if (source) await this.#options.writer.removeWritten(this, source);
    this.journal = { records: {}, complete: false, keySeed: this.journal.keySeed };
    await this.save();
    await removeStateFile(this.#options.stateDirectory, inputFile);
  }

  /** Throws once the user has decided to leave the memory on this device. */
  assertWanted(): void {
    if (this.choice?.state === 'skipped') {
      throw new CloudMemoryError('MIGRATION_CANCELLED', { status: 409 });
    }
  }

  /** Throws if the local persona has changed since the token was taken. */
  assertSource(sourceToken: string): void {
    if (this.#personaToken() !== sourceToken) throw new CloudMemoryMigrationIssue('source_changed');
  }

  async #run(): Promise<void> {
    if (this.complete) return;
    this.#isInputFixed = false;
    try {
      await this.loadState();
      if (this.loadError) throw this.loadError;
      if (this.complete) return;
      if (!this.#isPersisted) await this.save();
      await this.#migrate();
    } catch (error) {
      throw isSystemError(error)
        ? new CloudMemoryError('MIGRATION_ARCHIVE_IO', { status: 503 })
        : error;
    }
  }

  async #migrate(): Promise<void> {
    const { writer, sourceDirectory, stateDirectory, lease, closeSource } = this.#options;
    const isCloudSelected = this.choice?.useCloud === true;
    if (isCloudSelected) await this.undo();
    const source = await this.migrationSource();
    if (!isCloudSelected) {
      const current = await readMigrationInput(sourceDirectory);
      if (!this.#isInputFixed) await this.#freeze(source);
      const token = this.#personaToken();
      const persona = (await readSource(sourceDirectory, personaFile))?.text;
      if (source.files[personaFile] && persona) await this.migrateConfiguredPersona(token, persona);
      await writer.writeMissing(this, source, current);
    }
    const reopenSource = closeSource();
    try {
      // The agents went on writing local files in the meantime.
      const latest = await readMigrationInput(sourceDirectory);
      if (!isCloudSelected) {
        await writer.writeLater(this, source, latest);
        await this.#migrateLaterPersona(source.files[personaFile], latest.files[personaFile]);
      }
      await writer.finish();
      this.assertWanted();
      const origin = {
        sourceDirectory: path.resolve(sourceDirectory),
        outcome: isCloudSelected ? 'cloud-selected' : 'migrated',
      } as const;
      this.archive = await writeMigrationArchive(stateDirectory, latest, origin, lease);
    } catch (error) {
      reopenSource();
      throw error;
    }
    this.archivePresent = true;
    this.journal.complete = true;
    if (isCloudSelected) this.journal.resolution = 'cloud';
    await this.save();
    await removeStateFile(stateDirectory, inputFile);
  }

  /** Deletes the memory in the archive. Its persona stays, and so does the fact that the move is over. */
  async clearArchive(): Promise<void> {
    const { stateDirectory, lease } = this.#options;
    if (this.complete) await removeStateFile(stateDirectory, inputFile);
    if (!this.archive) return;
    this.archive = await clearMigrationArchive(stateDirectory, this.archive, lease);
  }

  /** Repeats a change of the persona since the move began. A persona that another device has written wins. */
  async #migrateLaterPersona(earlier = '', later = earlier): Promise<void> {
    if (later === earlier) return;
    const { client } = this.#options;
    const config = await client.readPersonaConfig();
    if (!config) return;
    const { initialized, content } = config.settings.persona;
    if (initialized && content !== withoutByteOrderMark(earlier)) return;
    await client.savePersonaConfig(config.config_version, withoutByteOrderMark(later));
  }

  async #freeze(source: MigrationInput): Promise<void> {
    const sourceDirectory = path.resolve(this.#options.sourceDirectory);
    const checksum = migrationDigest(source);
    await this.write(inputFile, { sourceDirectory, checksum, source });
    this.journal.inputHash = checksum;
    await this.save();
    this.#isInputFixed = true;
  }

  async #loadJournal(): Promise<void> {
    const text = await this.read('migration.json');
    if (text !== undefined) {
      this.journal = parseJournal(text);
      this.#isPersisted = true;
      return;
    }
    // A frozen input is only ever written after the journal.
    if (this.#isPersisted || (await this.read(inputFile)) !== undefined) {
      throw new CloudMemoryMigrationIssue('missing_migration_journal');
    }
  }

  #personaToken(): string {
    const file = path.join(this.#options.sourceDirectory, personaFile);
    const stats = lstatSync(file, { throwIfNoEntry: false });
    return stats ? `${stats.ino}:${stats.size}:${stats.mtimeMs}` : '';
  }
}

function isSystemError(error: unknown): boolean {
  if (!(error instanceof Error)) return false;
  const { errno, code } = error as NodeJS.ErrnoException;
  return typeof errno === 'number' || ioErrorCodes.has(code ?? '');
}
