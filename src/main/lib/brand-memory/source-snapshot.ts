import { mkdir, readFile } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import type { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { canonicalJsonDigest } from '#main/lib/system/digest.ts';
import { errorCode } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';
import type { ReferenceKitMemoryEntry } from '#main/lib/reference-kits/types.ts';
import { BrandMemoryDataError } from './errors.ts';

export const SOURCE_SNAPSHOT_FILE = 'source-snapshot.json';

const sourceEntrySchema = z.object({
  name: z.string(),
  title: z.string(),
  kind: z.enum(['market', 'personal']),
  updatedAt: z.string(),
  sizeBytes: z.int().min(0),
  content: z.string(),
  /** Stays the same as long as the kit says the same. */
  semanticHash: z.string(),
});
export type BrandSourceEntry = z.infer<typeof sourceEntrySchema>;

/** What the brand memory was last made from. */
export const sourceSnapshotSchema = z.object({
  schemaVersion: z.literal(1),
  generatedAt: z.string(),
  entries: z.array(sourceEntrySchema),
  /** What the model has noted of each kit, by the kit's name. */
  records: z.array(z.object({ label: z.string(), text: z.string() })),
  /** Set while the text does not hold these notes yet, with the titles of the kits that it has to forget. */
  unwritten: z
    .object({ removed: z.array(z.string()) })
    .nullable()
    .default(null),
});
export type SourceSnapshot = z.infer<typeof sourceSnapshotSchema>;

export type SourceChange =
  | { kind: 'added'; after: BrandSourceEntry }
  | { kind: 'modified'; before: BrandSourceEntry; after: BrandSourceEntry }
  | { kind: 'deleted'; before: BrandSourceEntry };

interface SourceScan {
  entries: readonly ReferenceKitMemoryEntry[];
  presentNames: readonly string[];
}

/** Compares the kits with those of the last generation. A kit that cannot be read now counts as unchanged. */
export function diffReferenceKitSources(
  previousEntries: readonly BrandSourceEntry[],
  scan: SourceScan,
): { changes: SourceChange[]; nextEntries: BrandSourceEntry[]; deferredNames: string[] } {
  const previous = new Map(previousEntries.map((entry) => [entry.name, entry]));
  const current = new Map(scan.entries.map((entry) => [entry.name, toSourceEntry(entry)]));
  const present = new Set(scan.presentNames);
  const changes: SourceChange[] = [];
  const nextEntries: BrandSourceEntry[] = [];
  const deferredNames: string[] = [];
  for (const name of [...new Set([...previous.keys(), ...current.keys()])].toSorted()) {
    const [before, after] = [previous.get(name), current.get(name)];
    if (after) {
      const isUnchanged = before?.semanticHash === after.semanticHash;
      if (!before) changes.push({ kind: 'added', after });
      else if (!isUnchanged) changes.push({ kind: 'modified', before, after });
      nextEntries.push(before && isUnchanged ? before : after);
    } else if (before && present.has(name)) {
      nextEntries.push(before);
      deferredNames.push(name);
    } else if (before) changes.push({ kind: 'deleted', before });
  }
  return { changes, nextEntries, deferredNames };
}

function toSourceEntry(entry: ReferenceKitMemoryEntry): BrandSourceEntry {
  const { name, title, kind, updatedAt, sizeBytes, content } = entry;
  const semanticHash = canonicalJsonDigest([title, kind, content]);
  return { name, title, kind, updatedAt, sizeBytes, content, semanticHash };
}

type StoredSnapshot =
  | { status: 'invalid' | 'missing' }
  | { status: 'valid'; snapshot: SourceSnapshot };

export class BrandMemorySourceStore {
  readonly #directory: string;
  readonly #atomicWrite: typeof writeFileAtomic;

  constructor(directory: string, atomicWrite: typeof writeFileAtomic) {
    this.#directory = directory;
    this.#atomicWrite = atomicWrite;
  }

  async read(): Promise<StoredSnapshot> {
    let text: string;
    try {
      text = await readFile(path.join(this.#directory, SOURCE_SNAPSHOT_FILE), 'utf8');
    } catch (error) {
      if (errorCode(error) === 'ENOENT') return { status: 'missing' };
      throw new BrandMemoryDataError('readFailed', { cause: error });
    }
    const { data } = sourceSnapshotSchema.safeParse(parseJson(text));
    return data ? { status: 'valid', snapshot: data } : { status: 'invalid' };
  }

  /** Throws "cancelled" once the snapshot's generation is no longer current. */
  async write(snapshot: SourceSnapshot, isCurrent: () => boolean): Promise<void> {
    const assertCurrent = (): void => {
      if (!isCurrent()) throw new BrandMemoryDataError('cancelled');
    };
    try {
      const text = JSON.stringify(sourceSnapshotSchema.parse(snapshot));
      assertCurrent();
      await mkdir(this.#directory, { recursive: true, mode: 0o700 });
      assertCurrent();
      await this.#atomicWrite(path.join(this.#directory, SOURCE_SNAPSHOT_FILE), text);
    } catch (error) {
      if (error instanceof BrandMemoryDataError) throw error;
      throw new BrandMemoryDataError('source-snapshot-save-failed', { cause: error });
    }
  }
}
