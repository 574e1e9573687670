import { rename } from 'node:fs/promises';
import * as z from 'zod';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { errorMessage } from '#shared/errors.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import { importanceSchema, type MemoryTarget } from '#shared/memory/memory-records.ts';
import { cloudMemory } from '../cloud-memory.ts';
import { DEFAULT_AGENT_NAME, getMetaFilePath } from './awareness-paths.ts';
import { writeAwarenessFile } from './awareness-writer.ts';
import { AwarenessIdentityContext } from './identity-context.ts';
import { reconcileMemoryEntries } from './reconcile-entries.ts';
import { readTextFile } from './text-file.ts';

const entryMetaSchema = z.looseObject({
  importance: importanceSchema.catch('normal'),
  /** Milliseconds since the epoch; 0 if it is unknown. */
  createdAt: z.number().catch(0),
  lastReflectedAt: z.number().optional().catch(undefined),
  /** The conversation from which the entry was remembered. */
  sourceSubChatId: z.string().optional().catch(undefined),
});

export type EntryMeta = z.infer<typeof entryMetaSchema>;
type MetaFile = Record<string, unknown>;

const log = createCategoryLogger('MemoryImportance');
const queue = new KeyedMutex();

export function computeEntryMetaHash(entryText: string): string {
  return sha256Hex(entryText).slice(0, 32);
}

export function entryMetaKey(target: MemoryTarget, entryText: string): string {
  return `${target}:${computeEntryMetaHash(entryText)}`;
}

/** Returns the stored object. A missing or damaged file reads as an empty one. */
export async function loadMemoryMetaFile(agentName?: string): Promise<MetaFile> {
  const text = readMetaText(getMetaFilePath(agentName));
  const parsed = text === undefined ? undefined : parseJson(text);
  return isRecord(parsed) ? parsed : {};
}

/** Replaces the file. A failure is logged, because the entries themselves are safe. */
export async function saveMemoryMetaFile(
  agentName: string | undefined,
  data: MetaFile,
): Promise<void> {
  const file = getMetaFilePath(agentName);
  try {
    await keepDamagedCopy(file);
    await writeAwarenessFile(file, JSON.stringify(data, null, 2), new AwarenessIdentityContext());
  } catch (error) {
    log.warn('[MemoryImportance] Failed to save meta file', { file, error: errorMessage(error) });
  }
}

/** Changes what is given and keeps the rest. A new entry is "normal" and was created now. */
export async function setEntryMeta(
  agentName: string | undefined,
  entryText: string,
  meta: Partial<EntryMeta>,
  target: MemoryTarget,
): Promise<void> {
  const cloud = cloudMemory.projections.get(agentName ?? DEFAULT_AGENT_NAME)?.writer;
  if (meta.importance) await cloud?.setImportance(target, entryText, meta.importance);
  await update(agentName, (entries) => {
    const key = entryMetaKey(target, entryText);
    entries[key] = { ...newMeta(), ...entries[key], ...withoutUndefined(meta) };
    return true;
  });
}

export async function ensureMetaForEntries(
  agentName: string | undefined,
  texts: readonly string[],
  target: MemoryTarget,
): Promise<void> {
  const { entryMeta } = await loadMemoryMetaFile(agentName);
  // Each new session comes here, and usually nothing is missing.
  const isKnown = (text: string): boolean =>
    isRecord(entryMeta) && isRecord(entryMeta[entryMetaKey(target, text)]);
  if (texts.every(isKnown)) return;
  await update(agentName, (entries) => {
    const missing = texts.map((text) => entryMetaKey(target, text)).filter((key) => !entries[key]);
    for (const key of missing) entries[key] = newMeta();
    return missing.length > 0;
  });
}

export function removeEntryMeta(
  agentName: string | undefined,
  entryText: string,
  target: MemoryTarget,
): Promise<void> {
  return update(agentName, (entries) => {
    const key = entryMetaKey(target, entryText);
    const exists = key in entries;
    delete entries[key];
    return exists;
  });
}

