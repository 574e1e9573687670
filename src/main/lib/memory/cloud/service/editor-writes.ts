import { randomUUID } from 'node:crypto';
import { delay } from '#shared/async/abort.ts';
import { measureUsage, type QuotaRejection, quotaRejection } from '#shared/memory/cloud-quota.ts';
import type { CloudRecord, RecordDraft } from '#shared/memory/cloud-records.ts';
import type { MemoryTarget } from '#shared/memory/memory-records.ts';
import type { CloudMemoryClient, CoreQuota } from '../client/cloud-memory-client.ts';
import { quote } from '../client/request.ts';
import { isViewMoved } from '../client/snapshot.ts';
import { ApiTransportError, CloudMemoryError } from '../errors.ts';

/** One write of the memory editor. All of its attempts carry the same idempotency key. */
export interface EditorStep {
  method: 'POST' | 'PUT' | 'DELETE';
  path: string;
  headers: Record<string, string>;
  json?: RecordDraft;
}

const retryDelaysMs = [500, 1500, 4000];
const maxRetryDelayMs = 10_000;
const retriedStatuses = [429, 502, 503, 504];

/** Returns the step that puts `draft` in the place of the record. Without a record it adds one, without a draft it deletes. */
export function createEditorStep(
  record: Pick<CloudRecord, 'id' | 'version'> | undefined,
  draft: RecordDraft | undefined,
  key: string = randomUUID(),
): EditorStep {
  return {
    method: record ? (draft ? 'PUT' : 'DELETE') : 'POST',
    path: record ? `/v1/memories/${record.id}` : '/v1/memories',
    headers: {
      'Idempotency-Key': key,
      ...(record && { 'If-Match': quote(record.version) }),
    },
    ...(draft && { json: draft }),
  };
}

/** Sends the step, and sends it again after transient failures. */
export async function sendEditorStep(
  client: Pick<CloudMemoryClient, 'write'>,
  step: EditorStep,
  lifetime: AbortSignal,
): Promise<unknown> {
  for (let attempt = 0; ; attempt += 1) {
    lifetime.throwIfAborted();
    try {
      return await client.write(step, lifetime);
    } catch (error) {
      const planned = retryDelaysMs[attempt];
      if (planned === undefined || !isRetryable(error)) throw error;
      const asked = error instanceof CloudMemoryError ? (error.retryAfterMs ?? 0) : 0;
      const wait = Math.max(planned, asked);
      if (wait > maxRetryDelayMs) throw error;
      await delay(wait, lifetime);
    }
  }
}

/** Returns the steps in the order in which they fit best: those that make room come first. */
export function orderSteps(
  steps: readonly EditorStep[],
  records: readonly CloudRecord[],
): EditorStep[] {
  const isShrinking = (step: EditorStep): boolean => {
    if (!step.json) return true;
    const replaced = findReplaced(step, records);
    return (
      replaced !== undefined &&
      Buffer.byteLength(step.json.memory) < Buffer.byteLength(replaced.memory)
    );
  };
  return [...steps.filter(isShrinking), ...steps.filter((step) => !isShrinking(step))];
}

/** Returns why the steps do not fit into the scope, if they do not. */
export function findStepRejection(
  scope: MemoryTarget,
  steps: readonly EditorStep[],
  records: readonly CloudRecord[],
  quota: CoreQuota,
): QuotaRejection | undefined {
  const replaced = steps.map((step) => findReplaced(step, records));
  const removed = measureUsage(replaced.filter((record) => record !== undefined));
  const added = measureUsage(
    steps.flatMap(({ json }, index) => {
      if (!json) return [];
      const metadata = json.metadata.importance ? json.metadata : replaced[index]?.metadata;
      return { memory: json.memory, metadata: metadata ?? json.metadata };
    }),
  );
  const { usage, limits } = quota[scope];
  const after = {
    used_bytes: usage.used_bytes - removed.used_bytes + added.used_bytes,
    total_bytes: usage.total_bytes - removed.total_bytes + added.total_bytes,
  };
  return quotaRejection(scope, usage, after, limits);
}

/** Returns whether another device has changed the memory since the steps were planned. */
export function isOvertaken(error: unknown): boolean {
  if (isViewMoved(error)) return true;
  return (
    error instanceof CloudMemoryError && (error.status === 404 || error.code === 'REPLICA_CHANGED')
  );
}

function findReplaced(
  { method, path }: EditorStep,
  records: readonly CloudRecord[],
): CloudRecord | undefined {
  if (method === 'POST') return undefined;
  const id = path.split('/').at(-1);
  return records.find((record) => record.id === id);
}

function isRetryable(error: unknown): boolean {
  if (error instanceof ApiTransportError) return true;
  return (
    error instanceof CloudMemoryError &&
    retriedStatuses.includes(error.status ?? 0) &&
    error.code !== 'CLOUD_MEMORY_DISABLED'
  );
}
