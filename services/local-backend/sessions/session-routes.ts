import * as z from 'zod';
import {
  createSessionSchema,
  idempotencyKeySchema,
  promptSchema,
  type SessionItem,
  SESSIONS_PATH,
} from '#shared/cloud-sessions/protocol.ts';
import { parseJson } from '#shared/json.ts';
import { type Call, json, type Route } from '../core/call.ts';
import type { ComputerTasks } from '../devices/computer-tasks.ts';
import type { Accounts } from '../sign-in/accounts.ts';
import { readHistory } from './history.ts';
import { agentId } from './runner.ts';
import { SessionError, type SessionService, toSessionError } from './session-service.ts';
import type { Session } from './session-store.ts';

const sessionIdsSchema = z.object({ session_ids: z.array(z.string()).max(100) });
/** A new model applies from the next prompt on. */
const sessionChangeSchema = z.object({
  name: z.string().trim().min(1).max(255).optional(),
  mode_id: z.string().min(1).max(256).optional(),
});
const remoteReadSchema = z.object({ session_id: z.string(), revision: z.int().nonnegative() });

const SESSION_PATH = `${SESSIONS_PATH}/:id`;

interface Deps {
  sessions: SessionService;
  accounts: Accounts;
  /** Lists and reads the tasks on the user's computers in the same way. */
  computerTasks?: ComputerTasks;
}

/** Serves the sessions, also those that run on the user's computers. */
export class SessionRoutes {
  readonly #sessions: SessionService;
  readonly #accounts: Accounts;
  readonly #computerTasks: ComputerTasks | undefined;

  constructor({ sessions, accounts, computerTasks }: Deps) {
    this.#sessions = sessions;
    this.#accounts = accounts;
    this.#computerTasks = computerTasks;
  }

