import * as z from 'zod';
import { ApiHttpError } from '#main/auth/api/api-http-error.ts';
import { createServiceClient, type ServiceClientOptions } from '#main/auth/api/service-client.ts';
import { toPublicProjectId } from '#main/lib/device-sync/mobile-remote/project-ids.ts';
import {
  CHAT_MODES_PATH,
  type ChatMode,
  chatModesSchema,
  type SessionItem,
  sessionItemSchema,
  SESSIONS_PATH,
} from '#shared/cloud-sessions/protocol.ts';
import type { CloudFeedInput, CloudSidebarAction } from '#shared/cloud-tasks/directory.ts';
import type { CloudTaskItem } from '#shared/cloud-tasks/task-list.ts';
import { validItems } from '#shared/valid-items.ts';
import type { CloudRequestContext } from '../connection/cloud-context.ts';
import { CloudTaskError } from '../connection/cloud-task-error.ts';

export type DirectoryRequest = Pick<CloudRequestContext, 'signal' | 'isCurrent'>;

export interface TaskPage {
  items: CloudTaskItem[];
  hasMore: boolean;
}

export type ActionOutcome = 'accepted' | 'rejected' | 'unknown';

/** Reads the list of tasks of one service. What a service does not offer is absent. */
export interface DirectoryProvider {
  /** Lists the newest tasks of all sections. */
  list(request: DirectoryRequest, limit: number): Promise<TaskPage>;
  get(request: DirectoryRequest, taskId: string): Promise<CloudTaskItem>;
  models(request: DirectoryRequest): Promise<ChatMode[]>;
  markRead(request: DirectoryRequest, taskIds: readonly string[]): Promise<void>;
  feed?(
    request: DirectoryRequest,
    page: Pick<CloudFeedInput, 'section' | 'offset' | 'limit'>,
  ): Promise<TaskPage>;
  /** Returns those of the tasks that exist. */
  presence?(request: DirectoryRequest, taskIds: readonly string[]): Promise<string[]>;
  /** Never throws. */
  action?(request: DirectoryRequest, action: CloudSidebarAction): Promise<ActionOutcome>;
}

interface Message {
  method?: 'POST' | 'PATCH' | 'DELETE';
  path: string;
  query?: Record<string, string | number>;
  json?: object;
}

export type DirectoryCall = <Content>(
  request: DirectoryRequest,
  message: Message,
  schema: z.ZodType<Content>,
) => Promise<Content>;

export interface DirectoryCallOptions extends Pick<ServiceClientOptions, 'createSession'> {
  apiBaseUrl: string;
  /** Runs a request for the active identity, whatever has caused it. */
  runRequest?: <Result>(send: () => Result) => Result;
}

const timeoutMs = 30_000;

/** Returns a function that calls the session service for the signed-in identity. */
export function createDirectoryCall({
  apiBaseUrl,
  createSession,
  runRequest = (send) => send(),
}: DirectoryCallOptions): DirectoryCall {
  const client = createServiceClient({ baseUrl: apiBaseUrl, timeoutMs, createSession });
  return ({ signal, isCurrent }, message, schema) => {
    const assertCurrent = (): void => {
      if (!isCurrent()) throw new CloudTaskError('STALE_CONTEXT');
    };
    const sent = { method: 'GET', ...message, signal, assertCurrent };
    return runRequest(() => client.call(sent, schema));
  };
}

export const sessionListSchema = z.object({
  items: validItems(sessionItemSchema),
  total: z.int().nonnegative(),
});
const feedSchema = z.object({ items: validItems(sessionItemSchema), has_more: z.boolean() });
const presenceSchema = z.object({ items: z.array(z.object({ session_id: z.string() })).max(100) });
const readSchema = z.object({ status: z.literal('ok'), version: z.number() });

/**
 * Creates the provider for the tasks that the session service runs. `findLocalProjectId` finds a project of this computer
 * by the id under which the others know it.
 */
