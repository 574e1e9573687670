import * as z from 'zod';
import type { DirectoryPage, DirectoryRow } from '#shared/device-sync/metadata-api.ts';
import type { DeviceService } from '../devices/device-service.ts';
import type { SessionService } from '../sessions/session-service.ts';
import type { DirectoryStore } from './directory-store.ts';

interface Deps {
  store: DirectoryStore;
  devices: Pick<DeviceService, 'list' | 'sessions'>;
  sessions: Pick<SessionService, 'list'>;
}

export type ListFilter = (row: DirectoryRow, projectId: string | null) => boolean;

interface List {
  projectId: string | null;
  isListed: ListFilter;
}

const flag = z.stringbool();
const text = z.string().optional();

export const listQuerySchema = z.object({
  offset: z.coerce.number().int().nonnegative().default(0),
  limit: z.coerce.number().int().min(1).max(1000).default(100),
  sort: z.enum(['recency', 'created', 'name']).default('recency'),
  /** The app mode whose entries are listed. */
  namespace: text,
  name: text,
  /** Only entries in which the user has worked since then. */
  active_since: z.iso.datetime().optional(),
  /** Whether the list has entries that belong to no computer. */
  view_cloud: flag.default(true),
  /** Without any, the list has the entries of all computers. */
  view_desktop_device_ids: z.array(z.string()).default([]),
  pinned: flag.optional(),
  /** Only tasks without a project. */
  ungrouped: flag.default(false),
  archived: flag.default(false),
});
type ListQuery = z.infer<typeof listQuerySchema>;

/** Lists the entries of the computers together with the tasks in the background. */
export class DirectoryLists {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  list(identityId: string, list: List, query: ListQuery): DirectoryPage {
    const { offset, limit, sort } = query;
    const rows = this.#readRows(identityId).filter(
      (row) => list.isListed(row, list.projectId) && isInView(row, query),
    );
    const sorted = sortRows(rows, sort);
    return { items: sorted.slice(offset, offset + limit), total: rows.length, offset, limit };
  }

  #readRows(identityId: string): DirectoryRow[] {
    const { store, devices } = this.#deps;
    const rows = [...store.list(identityId), ...this.#readBackgroundTasks(identityId)];
    const projectIds = new Set(rows.map(({ type, id }) => (type === 'session' ? null : id)));
    const online = new Set(
      devices
        .list(identityId)
        .filter(({ presence }) => presence === 'online')
        .map(({ deviceId }) => deviceId),
    );
    return rows.map((row) => {
      if (row.type !== 'session') return row;
      const { session_project_id: projectId = null } = row;
      const live = online.has(row.device_id ?? '') && devices.sessions.find(identityId, row.id);
      return {
        ...row,
        // A project that is not known yet may still be reported.
        session_project_id: projectIds.has(projectId) ? projectId : null,
        ...(live && { session_status: live.record.runtimeState, unread: live.record.unread }),
      };
    });
  }

  #readBackgroundTasks(identityId: string): DirectoryRow[] {
    return this.#deps.sessions.list(identityId).map(({ record }) => ({
      type: 'session',
      id: record.id,
      source: 'cloud',
      name: record.name,
      session_project_id: record.projectId ?? null,
      metadata: {},
      pinned: record.isPinned,
      created_at: record.createdAt,
      updated_at: record.updatedAt,
      session_status: record.status,
      ...(record.schedulerTaskId !== undefined && {
        session_type: 'scheduler',
        extra_data: { scheduler_task_id: record.schedulerTaskId },
      }),
    }));
  }
}

function sortRows(rows: readonly DirectoryRow[], sort: ListQuery['sort']): DirectoryRow[] {
  if (sort === 'name') return rows.toSorted((a, b) => a.name.localeCompare(b.name));
  const timeOf = (row: DirectoryRow): number =>
    Date.parse(sort === 'created' ? row.created_at : activityOf(row));
  return rows.toSorted((a, b) => timeOf(b) - timeOf(a));
}

function isInView(row: DirectoryRow, query: ListQuery): boolean {
  const { view_desktop_device_ids: deviceIds, active_since: since } = query;
  const { session_namespace: namespace } = row.metadata;
  const isFromView =
    row.source === 'cloud'
      ? query.view_cloud
      : deviceIds.length === 0 || deviceIds.includes(row.device_id ?? '');
  return (
    isFromView &&
    (query.namespace ?? namespace) === (namespace ?? query.namespace) &&
    (query.pinned ?? row.pinned) === row.pinned &&
    row.name.toLowerCase().includes((query.name ?? '').toLowerCase()) &&
    (!since || Date.parse(activityOf(row)) >= Date.parse(since)) &&
    !(query.ungrouped && row.session_project_id) &&
    query.archived === Boolean(row.archived_at)
  );
}

function activityOf({ metadata, updated_at }: DirectoryRow): string {
  return typeof metadata.activity_at === 'string' ? metadata.activity_at : updated_at;
}