  get routes(): Route[] {
    return [...this.#conversationRoutes(), ...this.#recordRoutes(), ...this.#unreadRoutes()];
  }

  /** Starts and continues tasks, and reads them. */
  #conversationRoutes(): Route[] {
    return [
      this.#route('POST', SESSIONS_PATH, (identityId, call) => {
        const request = readBody(call, createSessionSchema);
        const { desktop_device_id: deviceId, prompt } = request;
        if (deviceId === undefined) return this.#sessions.create(identityId, keyOf(call), request);
        if (!this.#computerTasks) throw new SessionError('TASKS_UNAVAILABLE');
        return this.#computerTasks.create(identityId, deviceId, keyOf(call), prompt);
      }),
      this.#route('POST', `${SESSION_PATH}/prompts`, async (identityId, call) => {
        const { prompt } = readBody(call, z.object({ prompt: promptSchema }));
        const { id = '' } = call.params;
        const key = keyOf(call);
        const computerTasks = this.#findComputerTasks(identityId, id);
        if (!computerTasks) return this.#sessions.prompt(identityId, id, key, prompt);
        await computerTasks.prompt(identityId, id, key, prompt);
        return { session_id: id, turn_id: key };
      }),
      this.#route('GET', SESSIONS_PATH, (identityId, call) => {
        const { offset, limit } = readPageRange(call);
        const { searchParams } = call.url;
        const background =
          searchParams.get('view_cloud') === 'false' ? [] : this.#sessions.list(identityId);
        const deviceIds = searchParams.getAll('view_desktop_device_id');
        const others = this.#computerTasks?.list(identityId, deviceIds) ?? [];
        const all = [...background.map(toItem), ...others].sort((a, b) =>
          b.updated_at.localeCompare(a.updated_at),
        );
        return { items: all.slice(offset, offset + limit), total: all.length, offset, limit };
      }),
      this.#route('GET', `${SESSIONS_PATH}/feed`, (identityId, call) => {
        const { offset, limit } = readPageRange(call);
        const wantsPinned = call.url.searchParams.get('section') === 'pinned';
        const all = this.#sessions
          .list(identityId)
          .filter(({ record }) => record.isPinned === wantsPinned);
        const items = all.slice(offset, offset + limit).map(toItem);
        return { items, has_more: offset + limit < all.length };
      }),
      this.#route('GET', SESSION_PATH, (identityId, { params: { id } }) => {
        const computerTasks = this.#findComputerTasks(identityId, id);
        return computerTasks?.get(identityId, id) ?? toItem(this.#sessions.require(identityId, id));
      }),
      this.#route('GET', `${SESSION_PATH}/events`, (identityId, { params: { id = '' }, url }) => {
        const range = {
          cursor: readNumber(url, 'cursor', 0),
          limit: readNumber(url, 'limit', 2000),
        };
        const computerTasks = this.#findComputerTasks(identityId, id);
        if (computerTasks) return computerTasks.readEvents(identityId, id, range.cursor);
        const { log } = this.#sessions.require(identityId, id);
        return readHistory(log, range.cursor, Math.max(1, range.limit));
      }),
    ];
  }

  /** Changes what lists show of tasks. */
  #recordRoutes(): Route[] {
    return [
      this.#route('POST', `${SESSIONS_PATH}/batch/names`, (identityId, call) => {
        const { session_ids: ids } = readBody(call, sessionIdsSchema);
        const known = [...new Set(ids)].flatMap((id) => this.#sessions.find(identityId, id) ?? []);
        return { items: known.map(({ record: { id, name } }) => ({ session_id: id, name })) };
      }),
      this.#route('PATCH', SESSION_PATH, (identityId, call) => {
        const { name, mode_id: modeId } = readBody(call, sessionChangeSchema);
        this.#sessions.require(identityId, call.params.id).update({
          ...(name !== undefined && { name }),
          ...(modeId !== undefined && { modeId }),
        });
      }),
      this.#route('PATCH', `${SESSION_PATH}/pin`, (identityId, call) => {
        const { pinned: isPinned } = readBody(call, z.object({ pinned: z.boolean() }));
        this.#sessions.require(identityId, call.params.id).update({ isPinned });
      }),
      this.#route('PATCH', `${SESSION_PATH}/project`, (identityId, call) => {
        const schema = z.object({
          project_id: createSessionSchema.shape.project_id.unwrap().nullable(),
        });
        const { project_id: projectId } = readBody(call, schema);
        this.#sessions
          .require(identityId, call.params.id)
          .update({ projectId: projectId ?? undefined });
      }),
      this.#route('DELETE', SESSION_PATH, (identityId, { params }) =>
        this.#sessions.delete(this.#sessions.require(identityId, params.id)),
      ),
      this.#route(
        'DELETE',
        `${SESSIONS_PATH}/scheduler-groups/:id`,
        async (identityId, { params }) => {
          const group = this.#sessions
            .list(identityId)
            .filter(({ record }) => record.schedulerTaskId === params.id);
          await Promise.all(group.map((session) => this.#sessions.delete(session)));
        },
      ),
    ];
  }

  #unreadRoutes(): Route[] {
    return [
      this.#route('GET', '/api/sessions/unread', (identityId) => {
        const unread = this.#sessions
          .list(identityId)
          .filter(({ record }) => record.unreadCount > 0);
        const items = unread.map(({ record: { id, unreadCount } }) => ({
          session_id: id,
          unread_count: unreadCount,
        }));
        return { version: this.#sessions.unreadVersion, items };
      }),
      this.#route('GET', '/api/sessions/remote-unread', (identityId, { url }) => {
        const deviceId = url.searchParams.get('device_id') ?? '';
        return { version: 0, items: this.#computerTasks?.listUnread(identityId, deviceId) ?? [] };
      }),
      this.#route('POST', '/api/sessions/remote-unread/read', async (identityId, call) => {
        const { session_id: id, revision } = readBody(call, remoteReadSchema);
        await this.#computerTasks?.markRead(identityId, id);
        return { status: 'ok', read_version: revision };
      }),
      this.#route('POST', '/api/sessions/read-batch', async (identityId, call) => {
        const { session_ids: ids } = readBody(call, sessionIdsSchema);
        for (const id of ids) {
          const session = this.#sessions.find(identityId, id);
          if (session?.record.unreadCount) session.update({ unreadCount: 0 });
        }
        await Promise.all(
          ids.flatMap(
            (id) => this.#findComputerTasks(identityId, id)?.markRead(identityId, id) ?? [],
          ),
        );
        return { status: 'ok', version: this.#sessions.unreadVersion };
      }),
    ];
  }

  #route(
    method: Route['method'],
    path: string,
    handle: (identityId: string, call: Call) => unknown,
  ): Route {
    return this.#accounts.route(method, path, async ({ identity }, call) => {
      try {
        return json((await handle(identity.id, call)) ?? {});
      } catch (error) {
        throw toSessionError(error);
      }
    });
  }

  /** Returns what serves a session if it runs on one of the user's computers. */
  #findComputerTasks(identityId: string, id: string | undefined): ComputerTasks | undefined {
    return this.#computerTasks?.has(identityId, id) ? this.#computerTasks : undefined;
  }
}

function toItem({ record, status }: Session): SessionItem {
  return {
    id: record.id,
    name: record.name,
    session_status: status,
    agent_id: agentId,
    mode_id: record.modeId,
    thinking_level: record.thinkingLevel,
    scheduler_task_id: record.schedulerTaskId,
    project_id: record.projectId,
    pinned: record.isPinned,
    unread_count: record.unreadCount,
    created_at: record.createdAt,
    updated_at: record.updatedAt,
  };
}

function keyOf({ headers }: Call): string {
  const key = idempotencyKeySchema.safeParse(headers['idempotency-key']);
  if (!key.success) throw new SessionError('INVALID_REQUEST');
  return key.data;
}

function readBody<Body>({ body }: Call, schema: z.ZodType<Body>): Body {
  const parsed = schema.safeParse(parseJson(body.toString()));
  if (!parsed.success) throw new SessionError('INVALID_REQUEST');
  return parsed.data;
}

function readPageRange({ url }: Call): { offset: number; limit: number } {
  return { offset: readNumber(url, 'offset', 0), limit: readNumber(url, 'limit', 100) };
}

function readNumber({ searchParams }: URL, name: string, fallback: number): number {
  const value = Number(searchParams.get(name) ?? fallback);
  if (!Number.isSafeInteger(value) || value < 0) throw new SessionError('INVALID_REQUEST');
  return value;
}
