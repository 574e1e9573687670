import { randomUUID } from 'node:crypto';
import { readdirSync } from 'node:fs';
import { opendir, rm } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import {
  assertClaimPhysicalDirectoryAsync,
  readClaimPhysicalStat,
} from '#main/lib/system/claim-files/regular-file.ts';
import { SELECTIVE_MIGRATION_PARAM_KEYS } from '#shared/tracking-events/selective-migration.ts';
import { readJsonAsync, readJsonSync, writeJsonAsync, writeJsonSync } from './telemetry-files.ts';

const valueSchema = z.union([z.string().max(256), z.number(), z.boolean(), z.null()]);
const factSchema = z.record(z.string(), valueSchema);
const markerSchema = z.int().min(0);
const idSchema = z.guid();

/** One migration event. It holds only scalar values under allowed keys, and no paths or user content. */
export type SelectiveMigrationFact = Readonly<z.infer<typeof factSchema>>;

type Fields = Readonly<Record<string, unknown>>;

const allowedKeys: ReadonlySet<string> = new Set(SELECTIVE_MIGRATION_PARAM_KEYS);
const maxFactBytes = 32_768;
const maxMarkerBytes = 64;

/** The fact files that any store of this process is recording at the moment. */
const filesInProgress = new Set<string>();

/**
 * Keeps migration facts on disk until they are delivered: one file per fact, and one marker file per delivery
 * channel. A migration must not depend on telemetry, so failures give an empty result instead of an error.
 */
export class SelectiveMigrationTelemetryStore {
  readonly #directory: string;

  constructor(userData: string) {
    this.#directory = path.join(userData, 'diagnostics', 'migration-telemetry');
  }

  /** Returns the file of a fact or marker. Throws if `id` is not a UUID. */
  path(id: string, suffix: 'json' | 'node' | 'web' = 'json'): string {
    return path.join(this.#directory, `${idSchema.parse(id)}.${suffix}`);
  }

  /** Stores a fact and returns it. If its id is already stored, returns the stored fact instead. */
  record(fields: Fields): SelectiveMigrationFact | null {
    return orNull(() => {
      const { id, file } = this.#locate(fields);
      if (filesInProgress.has(file)) return null;
      const stored = this.read(id);
      if (stored) return stored;
      const fact = createFact(id, fields);
      writeJsonSync(file, fact);
      return fact;
    });
  }

  recordAsync(fields: Fields): Promise<SelectiveMigrationFact | null> {
    return orNullAsync(async () => {
      const { id, file } = this.#locate(fields);
      if (filesInProgress.has(file)) return null;
      filesInProgress.add(file);
      try {
        const stored = await this.readAsync(id);
        if (stored) return stored;
        const fact = createFact(id, fields);
        await writeJsonAsync(file, fact);
        return fact;
      } finally {
        filesInProgress.delete(file);
      }
    });
  }

  read(id: string): SelectiveMigrationFact | null {
    return orNull(() => parseFact(id, readJsonSync(this.path(id), maxFactBytes)));
  }

  readAsync(id: string): Promise<SelectiveMigrationFact | null> {
    return orNullAsync(async () => parseFact(id, await readJsonAsync(this.path(id), maxFactBytes)));
  }

  /** Returns all readable facts, oldest first. */
  events(): SelectiveMigrationFact[] {
    const names = orNull(() => readdirSync(this.#directory)) ?? [];
    return names
      .flatMap((name) => eventIdOf(name) ?? [])
      .map((id) => this.read(id))
      .filter((fact) => fact !== null)
      .toSorted((a, b) => Number(a.event_time) - Number(b.event_time));
  }

  async *eventIds(): AsyncGenerator<string> {
    try {
      await assertClaimPhysicalDirectoryAsync(this.#directory, () => {});
      for await (const { name } of await opendir(this.#directory)) {
        const id = eventIdOf(name);
        if (id) yield id;
      }
    } catch {
      // A missing or unsafe directory has no facts to deliver.
    }
  }

  /** Yields the readable facts in directory order. */
  async *eventsAsync(): AsyncGenerator<SelectiveMigrationFact> {
    for await (const id of this.eventIds()) {
      const fact = await this.readAsync(id);
      if (fact) yield fact;
    }
  }

  /** Returns the time at which the fact was submitted on the web or the main-process channel, or null. */
  submitted(id: string, web: boolean): number | null {
    return orNull(() => markerSchema.parse(readJsonSync(this.#marker(id, web), maxMarkerBytes)));
  }

  submittedAsync(id: string, web: boolean): Promise<number | null> {
    return orNullAsync(async () =>
      markerSchema.parse(await readJsonAsync(this.#marker(id, web), maxMarkerBytes)),
    );
  }

  markSubmitted(id: string, web: boolean, at: number): void {
    orNull(() => writeJsonSync(this.#marker(id, web), markerSchema.parse(at)));
  }

  /** Returns whether the marker was written. */
  async markSubmittedAsync(id: string, web: boolean, at: number): Promise<boolean> {
    const write = () => writeJsonAsync(this.#marker(id, web), markerSchema.parse(at));
    return (await orNullAsync(write)) !== null;
  }

  /** Removes a fact and then its markers. */
  async removeAsync(id: string): Promise<void> {
    await orNullAsync(async () => {
      for (const suffix of ['json', 'node', 'web'] as const) {
        await rm(this.path(id, suffix), { force: true });
      }
    });
  }

  /** Returns a text that changes whenever a fact or marker is written. */
  directoryRevision(): Promise<string | null> {
    return orNullAsync(async () => {
      await assertClaimPhysicalDirectoryAsync(this.#directory, () => {});
      const stats = await readClaimPhysicalStat(this.#directory, () => {}, 'bigint');
      return [stats.dev, stats.ino, stats.mtimeNs, stats.ctimeNs].join(':');
    });
  }

  #locate(fields: Fields): { id: string; file: string } {
    const id = idSchema.parse(fields.migration_event_id ?? randomUUID());
    return { id, file: this.path(id) };
  }

  #marker(id: string, web: boolean): string {
    return this.path(id, web ? 'web' : 'node');
  }
}

function createFact(id: string, fields: Fields): SelectiveMigrationFact {
  const allowed = Object.entries(fields).filter(
    ([key, value]) => value !== undefined && isAllowedField(key, fields),
  );
  return factSchema.parse({ ...Object.fromEntries(allowed), migration_event_id: id });
}

function parseFact(id: string, value: unknown): SelectiveMigrationFact | null {
  const fact = factSchema.parse(value);
  const hasAllowedKeys = Object.keys(fact).every((key) => isAllowedField(key, fact));
  return hasAllowedKeys && fact.migration_event_id === id ? fact : null;
}

/** A user id is allowed only on a failed attempt, where support needs it. */
function isAllowedField(key: string, fact: Fields): boolean {
  if (key !== 'user_id') return allowedKeys.has(key);
  const userId = fact[key];
  const isPlain = typeof userId === 'string' && userId !== '' && userId === userId.trim();
  return isPlain && userId.length <= 256 && fact.outcome === 'attempt_failed';
}

function eventIdOf(fileName: string): string | undefined {
  const { name, ext } = path.parse(fileName);
  return ext === '.json' ? idSchema.safeParse(name).data : undefined;
}

function orNull<Result>(work: () => Result): Result | null {
  try {
    return work();
  } catch {
    return null;
  }
}

async function orNullAsync<Result>(work: () => Promise<Result>): Promise<Result | null> {
  try {
    return await work();
  } catch {
    return null;
  }
}
