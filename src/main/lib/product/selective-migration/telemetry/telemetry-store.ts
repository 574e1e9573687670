import { randomUUID } from 'node:crypto';
import { readdirSync } from 'node:fs';
import path from 'node:path';
import * as z from 'zod';
import { readBoundedFileSync } from '#main/lib/system/claim-files/bounded-read.ts';
import { assertClaimRegularFile } from '#main/lib/system/claim-files/regular-file.ts';
import { writeClaimFileSync } from '#main/lib/system/claim-files/write-file.ts';
import { SELECTIVE_MIGRATION_PARAM_KEYS } from '#shared/tracking-events/selective-migration.ts';

const valueSchema = z.union([z.string().max(256), z.number(), z.boolean(), z.null()]);
const factSchema = z.record(z.string(), valueSchema);
const markerSchema = z.int().min(0);
const idSchema = z.uuid();

/** What happened in a migration, in scalar values only: no names, paths or texts of anybody. */
export type SelectiveMigrationFact = Readonly<z.infer<typeof factSchema>>;

const allowedKeys: ReadonlySet<string> = new Set(SELECTIVE_MIGRATION_PARAM_KEYS);
const maxFactBytes = 32_768;
const maxMarkerBytes = 64;

/**
 * Keeps the facts until they are delivered, over restarts: a file each, and a marker beside it for each of the
 * two ways on which it was submitted. A migration never depends on it, so nothing here fails.
 */
export class SelectiveMigrationTelemetryStore {
  readonly #directory: string;

  constructor(userData: string) {
    this.#directory = path.join(userData, 'diagnostics', 'migration-telemetry');
  }

  /** The first fact under an id stays. Answers what is stored, or null. */
  record(fields: Readonly<Record<string, unknown>>): SelectiveMigrationFact | null {
    return orNull(() => {
      const id = idSchema.parse(fields.migration_event_id ?? randomUUID());
      const stored = this.read(id);
      if (stored) return stored;
      const allowed = Object.entries(fields).filter(
        ([key, value]) => value !== undefined && isAllowedField(key, fields),
      );
      const fact = factSchema.parse({ ...Object.fromEntries(allowed), migration_event_id: id });
      this.#write(`${id}.json`, fact);
      return fact;
    });
  }

  read(id: string): SelectiveMigrationFact | null {
    return orNull(() => {
      const fact = factSchema.parse(this.#read(`${idSchema.parse(id)}.json`, maxFactBytes));
      const isOwn = fact.migration_event_id === id;
      return isOwn && Object.keys(fact).every((key) => isAllowedField(key, fact)) ? fact : null;
    });
  }

  /** The earliest first. */
  events(): SelectiveMigrationFact[] {
    const facts = this.#ids()
      .map((id) => this.read(id))
      .filter((fact) => fact !== null);
    return facts.toSorted((a, b) => Number(a.event_time) - Number(b.event_time));
  }

  /** When the fact was submitted on that way. */
  submitted(id: string, web: boolean): number | null {
    return orNull(() => markerSchema.parse(this.#read(markerName(id, web), maxMarkerBytes)));
  }

  markSubmitted(id: string, web: boolean, at: number): void {
    orNull(() => this.#write(markerName(id, web), markerSchema.parse(at)));
  }

  #ids(): string[] {
    const names = orNull(() => readdirSync(this.#directory)) ?? [];
    return names.filter((name) => name.endsWith('.json')).map((name) => path.parse(name).name);
  }

  #read(name: string, cap: number): unknown {
    const file = path.join(this.#directory, name);
    assertClaimRegularFile(file);
    return JSON.parse(readBoundedFileSync(file, cap).toString());
  }

  #write(name: string, value: unknown): void {
    const file = path.join(this.#directory, name);
    writeClaimFileSync(file, JSON.stringify(value), { assertCurrent() {} });
  }
}

/** Whose attempt it was is told only of one that failed, so that somebody can help. */
function isAllowedField(key: string, fact: Readonly<Record<string, unknown>>): boolean {
  if (key !== 'user_id') return allowedKeys.has(key);
  const userId = fact[key];
  const isPlain = typeof userId === 'string' && userId !== '' && userId === userId.trim();
  return isPlain && userId.length <= 256 && fact.outcome === 'attempt_failed';
}

function markerName(id: string, web: boolean): string {
  return `${idSchema.parse(id)}.${web ? 'web' : 'node'}`;
}

function orNull<Result>(work: () => Result): Result | null {
  try {
    return work();
  } catch {
    return null;
  }
}
