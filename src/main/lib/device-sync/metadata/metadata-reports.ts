import { isDeepStrictEqual } from 'node:util';
import {
  type DirectoryRow,
  idOfReport,
  receiptSchema,
  type ReportItem,
  toMicroseconds,
} from '#shared/device-sync/metadata-api.ts';
import { cutText } from '#shared/cut-text.ts';
import { CodedError } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import { cleanName } from '../mobile-remote/frames/projection-context.ts';
import { toPublicProjectId } from '../mobile-remote/project-ids.ts';
import type { MetadataScope } from './metadata-scope.ts';
import type { MetadataEntityType } from './schema.ts';

/** The recorded state of an entry. A deleted one keeps only what its report needs. */
export interface MetadataSnapshot {
  action: 'upsert' | 'delete';
  /** Set if the entry was deleted: it has left the scope. */
  reason?: 'ownership';
  title: string;
  createdMs: number;
  projectLocalId: string | null;
  metadata: Record<string, unknown>;
  pinned?: boolean;
  archived?: boolean;
  archivedMs?: number | null;
}

export interface MetadataReport {
  entityType: MetadataEntityType;
  uploadId: string;
  reportMs: number;
  snapshot: MetadataSnapshot;
  /** Random, and absent if the report is only compared. */
  operationId?: string;
}

/** What has become of a report. "unknown" means that the directory may hold it. */
export type ReportOutcome =
  | { kind: 'confirmed' }
  /** The directory holds a newer version. */
  | { kind: 'ignored'; heldMs: number }
  | { kind: 'unknown' }
  | { kind: 'retry'; code: string }
  | {
      kind: 'blocked';
      code: string;
      /** Set if the directory has surely not taken the report, so that it can be sent again. */
      replacement?: 'unapplied-content';
    };

const maxTitleLength = 1000;
const toTime = (milliseconds: number): string => new Date(milliseconds).toISOString();

export function toReportItem(
  { userId, deviceId, namespace }: MetadataScope,
  { entityType: type, uploadId, reportMs, snapshot, operationId = '0' }: MetadataReport,
): ReportItem {
  const { action, title, createdMs, projectLocalId, pinned = false, archivedMs } = snapshot;
  // A database that was restored from a backup may come to the same millisecond again, with another state.
  const microseconds = Number.parseInt(operationId.slice(0, 8), 16) % 1000;
  const common = {
    action,
    user_id: userId,
    device_id: deviceId,
    created_at: toTime(createdMs),
    updated_at: toTime(reportMs).replace('Z', `${String(microseconds).padStart(3, '0')}Z`),
    pinned,
    metadata: { ...snapshot.metadata, session_namespace: namespace },
  };
  const name = cutText(cleanName(title), maxTitleLength);
  if (type === 'session_project')
    return { type, ...common, session_project_id: uploadId, session_project_name: name };
  return {
    type,
    ...common,
    session_id: uploadId,
    session_title: name,
    session_project_id: projectLocalId === null ? null : toPublicProjectId(projectLocalId),
    archived_at: typeof archivedMs === 'number' ? toTime(archivedMs) : null,
    session_type: 'super',
  };
}

/** Returns whether both reports say the same about the entry, whatever their versions are. */
export function hasSameContent(a: ReportItem, b: ReportItem): boolean {
  return isDeepStrictEqual(contentOf(a), contentOf(b));
}

function contentOf(item: ReportItem): unknown[] {
  const { type, action, pinned, metadata } = item;
  if (action === 'delete') return [type, action];
  if (item.type === 'session_project')
    return [type, action, item.session_project_name, pinned, metadata];
  const { session_title, session_project_id, archived_at, session_type, extra_data } = item;
  const archivedAt = archived_at === null ? null : toMicroseconds(archived_at);
  const content = [session_title, pinned, metadata, session_project_id, archivedAt, session_type];
  return [type, action, ...content, extra_data ?? {}];
}

/** Reads what the directory answers to one report. Only a receipt for exactly this version confirms it. */
export function readReceipt(item: ReportItem, receipt: unknown): ReportOutcome {
  const { data } = receiptSchema.safeParse(receipt);
  if (data?.type !== item.type || data.id !== idOfReport(item)) return { kind: 'unknown' };
  const held = toMicroseconds(data.accepted_updated_at);
  const sent = toMicroseconds(item.updated_at);
  if (held === undefined || sent === undefined) return { kind: 'unknown' };
  if (data.result === 'applied' && held === sent) return { kind: 'confirmed' };
  if (data.result === 'ignored' && held >= sent)
    return { kind: 'ignored', heldMs: Math.ceil(held / 1000) };
  return { kind: 'unknown' };
}

/** How a request with reports has failed. */
export interface ReportFailure {
  /** Whether the request may have reached the directory. */
  wasSent: boolean;
  status?: number | undefined;
  payload?: unknown;
}

