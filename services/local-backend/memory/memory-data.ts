import { createHash, randomUUID } from 'node:crypto';
import { mkdirSync } from 'node:fs';
import path from 'node:path';
import * as z from 'zod';
import { measureUsage, quotaRejection } from '#shared/memory/cloud-quota.ts';
import {
  type CloudCore,
  type CloudRecord,
  cloudRecordSchema,
  type CoreManagement,
  type RecordDraft,
} from '#shared/memory/cloud-records.ts';
import type { MemoryTarget } from '#shared/memory/memory-records.ts';
import { StateFile } from '../core/state-file.ts';
import type { Identity } from '../sign-in/identities.ts';

const storedRecordSchema = cloudRecordSchema.omit({ source: true, truncated: true });
type StoredRecord = z.infer<typeof storedRecordSchema>;

const memoryDataSchema = z.object({
  datasetId: z.string(),
  /** Increases with every change. */
  revision: z.int(),
  records: z.array(storedRecordSchema),
  persona: z.object({
    revision: z.int(),
    content: z.string(),
    updatedAt: z.number().nullable(),
    initialized: z.boolean(),
  }),
  /** The answers to earlier writes by their idempotency keys, oldest first. */
  answers: z.record(
    z.string(),
    z.object({ request: z.string(), status: z.int(), body: z.unknown() }),
  ),
});
export type MemoryData = z.infer<typeof memoryDataSchema>;

const corePaths = { '/MEMORY.md': 'memory', '/USER.md': 'user' } as const;
const delimiter = '\n§\n';

export const coreLimits: Record<MemoryTarget, { limit_bytes: number; hard_limit_bytes: number }> = {
  memory: { limit_bytes: 16_384, hard_limit_bytes: 32_768 },
  user: { limit_bytes: 8192, hard_limit_bytes: 16_384 },
};

/** Opens the memory of one identity. */
export function openMemoryData(folder: string, identity: Identity): StateFile<MemoryData> {
  const name = createHash('sha256').update(identity.id).digest('hex').slice(0, 16);
  const directory = path.join(folder, 'memories');
  mkdirSync(directory, { recursive: true, mode: 0o700 });
  return new StateFile({
    file: path.join(directory, `${name}.json`),
    schema: memoryDataSchema,
    initial: () => ({
      datasetId: randomUUID(),
      revision: 1,
      records: [],
      persona: { revision: 1, content: '', updatedAt: null, initialized: false },
      answers: {},
    }),
  });
}

export function viewVersionOf({ revision }: MemoryData): string {
  return `view-${revision}`;
}

/** Returns the records with their positions in the files that the application shows. */
export function placeRecords(data: MemoryData): CloudRecord[] {
  const lines = new Map<string, number>();
  return data.records.map((record) => {
    const file = fileOf(record);
    if (!file) return record;
    const from = lines.get(file) ?? 1;
    const length = record.memory.split('\n').length;
    lines.set(file, from + length + 1);
    return {
      ...record,
      source: { path: file, from, lines: length, view_version: viewVersionOf(data) },
    };
  });
}

export function projectCore(data: MemoryData): CloudCore {
  const placed = placeRecords(data);
  return {
    files: Object.keys(corePaths).map((file) => {
      const records = placed.filter(({ source }) => source?.path === file);
      return {
        path: file,
        entries: records.map(({ id, version, source }) => ({
          memory_id: id,
          version,
          from: source!.from,
          lines: source!.lines,
        })),
        content: records.map(({ memory }) => memory).join(delimiter),
        updated_at: records.length === 0 ? null : Math.max(...records.map(changedAt)),
      };
    }),
  };
}

/** Returns a tag that changes with the core only, so that new daily notes leave it valid. */
export function coreTagOf(data: MemoryData): string {
  const digest = createHash('sha256')
    .update(JSON.stringify(projectCore(data)))
    .digest('hex');
  return `"core-${digest.slice(0, 32)}"`;
}

export function describeManagement(data: MemoryData): CoreManagement {
  return {
    files: Object.entries(corePaths).map(([file, scope]) => ({
      path: file,
      management: {
        ...coreLimits[scope],
        ...measureUsage(data.records.filter((record) => record.scope === scope)),
        verified: true,
      },
    })),
    base_core_etag: coreTagOf(data),
  };
}

export function createRecord({ scope, memory, metadata }: RecordDraft, now: number): StoredRecord {
  const id = `mem_${randomUUID().replaceAll('-', '')}`;
  return { id, version: '1', scope, memory, metadata, created_at: now };
}

/** A changed record no longer is what was imported, so it forgets its source. */
export function replaceRecord(record: StoredRecord, draft: RecordDraft): StoredRecord {
  const { source_key: _source, ...kept } = record.metadata;
  const metadata = { ...kept, ...draft.metadata };
  return { ...record, ...draft, metadata, version: String(Number(record.version) + 1) };
}

/** Returns the scope that has become too large, if there is one. */
export function findQuotaRejection(before: MemoryData, after: readonly StoredRecord[]) {
  return (['memory', 'user'] as const)
    .map((scope) => {
      const usageOf = (records: readonly StoredRecord[]) =>
        measureUsage(records.filter((record) => record.scope === scope));
      return quotaRejection(scope, usageOf(before.records), usageOf(after), coreLimits[scope]);
    })
    .find((rejection) => rejection !== undefined);
}

function fileOf({ scope, metadata }: StoredRecord): string | undefined {
  if (scope === 'memory') return '/MEMORY.md';
  if (scope === 'user') return '/USER.md';
  return scope === 'daily' && metadata.date ? `/memory/${metadata.date}.md` : undefined;
}

function changedAt({ created_at }: StoredRecord): number {
  return created_at ?? 0;
}