export function createCloudDirectoryProvider(
  call: DirectoryCall,
  findLocalProjectId: (publicId: string) => string | undefined = () => undefined,
): Required<DirectoryProvider> {
  const toItem = (session: SessionItem): CloudTaskItem => {
    const { project_id: projectId } = session;
    const item = toTaskItem(session);
    if (projectId === undefined) return item;
    return { ...item, projectId: findLocalProjectId(projectId) ?? projectId };
  };
  return {
    async list(request, limit) {
      const query = { offset: 0, limit };
      const page = await call(request, { path: SESSIONS_PATH, query }, sessionListSchema);
      return { items: page.items.map(toItem), hasMore: page.total > page.items.length };
    },
    async feed(request, query) {
      const path = `${SESSIONS_PATH}/feed`;
      const { items, has_more: hasMore } = await call(request, { path, query }, feedSchema);
      return { items: items.map(toItem), hasMore };
    },
    async get(request, taskId) {
      return toItem(await call(request, { path: sessionPath(taskId) }, sessionItemSchema));
    },
    models: (request) => readCloudModes(call, request),
    async presence(request, taskIds) {
      const json = { session_ids: taskIds };
      const path = `${SESSIONS_PATH}/batch/names`;
      const { items } = await call(request, { method: 'POST', path, json }, presenceSchema);
      const present = items.map(({ session_id: id }) => id);
      const isSubset = present.every((id) => taskIds.includes(id));
      if (!isSubset || new Set(present).size < present.length)
        throw new CloudTaskError('PROTOCOL_UNSUPPORTED');
      return present;
    },
    async markRead(request, taskIds) {
      const json = { session_ids: taskIds };
      await call(request, { method: 'POST', path: '/api/sessions/read-batch', json }, readSchema);
    },
    async action(request, action) {
      if (request.signal.aborted) return 'rejected';
      try {
        await call(request, messageOf(action), z.unknown());
        return 'accepted';
      } catch (error) {
        const status = error instanceof ApiHttpError ? error.status : 0;
        return status >= 400 && status < 500 ? 'rejected' : 'unknown';
      }
    },
  };
}

export async function readCloudModes(
  call: DirectoryCall,
  request: DirectoryRequest,
): Promise<ChatMode[]> {
  return (await call(request, { path: CHAT_MODES_PATH }, chatModesSchema)).modes;
}

export function sessionPath(taskId: string): string {
  return `${SESSIONS_PATH}/${encodeURIComponent(taskId)}`;
}

export function toTaskItem(session: SessionItem): CloudTaskItem {
  const { mode_id: modeId, scheduler_task_id: schedulerTaskId } = session;
  return {
    ref: { id: session.id },
    title: session.name,
    status: session.session_status,
    isPinned: session.pinned,
    unreadCount: session.unread_count,
    createdAt: session.created_at,
    updatedAt: session.updated_at,
    ...(modeId !== undefined && { modeId }),
    ...(schedulerTaskId !== undefined && { schedulerTaskId }),
  };
}

function messageOf(action: CloudSidebarAction): Message {
  if (action.kind === 'delete-group') {
    const id = encodeURIComponent(action.schedulerTaskId);
    return { method: 'DELETE', path: `${SESSIONS_PATH}/scheduler-groups/${id}` };
  }
  const path = sessionPath(action.taskId);
  if (action.kind === 'delete-session') return { method: 'DELETE', path };
  if (action.kind === 'move') {
    const id = action.projectId && toPublicProjectId(action.projectId);
    return { method: 'PATCH', path: `${path}/project`, json: { project_id: id } };
  }
  if (action.kind === 'pin')
    return { method: 'PATCH', path: `${path}/pin`, json: { pinned: action.isPinned } };
  const json = action.kind === 'rename' ? { name: action.title } : { mode_id: action.modeId };
  return { method: 'PATCH', path, json };
}
