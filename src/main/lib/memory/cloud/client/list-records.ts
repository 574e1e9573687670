import {
  type CloudRecord,
  cloudRecordSchema,
  listPageSchema,
} from '#shared/memory/cloud-records.ts';
import { CloudMemoryError } from '../errors.ts';
import { quote, type SendCloudRequest } from './request.ts';

export interface RecordFilters {
  scope?: CloudRecord['scope'];
  source_session_id?: string;
}

export interface RecordView {
  records: CloudRecord[];
  viewVersion: string;
}

/** Reads one page. Later pages name the view of the first, so that all of them describe the same moment. */
export async function listPage(
  send: SendCloudRequest,
  filters: RecordFilters,
  withMemory: boolean,
  cursor?: string,
  viewVersion?: string,
  signal?: AbortSignal,
) {
  const { data } = await send({
    method: 'GET',
    path: '/v1/memories',
    query: {
      ...filters,
      fields: withMemory ? 'memory,metadata' : 'metadata',
      limit: '100',
      cursor,
    },
    headers: {
      'X-Memory-Include-External': '1',
      ...(viewVersion !== undefined && { 'If-Match': quote(viewVersion) }),
    },
    signal,
  });
  const page = listPageSchema.parse(data);
  if (viewVersion !== undefined && page.view_version !== viewVersion) {
    throw new CloudMemoryError('LIST_VIEW_MISMATCH');
  }
  if (page.next_cursor !== null && page.items.length === 0) {
    throw new CloudMemoryError('EMPTY_LIST_PAGE');
  }
  return page;
}

/** Reads all pages. */
export async function listView(
  send: SendCloudRequest,
  filters: RecordFilters,
  withMemory: boolean,
  signal?: AbortSignal,
): Promise<RecordView> {
  const records = new Map<string, CloudRecord>();
  const cursors = new Set<string>();
  let cursor: string | undefined;
  let viewVersion: string | undefined;
  for (;;) {
    const page = await listPage(send, filters, withMemory, cursor, viewVersion, signal);
    for (const record of page.items) {
      if (records.has(record.id)) throw new CloudMemoryError('DUPLICATE_MEMORY_ID');
      records.set(record.id, record);
    }
    viewVersion = page.view_version;
    if (page.next_cursor === null) return { records: [...records.values()], viewVersion };
    if (cursors.has(page.next_cursor)) throw new CloudMemoryError('REPEATED_CURSOR');
    cursor = page.next_cursor;
    cursors.add(cursor);
  }
}

/** Reads one record, which must have the given version if there is one. */
export async function getRecord(
  send: SendCloudRequest,
  id: string,
  version?: string,
  signal?: AbortSignal,
): Promise<CloudRecord> {
  if (!cloudRecordSchema.shape.id.safeParse(id).success) {
    throw new CloudMemoryError('INVALID_MEMORY_ID', { status: 400 });
  }
  const headers = version === undefined ? undefined : { 'If-Match': quote(version) };
  const { data } = await send({ method: 'GET', path: `/v1/memories/${id}`, headers, signal });
  const record = cloudRecordSchema.parse(data);
  if (record.id !== id || (version !== undefined && record.version !== version)) {
    throw new CloudMemoryError('MEMORY_VERSION_MISMATCH');
  }
  return record;
}
