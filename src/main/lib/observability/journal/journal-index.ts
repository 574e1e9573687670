import { open, readFile, stat } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { errorCode } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';

export const INDEX_FILE = 'index.json';
export const INDEX_LOG_FILE = 'index.log';
const maxIndexBytes = 16 * 1024 * 1024;
const maxLogBytes = 4 * 1024 * 1024;
const lineFeed = 10;

const delivery = z.enum(['pending', 'retryable', 'collector_accepted', 'rejected', 'paused']);
const digest = z.string().regex(/^[0-9a-f]{64}$/);
const traceId = z.string().regex(/^[0-9a-f]{32}$/);
const ref = z.string().regex(/^[0-9a-f]{32}-[0-9a-f]{16}$/);

const entrySchema = z.object({
  ref,
  traceId,
  spanId: z.string(),
  parentSpanId: z.string(),
  /** The digest of the stored span. */
  fingerprint: z.string(),
  bytes: z.number(),
  anomaly: z.boolean(),
  /** Set once the export form of the span is stored and may be delivered. */
  connected: z.boolean(),
  createdAt: z.number(),
  delivery,
  deliveryReason: z.string().optional(),
  acceptedAt: z.number().optional(),
  attempts: z.number().optional(),
  firstAttemptAt: z.number().optional(),
  nextAttemptAt: z.number().optional(),
});

const rootSchema = z.object({
  spanId: z.string(),
  sessionId: z.string(),
  turnId: z.string(),
  ended: z.boolean(),
  createdAt: z.number(),
  gaps: z.array(z.string()),
});

const indexSchema = z.object({
  version: z.literal(1),
  scope: digest,
  entries: z.array(entrySchema),
  roots: z.record(traceId, rootSchema),
  logCheckpoint: z.object({ bytes: z.int().min(1).max(maxLogBytes), sha256: digest }).optional(),
});

const mutationSchema = z.discriminatedUnion('op', [
  z.object({ op: z.literal('root_add'), traceId, root: rootSchema }),
  z.object({ op: z.literal('root_remove'), traceId }),
  z.object({ op: z.literal('entry_add'), entry: entrySchema }),
  z.object({ op: z.literal('entry_remove'), ref }),
  z.object({ op: z.literal('entry_patch'), ref, patch: entrySchema.partial() }),
]);

export type JournalEntry = z.infer<typeof entrySchema>;
export type JournalRoot = z.infer<typeof rootSchema>;
export type IndexMutation = z.infer<typeof mutationSchema>;

export interface JournalIndex {
  entries: Map<string, JournalEntry>;
  roots: Map<string, JournalRoot>;
}

/** Returns whether a span has still to be delivered. */
export const isWaiting = ({ delivery }: JournalEntry): boolean =>
  delivery === 'pending' || delivery === 'retryable';

export const emptyIndex = (): JournalIndex => ({ entries: new Map(), roots: new Map() });

/** Reads the snapshot and what the log has added to it. `isTorn` tells that the log ends in an incomplete line. */
export async function readIndex(
  directory: string,
  scope: string,
): Promise<{ index: JournalIndex; isTorn: boolean }> {
  const stored = await readLimited(path.join(directory, INDEX_FILE), maxIndexBytes);
  const index = emptyIndex();
  let checkpoint: z.infer<typeof indexSchema>['logCheckpoint'];
  if (stored) {
    const parsed = indexSchema.safeParse(parseJson(stored.toString()));
    if (!parsed.success || parsed.data.scope !== scope) throw new Error('diagnostic_index_invalid');
    checkpoint = parsed.data.logCheckpoint;
    for (const entry of parsed.data.entries) index.entries.set(entry.ref, entry);
    for (const [id, root] of Object.entries(parsed.data.roots)) index.roots.set(id, root);
  }
  const log = await readLimited(path.join(directory, INDEX_LOG_FILE), maxLogBytes);
  if (!log) return { index, isTorn: false };
  const { committedBytes, mutations } = parseLog(log);
  // A crash may have left a log whose changes the snapshot holds already.
  const contained =
    checkpoint && sha256Hex(log.subarray(0, checkpoint.bytes)) === checkpoint.sha256;
  const firstNew = contained ? checkpoint!.bytes : 0;
  for (const { start, mutation } of mutations) {
    if (start >= firstNew) applyMutation(index, mutation);
  }
  return { index, isTorn: committedBytes < log.length };
}

/** Returns the text of a snapshot that holds everything in the present log. */
export async function snapshotText(
  directory: string,
  scope: string,
  { entries, roots }: JournalIndex,
): Promise<string> {
  const logCheckpoint = await mutationLogCheckpoint(directory);
  return JSON.stringify({
    version: 1,
    scope,
    entries: [...entries.values()],
    roots: Object.fromEntries(roots),
    ...(logCheckpoint && { logCheckpoint }),
  });
}

/** Adds the changes to the log and returns its new size. */
export async function appendMutations(directory: string, lines: string): Promise<number> {
  const handle = await open(path.join(directory, INDEX_LOG_FILE), 'a', 0o600);
  try {
    await handle.appendFile(lines);
    const { size } = await handle.stat();
    return size;
  } finally {
    await handle.close();
  }
}

async function mutationLogCheckpoint(
  directory: string,
): Promise<{ bytes: number; sha256: string } | undefined> {
  const log = await readLimited(path.join(directory, INDEX_LOG_FILE), maxLogBytes);
  if (!log) return undefined;
  const { committedBytes: bytes } = parseLog(log);
  return bytes === 0 ? undefined : { bytes, sha256: sha256Hex(log.subarray(0, bytes)) };
}

/** Reads the complete lines of a log. Only the last line may be incomplete or damaged, by a crash during a write. */
function parseLog(log: Buffer): {
  committedBytes: number;
  mutations: { start: number; mutation: IndexMutation }[];
} {
  const mutations: { start: number; mutation: IndexMutation }[] = [];
  let start = 0;
  for (;;) {
    const end = log.indexOf(lineFeed, start);
    if (end === -1) break;
    const parsed = mutationSchema.safeParse(parseJson(log.toString('utf8', start, end)));
    if (!parsed.success) {
      if (end + 1 < log.length) throw new Error('diagnostic_index_invalid');
      break;
    }
    mutations.push({ start, mutation: parsed.data });
    start = end + 1;
  }
  return { committedBytes: start, mutations };
}

function applyMutation({ entries, roots }: JournalIndex, mutation: IndexMutation): void {
  switch (mutation.op) {
    case 'root_add':
      roots.set(mutation.traceId, mutation.root);
      break;
    case 'root_remove':
      roots.delete(mutation.traceId);
      break;
    case 'entry_add':
      entries.set(mutation.entry.ref, mutation.entry);
      break;
    case 'entry_remove':
      entries.delete(mutation.ref);
      break;
    case 'entry_patch': {
      const entry = entries.get(mutation.ref);
      if (entry) Object.assign(entry, mutation.patch);
      break;
    }
  }
}

async function readLimited(file: string, maxBytes: number): Promise<Buffer | undefined> {
  try {
    const { size } = await stat(file);
    if (size > maxBytes) throw new Error('diagnostic_index_limit');
    return size === 0 ? undefined : await readFile(file);
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return undefined;
    throw error;
  }
}