/** Returns what is known about the entries, by `computeEntryMetaHash`. */
export async function getEntryMetaMap(
  agentName: string | undefined,
  texts: readonly string[],
  target: MemoryTarget,
): Promise<Map<string, EntryMeta>> {
  const entries = readEntries(await loadMemoryMetaFile(agentName));
  return new Map(
    texts.flatMap((text) => {
      const meta = entries[entryMetaKey(target, text)];
      return meta ? [[computeEntryMetaHash(text), meta] as const] : [];
    }),
  );
}

/**
 * Writes the metadata for an edited list of entries, before the list itself is written. Call the returned function
 * afterwards: it removes what belongs only to old entries.
 */
export async function prepareEditedEntryMeta(
  agentName: string | undefined,
  target: MemoryTarget,
  oldEntries: readonly string[],
  newEntries: readonly string[],
  identity: AwarenessIdentityContext,
): Promise<() => Promise<void>> {
  const file = getMetaFilePath(agentName);
  const newKeys = new Set(newEntries.map((text) => entryMetaKey(target, text)));
  const matched =
    reconcileMemoryEntries(
      oldEntries.map((text) => ({ id: text, text })),
      newEntries,
    ).entries ??
    newEntries.map((text) => ({ text, id: oldEntries.includes(text) ? text : undefined }));
  await queue.run(file, async () => {
    const data = await loadMemoryMetaFile(agentName);
    const entries = readEntries(data);
    const known = new Map(
      oldEntries.map((text) => {
        const meta = entries[entryMetaKey(target, text)];
        return [text, meta ?? { importance: 'normal' as const, createdAt: 0 }];
      }),
    );
    for (const { id, text } of matched) {
      entries[entryMetaKey(target, text)] = (id && known.get(id)) || newMeta();
    }
    await keepDamagedCopy(file);
    await writeAwarenessFile(file, JSON.stringify({ ...data, entryMeta: entries }), identity);
  });
  return async () => {
    try {
      await update(agentName, (entries) => {
        const retired = oldEntries
          .map((text) => entryMetaKey(target, text))
          .filter((key) => !newKeys.has(key) && key in entries);
        for (const key of retired) delete entries[key];
        return retired.length > 0;
      });
    } catch (error) {
      log.warn('Failed to remove retired entry metadata', { error: errorMessage(error) });
    }
  };
}

/** Updates wait for each other, so that none overwrites another. `change` returns whether it changed anything. */
function update(
  agentName: string | undefined,
  change: (entries: Record<string, EntryMeta>) => boolean,
): Promise<void> {
  return queue.run(getMetaFilePath(agentName), async () => {
    const data = await loadMemoryMetaFile(agentName);
    const entries = readEntries(data);
    if (change(entries)) await saveMemoryMetaFile(agentName, { ...data, entryMeta: entries });
  });
}

function readEntries({ entryMeta }: MetaFile): Record<string, EntryMeta> {
  const rows = isRecord(entryMeta) ? Object.entries(entryMeta) : [];
  return Object.fromEntries(
    rows.flatMap(([key, value]) => {
      const { data } = entryMetaSchema.safeParse(value);
      return data ? [[key, data]] : [];
    }),
  );
}

function readMetaText(file: string): string | undefined {
  try {
    return readTextFile(file);
  } catch (error) {
    log.warn('[MemoryImportance] Failed to load meta file', { file, error: errorMessage(error) });
    return undefined;
  }
}

/** Sets a file that cannot be parsed aside, so that its content is not lost with the next save. */
async function keepDamagedCopy(file: string): Promise<void> {
  const text = readMetaText(file);
  if (text === undefined || isRecord(parseJson(text))) return;
  log.warn('The metadata of the memory entries is damaged', { file });
  await rename(file, `${file}.damaged`);
}

function newMeta(): EntryMeta {
  return { importance: 'normal', createdAt: Date.now() };
}

function withoutUndefined(meta: Partial<EntryMeta>): Partial<EntryMeta> {
  return Object.fromEntries(Object.entries(meta).filter(([, value]) => value !== undefined));
}