/** Returns what a failed request means for each of its reports. The answer may name the one at fault. */
export function readBatchFailure(
  items: readonly ReportItem[],
  failure: ReportFailure,
): ReportOutcome[] {
  const { wasSent, status, payload } = failure;
  if (!wasSent) return items.map(() => ({ kind: 'retry', code: 'METADATA_BATCH_NOT_SENT' }));
  const general = classify(status);
  const detail = isRecord(payload) && isRecord(payload.detail) ? payload.detail : {};
  const index = Number.isSafeInteger(detail.index) ? Number(detail.index) : -1;
  const faulty = items[index];
  const isProjectMissing =
    status === 404 &&
    faulty?.type === 'session' &&
    faulty.action === 'upsert' &&
    faulty.session_project_id !== null;
  const isUnapplied = general.kind === 'blocked' && general.replacement !== undefined;
  if (!faulty || !(isProjectMissing || isUnapplied)) return items.map(() => general);
  const own: ReportOutcome = isProjectMissing
    ? {
        kind: 'blocked',
        code: 'METADATA_PROJECT_REFERENCE_MISSING',
        replacement: 'unapplied-content',
      }
    : general;
  const others: ReportOutcome = { kind: 'retry', code: 'METADATA_BATCH_NOT_APPLIED' };
  return items.map((item) => (item === faulty ? own : others));
}

function classify(status: number | undefined): ReportOutcome {
  const isTransient = status === undefined || status >= 500 || [408, 425, 429].includes(status);
  if (isTransient) return { kind: 'retry', code: 'METADATA_SYNC_UNAVAILABLE' };
  if (status === 401 || status === 403)
    return { kind: 'blocked', code: 'METADATA_AUTHORIZATION_REQUIRED' };
  return { kind: 'blocked', code: 'METADATA_REPORT_REJECTED', replacement: 'unapplied-content' };
}

/** Returns the report that has led to an entry of the directory. Throws if the entry does not belong to the scope. */
export function toReconciliationItem(
  { userId, deviceId, namespace }: MetadataScope,
  row: DirectoryRow,
): ReportItem {
  if (row.device_id !== deviceId || row.metadata.session_namespace !== namespace)
    throw new CodedError('METADATA_RECONCILIATION_SCOPE_MISMATCH');
  const common = {
    action: 'upsert',
    user_id: userId,
    device_id: deviceId,
    created_at: row.created_at,
    updated_at: row.updated_at,
    pinned: row.pinned,
    metadata: { ...row.metadata, session_namespace: namespace },
  } as const;
  if (row.type === 'session_project')
    return {
      type: row.type,
      ...common,
      session_project_id: row.id,
      session_project_name: row.name,
    };
  const isRun = row.session_type === 'scheduler';
  return {
    type: row.type,
    ...common,
    session_id: row.id,
    session_title: row.name,
    session_project_id: row.session_project_id ?? null,
    archived_at: row.archived_at ?? null,
    session_type: isRun ? 'scheduler' : 'super',
    ...(isRun && row.extra_data && { extra_data: row.extra_data }),
  };
}

interface ResponseDiagnostic {
  serverCode?: string;
  serverMessage?: string;
  serverDetail?: string | { code?: string; reason?: string; message?: string; index?: number };
  validationIssues?: { path?: string; code?: string; message?: string }[];
}

const maxIssues = 8;
const maxPathLength = 12;

/** Returns what the body of an error says, in a length that fits into the log. */
export function describeErrorBody(body: unknown): ResponseDiagnostic {
  const { code, message, detail } = isRecord(body) ? body : {};
  const texts = {
    ...named('serverCode', toLogText(code, 100)),
    ...named('serverMessage', toLogText(message, 300)),
  };
  if (Array.isArray(detail))
    return { ...texts, validationIssues: detail.slice(0, maxIssues).map(describeIssue) };
  if (typeof detail === 'string')
    return { ...texts, ...named('serverDetail', toLogText(detail, 300)) };
  const { index, ...fields } = isRecord(detail) ? detail : {};
  const serverDetail = {
    ...named('code', toLogText(fields.code, 100)),
    ...named('reason', toLogText(fields.reason, 300)),
    ...named('message', toLogText(fields.message, 300)),
    ...(Number.isSafeInteger(index) && { index: Number(index) }),
  };
  return { ...texts, serverDetail };
}

function describeIssue(issue: unknown): { path?: string; code?: string; message?: string } {
  const { loc, msg, type } = isRecord(issue) ? issue : {};
  const path = Array.isArray(loc)
    ? loc
        .slice(0, maxPathLength)
        .flatMap((part) => (typeof part === 'number' ? String(part) : (toLogText(part, 80) ?? [])))
        .join('.')
    : undefined;
  return {
    ...named('path', path),
    ...named('code', toLogText(type, 100)),
    ...named('message', toLogText(msg, 300)),
  };
}

function toLogText(value: unknown, length: number): string | undefined {
  if (typeof value !== 'string') return undefined;
  return cutText(value.replaceAll(/\p{Cc}/gu, ' '), length);
}

function named<Name extends string, Value>(name: Name, value: Value | undefined) {
  return (value === undefined ? {} : { [name]: value }) as Partial<Record<Name, Value>>;
}
