import { readFile, rm } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import type { Lease } from '#main/lib/system/lease.ts';
import { errorCode } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import { CloudMemoryMigrationIssue } from '../errors.ts';
import { statIfExists } from '../replica/account-root.ts';

export const journalSchema = z.object({
  /** The id of the cloud record that was written for each local source. */
  records: z.record(z.string(), z.string()),
  /** The checksum of the frozen input. */
  inputHash: z.string().optional(),
  /** The local sources that the cloud had before the move. They stay there if it is cancelled. */
  shared: z.array(z.string()).optional(),
  /** Part of the idempotency keys. It changes when entries are removed, because they may have to be written again. */
  keySeed: z.string().optional(),
  complete: z.boolean(),
  /** "cloud" if the user has chosen what the cloud held already. */
  resolution: z.literal('cloud').optional(),
  /** The choice of the entries that are merged into a core that was not empty. `input` is stored as it is. */
  corePending: z.object({ digest: z.string(), input: z.unknown() }).optional(),
});
export type MigrationJournal = z.infer<typeof journalSchema>;

export const migrationChoiceSchema = z.object({
  state: z.enum(['waiting', 'accepted', 'failed', 'skipped']),
  /** True if the user wants what the cloud has instead of the local memory. */
  useCloud: z.boolean(),
  /** Switches the memory on once it has been moved. */
  enableOnCompletion: z.boolean(),
});
export type MigrationChoice = z.infer<typeof migrationChoiceSchema>;

/** Throws `invalid_journal` unless the text is a journal. */
export function parseJournal(text: string): MigrationJournal {
  try {
    const stored: unknown = JSON.parse(text);
    const journal = journalSchema.parse(stored);
    const pending = isRecord(stored) ? stored.corePending : undefined;
    if (journal.corePending && isRecord(pending)) journal.corePending.input = pending.input;
    return journal;
  } catch {
    throw new CloudMemoryMigrationIssue('invalid_journal');
  }
}

/** Reads a file of the account's directory. Returns undefined if it does not exist. */
export async function readStateFile(directory: string, name: string): Promise<string | undefined> {
  try {
    return await readFile(path.join(directory, name), 'utf8');
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return undefined;
    throw error;
  }
}

export async function removeStateFile(directory: string, name: string): Promise<void> {
  await rm(path.join(directory, name), { force: true });
}

export async function writeStateFile(
  directory: string,
  name: string,
  value: unknown,
  lease: Lease,
): Promise<void> {
  const stats = await statIfExists(directory);
  if (stats && !stats.isDirectory()) throw new CloudMemoryMigrationIssue('unsafe_journal');
  await lease.writeFile(path.join(directory, name), JSON.stringify(value));
}
