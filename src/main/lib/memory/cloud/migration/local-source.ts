import { readdir, readFile } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import { canonicalJsonDigest, sha256Hex } from '#main/lib/system/digest.ts';
import { errorCode } from '#shared/errors.ts';
import type { RecordDraft } from '#shared/memory/cloud-records.ts';
import { DAILY_MEMORY_PATTERN } from '#shared/memory/memory-files.ts';
import { isUnmodifiedAwarenessPlaceholder } from '../../store/seeds.ts';
import { deduplicate, splitEntries } from '../../store/entry-text.ts';
import { CloudMemoryMigrationIssue } from '../errors.ts';
import { isSoleFile, statIfExists } from '../replica/account-root.ts';
import { legacyMigrationImportance } from './importance.ts';

export interface LocalSourceFile {
  text: string;
  /** The same text with its byte order mark, if it has one. */
  raw: string;
  /** Whole milliseconds since the epoch. */
  mtime: number;
}

/** The local memory that is moved: the texts of the files by their relative paths. */
export const migrationInputSchema = z.object({ files: z.record(z.string(), z.string()) });
export type MigrationInput = z.infer<typeof migrationInputSchema>;

/** A local entry in the form in which the cloud keeps it. */
export interface LocalEntry extends RecordDraft {
  metadata: RecordDraft['metadata'] & { source_key: string; importance: string };
}

export const personaFile = 'SOUL.md';
const coreFiles = { 'MEMORY.md': 'memory', 'USER.md': 'user' } as const;
const dailyBlocks = /<!-- memory-chat:([^\s<>]+) -->[\s\S]*?<!-- \/memory-chat:\1 -->/g;

/** Returns a stable digest of a value. */
export const migrationDigest = canonicalJsonDigest;

/** Reads a file of the user. Returns undefined if it does not exist. */
export async function readSource(
  directory: string,
  name: string,
): Promise<LocalSourceFile | undefined> {
  const file = path.join(directory, name);
  const stats = await statIfExists(file);
  if (!stats) return undefined;
  if (!isSoleFile(stats)) throw new CloudMemoryMigrationIssue('unsafe_source');
  const raw = decodeStrictly(await readFile(file), 'invalid_utf8');
  return { text: withoutByteOrderMark(raw), raw, mtime: Math.trunc(stats.mtimeMs) };
}

export function withoutByteOrderMark(text: string): string {
  return text.replace(/^\uFEFF/, '');
}

/** Returns the text with its byte order mark. */
export function decodeStrictly(bytes: Uint8Array, reason: string): string {
  try {
    return new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes);
  } catch {
    throw new CloudMemoryMigrationIssue(reason);
  }
}

/** Reads everything that would be moved. */
export async function readMigrationInput(directory: string): Promise<MigrationInput> {
  const daily = (await listIfExists(path.join(directory, 'memory')))
    .map((name) => `memory/${name}`)
    .filter((name) => DAILY_MEMORY_PATTERN.test(name))
    .toSorted();
  const files: MigrationInput['files'] = {};
  for (const name of [...Object.keys(coreFiles), ...daily]) {
    const source = await readSource(directory, name);
    if (source && source.text.trim() !== '') files[name] = source.raw;
  }
  const persona = await readOwnPersona(directory);
  return { files: persona ? { ...files, [personaFile]: persona.raw } : files };
}

/** Reads the persona. Returns undefined if it is the initial one. */
export async function readOwnPersona(directory: string): Promise<LocalSourceFile | undefined> {
  const source = await readSource(directory, personaFile);
  if (!source || source.text.trim() === '') return undefined;
  const digest = sha256Hex(source.raw);
  return (await isUnmodifiedAwarenessPlaceholder(directory, personaFile, digest))
    ? undefined
    : source;
}

export async function hasMigrationSource(directory: string): Promise<boolean> {
  return Object.keys((await readMigrationInput(directory)).files).length > 0;
}

/** Returns the records that the input becomes. The persona is not among them. */
export function toLocalEntries({ files }: MigrationInput): LocalEntry[] {
  const core = Object.entries(coreFiles).flatMap(([name, scope]) =>
    deduplicate(splitEntries(files[name] ?? '')).map((memory) => ({
      scope,
      memory,
      metadata: {
        importance: legacyMigrationImportance(memory),
        source_key: `${name}#${migrationDigest(memory)}`,
      },
    })),
  );
  const daily = Object.entries(files).flatMap(([name, text]) =>
    DAILY_MEMORY_PATTERN.test(name) ? toDailyEntries(path.basename(name, '.md'), text) : [],
  );
  return [...core, ...daily];
}

export function toDailyEntries(date: string, text: string): LocalEntry[] {
  const name = `memory/${date}.md`;
  return importDailyParts(name, withoutByteOrderMark(text)).map(({ session, memory }) => ({
    scope: 'daily',
    memory,
    metadata: {
      importance: 'normal',
      source_key: `${name}#${session}`,
      date,
      source_session_id: session,
    },
  }));
}

/** Cuts a daily file into the notes of its tasks. Text between them becomes a part of its own. */
export function importDailyParts(key: string, text: string): { session: string; memory: string }[] {
  const parts: { session: string; memory: string }[] = [];
  const addLoose = (loose: string): void => {
    if (loose.trim() === '') return;
    if (/<!--\s*\/?memory-chat:/.test(loose)) {
      throw new CloudMemoryMigrationIssue('invalid_daily_anchors');
    }
    const content = loose.replace(/^\n+/, '').replace(/(?<!\n)\n+$/, '');
    const session = `migration_${migrationDigest([key, content]).slice(0, 40)}`;
    const [start, end] = [`<!-- memory-chat:${session} -->`, `<!-- /memory-chat:${session} -->`];
    parts.push({ session, memory: [start, content, end].join('\n') });
  };
  let position = 0;
  for (const match of text.matchAll(dailyBlocks)) {
    const [memory, session = ''] = match;
    addLoose(text.slice(position, match.index));
    parts.push({ session, memory });
    position = match.index + memory.length;
  }
  addLoose(text.slice(position));
  if (new Set(parts.map(({ session }) => session)).size !== parts.length) {
    throw new CloudMemoryMigrationIssue('duplicate_daily_session');
  }
  return parts;
}

async function listIfExists(directory: string): Promise<string[]> {
  try {
    return await readdir(directory);
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return [];
    throw error;
  }
}
