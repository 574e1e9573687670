import * as z from 'zod';
import { sessionItemSchema, SESSIONS_PATH } from '#shared/cloud-sessions/protocol.ts';
import type { CloudScope } from '#shared/cloud-tasks/cloud-scope.ts';
import type { CloudTaskItem } from '#shared/cloud-tasks/task-list.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { CloudTaskError } from '../connection/cloud-task-error.ts';
import { buildSessionListQuery } from '../connection/session-source.ts';
import {
  type DirectoryCall,
  type DirectoryProvider,
  type DirectoryRequest,
  readCloudModes,
  sessionListSchema,
  sessionPath,
  toTaskItem,
} from './directory-provider.ts';

interface Options {
  call: DirectoryCall;
  deviceId: string;
  scope: () => CloudScope;
  /** Makes sure that the computer can be reached. Runs before each request. */
  prepare?: (request: DirectoryRequest) => Promise<void>;
  log: CategoryLogger;
}

/** How much of a session the user has not seen, as its computer counts it. */
interface RemoteUnread {
  taskId: string;
  count: number;
  remote: { deviceId: string; eventStreamId: string; revision: number; lastEventSeq: number };
}

const unreadSchema = z.object({
  version: z.number(),
  items: z.array(
    z.object({
      device_id: z.string(),
      session_id: z.string(),
      unread_count: z.int().nonnegative(),
      event_stream_id: z.string(),
      revision: z.int(),
      last_event_seq: z.int().nonnegative().optional(),
    }),
  ),
});
const readSchema = z.object({ status: z.literal('ok'), read_version: z.int().nonnegative() });

const unreadPath = '/api/sessions/remote-unread';

/** Creates the provider for the tasks that run on another of the user's computers. */
export function createRemoteTaskDirectoryProvider({
  call,
  deviceId,
  scope,
  prepare = async () => {},
  log,
}: Options): DirectoryProvider & {
  unread: (request: DirectoryRequest) => Promise<RemoteUnread[]>;
} {
  const titles = new RemoteTaskDiagnosticLog((entry) =>
    log.debug('Remote task title observed', entry),
  );
  let known = new Map<string, RemoteUnread>();

  const send: DirectoryCall = async (request, message, schema) => {
    await prepare(request);
    if (request.signal.aborted || !request.isCurrent()) throw new CloudTaskError('STALE_CONTEXT');
    return call(request, message, schema);
  };
  const unread = async (request: DirectoryRequest): Promise<RemoteUnread[]> => {
    const query = { device_id: deviceId };
    const { items } = await send(request, { path: unreadPath, query }, unreadSchema);
    const own = items
      .filter((item) => item.device_id === deviceId)
      .map((item) => ({
        taskId: item.session_id,
        count: item.unread_count,
        remote: {
          deviceId,
          eventStreamId: item.event_stream_id,
          revision: item.revision,
          lastEventSeq: item.last_event_seq ?? 0,
        },
      }));
    known = new Map(own.map((item) => [item.taskId, item]));
    return own;
  };
  const complete = (task: CloudTaskItem): CloudTaskItem => {
    const { title } = task;
    titles.record({ scope: scope(), deviceId, sessionId: task.ref.id, title });
    return { ...task, unreadCount: known.get(task.ref.id)?.count ?? 0 };
  };
  return {
    unread,
    async list(request, limit) {
      const view = { offset: 0, limit, view_cloud: false, view_desktop_device_ids: [deviceId] };
      const path = `${SESSIONS_PATH}?${buildSessionListQuery(view)}`;
      const page = await send(request, { path }, sessionListSchema);
      await unread(request);
      const items = page.items.map((session) => complete(toTaskItem(session)));
      return { items, hasMore: page.total > items.length };
    },
    async get(request, taskId) {
      const message = { path: sessionPath(taskId), query: { device_id: deviceId } };
      return complete(toTaskItem(await send(request, message, sessionItemSchema)));
    },
    models: (request) => readCloudModes(send, request),
    async markRead(request, taskIds) {
      for (const taskId of taskIds) {
        const remote = known.get(taskId)?.remote;
        if (!remote?.lastEventSeq) throw new CloudTaskError('PROTOCOL_UNSUPPORTED');
        const json = {
          device_id: deviceId,
          session_id: taskId,
          event_stream_id: remote.eventStreamId,
          revision: remote.revision,
        };
        await send(request, { method: 'POST', path: `${unreadPath}/read`, json }, readSchema);
      }
    },
  };
}

interface ObservedTitle {
  scope: CloudScope;
  deviceId: string;
  sessionId: string;
  title: string;
}

const maxTitleLength = 160;
const maxTitles = 512;

/** Logs the title of each task once, and again when it has changed. */
export class RemoteTaskDiagnosticLog {
  readonly #write: (entry: ObservedTitle & Record<string, unknown>) => void;
  /** The title that was last seen comes last. */
  readonly #written = new Map<string, string>();

  constructor(write: (entry: ObservedTitle & Record<string, unknown>) => void) {
    this.#write = write;
  }

  record(observed: ObservedTitle): void {
    const { scope, deviceId, sessionId } = observed;
    const characters = Array.from(
      observed.title.replaceAll(/[\p{Cc}\p{Cf}\p{Zl}\p{Zp}]/gu, ' ').trim(),
    );
    const title = characters.slice(0, maxTitleLength).join('');
    const entry = {
      ...observed,
      title,
      titleState: title === '' ? 'empty' : 'available',
      titleTruncated: characters.length > maxTitleLength,
    };
    const key = JSON.stringify([scope.runtimeId, scope.generation, deviceId, sessionId]);
    const text = JSON.stringify(entry);
    if (this.#written.get(key) !== text) this.#write(entry);
    this.#written.delete(key);
    this.#written.set(key, text);
    const [oldest] = this.#written.keys();
    if (this.#written.size > maxTitles && oldest !== undefined) this.#written.delete(oldest);
  }
}
