import { randomUUID } from 'node:crypto';
import * as z from 'zod';
import { idempotencyKeySchema } from '#shared/cloud-sessions/protocol.ts';
import {
  type DirectoryRow,
  maxReportItems,
  METADATA_PATH,
  METADATA_STREAM,
  reportItemSchema,
  reportSchema,
  sidebarPreferencesSchema,
} from '#shared/device-sync/metadata-api.ts';
import { SIDEBAR_SORT_CHANGED } from '#shared/device-sync/sidebar-order.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { parseJson } from '#shared/json.ts';
import { type Call, HttpError, json, type Route } from '../core/call.ts';
import type { DeviceService } from '../devices/device-service.ts';
import type { SessionService } from '../sessions/session-service.ts';
import type { Access, Accounts } from '../sign-in/accounts.ts';
import { askComputer, type ComputerCommand } from './computer-commands.ts';
import { DirectoryLists, type ListFilter, listQuerySchema } from './directory-lists.ts';
import { DirectoryStore } from './directory-store.ts';

interface Options {
  folder: string;
  accounts: Accounts;
  devices: DeviceService;
  /** The tasks in the background, which the directory lists beside those of the computers. */
  sessions: Pick<SessionService, 'list'>;
}

type Handler = (access: Access, call: Call) => unknown;

const recordsPerPage = 200;
/** A computer reports many entries one after another. */
const announceDelayMs = 300;

const projectNameSchema = z.object({ name: z.string().trim().min(1).max(1000) });
const sessionChangeSchema = z.object({
  name: z.string().trim().min(1).max(1000).optional(),
  pinned: z.boolean().optional(),
});

/**
 * Lists the tasks and projects of all of a user's computers, and those in the background. A computer's entries are changed
 * only by its own reports; commands from elsewhere are passed on to it.
 */
export class DirectoryService {
  readonly #options: Options;
  readonly #changed = new Map<string, { timer: NodeJS.Timeout; deviceIds: Set<string> }>();
  readonly #states = new Map<string, unknown>();
  readonly #stops: Dispose[];
  #store: DirectoryStore | undefined;

  constructor(options: Options) {
    this.#options = options;
    this.#stops = [
      options.devices.changed.on(({ identityId, deviceId, kind }) => {
        if (kind === 'deleted') this.#openStore().removeDevice(identityId, deviceId);
        if (kind === 'deleted' || kind === 'presence') this.#announce(identityId, deviceId);
      }),
      options.devices.sessions.changed.on(({ identityId, sessionId, hasNewRecord }) => {
        if (hasNewRecord && sessionId !== undefined) this.#noteState(identityId, sessionId);
      }),
    ];
  }

  get routes(): Route[] {
    const { projects, sessions } = METADATA_PATH;
    const project = `${projects}/:id`;
    const member = `${project}/sessions/:sessionId`;
    return [
      this.#route('POST', METADATA_PATH.reports, (access, call) => this.#report(access, call)),
      this.#route('GET', METADATA_PATH.records, ({ identity }, call) =>
        this.#listRecords(identity.id, call),
      ),
      this.#route('GET', METADATA_PATH.preferences, ({ identity }) =>
        this.#openStore().readPreferences(identity.id),
      ),
      this.#route('PATCH', METADATA_PATH.preferences, ({ identity }, call) =>
        this.#changePreferences(identity.id, readBody(call, sidebarPreferencesSchema)),
      ),
      this.#list(projects, ({ type }) => type === 'session_project'),
      this.#list(
        `${project}/sessions`,
        (row, projectId) => row.type === 'session' && row.session_project_id === projectId,
      ),
      this.#list(`${sessions}/recent`, (row) => row.type === 'session' && !row.pinned),
      this.#list(`${sessions}/pinned`, ({ pinned }) => pinned),
      this.#list(sessions, ({ type }) => type === 'session'),
      this.#command('POST', projects, {
        toComputer: (call) => ['createProject', readBody(call, projectNameSchema)],
        handle: (identityId, call) =>
          this.#openStore().once(identityId, findKey(call), () => {
            const { name } = readBody(call, projectNameSchema);
            return this.#createProject(identityId, name);
          }),
      }),
      this.#command('PATCH', project, {
        toComputer: (call) => [
          'updateProject',
          { projectId: call.params.id, ...readBody(call, projectNameSchema) },
        ],
        handle: (identityId, call) =>
          this.#renameProject(
            identityId,
            call.params.id ?? '',
            readBody(call, projectNameSchema).name,
          ),
      }),
      this.#command('DELETE', project, {
        toComputer: (call) => ['removeProject', { projectId: call.params.id }],
        handle: (identityId, call) => this.#deleteProject(identityId, call.params.id ?? ''),
      }),
      this.#command('POST', `${project}/sessions/archive`, {
        toComputer: (call) => ['archiveProjectSessions', { projectId: call.params.id }],
      }),
      this.#command('PUT', member, {
        toComputer: ({ params }) => ['updateSession', toMove(params.sessionId, params.id ?? null)],
        handle: (identityId, call) => this.#moveTask(identityId, call, call.params.id ?? null),
      }),
      this.#command('DELETE', member, {
        toComputer: ({ params }) => [
          'updateSession',
          { ...toMove(params.sessionId, null), expectedProjectId: params.id },
        ],
        handle: (identityId, call) => this.#moveTask(identityId, call, null),
      }),
      this.#command('PATCH', `${sessions}/:id`, {
        toComputer(call) {
          const { name, pinned } = readBody(call, sessionChangeSchema);
          const patch = { ...(name && { title: name }), ...(pinned !== undefined && { pinned }) };
          return [
            'updateSession',
            { sessionId: call.params.id, updateMask: Object.keys(patch), patch },
          ];
        },
      }),
      this.#command('POST', `${sessions}/:id/archive`, {
        toComputer: (call) => ['archiveSession', { sessionId: call.params.id }],
      }),
    ];
  }

  #changePreferences(
    identityId: string,
    change: z.infer<typeof sidebarPreferencesSchema>,
  ): z.infer<typeof sidebarPreferencesSchema> {
    const preferences = { ...this.#openStore().readPreferences(identityId), ...change };
    this.#openStore().writePreferences(identityId, preferences);
    const event = { eventType: SIDEBAR_SORT_CHANGED, eventKey: '', data: new Uint8Array() };
    this.#options.devices.push(identityId, [{ streamId: METADATA_STREAM, ...event }]);
    return preferences;
  }

  close(): void {
    disposeAll(this.#stops);
    for (const { timer } of this.#changed.values()) clearTimeout(timer);
    this.#store?.close();
  }

  #list(path: string, isListed: ListFilter): Route {
    return this.#route('GET', path, ({ identity }, { url, params }) => {
      const query = listQuerySchema.safeParse({
        ...Object.fromEntries(url.searchParams),
        view_desktop_device_ids: url.searchParams.getAll('view_desktop_device_id'),
      });
      if (!query.success) return refuse('INVALID_REQUEST');
      const list = { projectId: params.id ?? null, isListed };
      return this.#openLists().list(identity.id, list, query.data);
    });
  }

  #route(method: Route['method'], path: string, handle: Handler): Route {
    return this.#options.accounts.route(method, path, async (access, call) =>
      json((await handle(access, call)) ?? {}),
    );
  }

  /** Returns a route for a change. The header names the computer that owns the entry. */
  #command(
    method: Route['method'],
    path: string,
    {
      toComputer,
      handle,
    }: {
      toComputer: (call: Call) => ComputerCommand;
      /** Changes what belongs to no computer. */
      handle?: (identityId: string, call: Call) => unknown;
    },
  ): Route {
    return this.#route(method, path, async ({ identity }, call) => {
      const deviceId = call.headers['x-device-id'];
      if (typeof deviceId === 'string') {
        const key = findKey(call) ?? refuse('INVALID_REQUEST');
        const { devices } = this.#options;
        return askComputer({ devices, identityId: identity.id, deviceId, key }, toComputer(call));
      }
      if (!handle) return refuse('INVALID_REQUEST');
      const answer = await handle(identity.id, call);
      this.#announce(identity.id, '');
      return answer;
    });
  }

  #report({ identity, sessionId }: Access, call: Call): unknown {
    const body = readBody(
      call,
      reportSchema.extend({ items: z.array(z.unknown()).max(maxReportItems) }),
    );
    const { device_id: deviceId } = body;
    // The computer reports again as soon as the gateway knows it.
    if (!this.#options.devices.isSignedInAs(identity.id, deviceId, sessionId))
      return refuse('DEVICE_NOT_REGISTERED', 425);
    const items = body.items.map((item, index) => {
      const parsed = reportItemSchema.safeParse(item);
      const isOwn = parsed.data?.device_id === deviceId && parsed.data.user_id === identity.userId;
      if (parsed.success && isOwn) return parsed.data;
      const message = parsed.error ? z.prettifyError(parsed.error) : 'The entry has another owner';
      return refuse('INVALID_REPORT', 400, { index, message });
    });
    const receipts = this.#openStore().report(identity.id, deviceId, items);
    if (receipts.some(({ result }) => result === 'applied')) this.#announce(identity.id, deviceId);
    return { receipts };
  }

  #listRecords(identityId: string, { url }: Call): unknown {
    const read = (name: string): string => url.searchParams.get(name) ?? '';
    const page = { after: read('cursor'), limit: recordsPerPage };
    const rows = this.#openStore().listOfDevice(identityId, read('device_id'), read('type'), page);
    const items = rows.filter(({ metadata }) => metadata.session_namespace === read('namespace'));
    return { items, next_cursor: rows.length === recordsPerPage ? rows.at(-1)!.id : null };
  }

  #findProject(identityId: string, id: string): DirectoryRow | undefined {
    const isOwn = (row: DirectoryRow): boolean => row.source === 'cloud' && row.id === id;
    return this.#openStore().list(identityId).find(isOwn);
  }

  #createProject(identityId: string, name: string): object {
    const now = new Date().toISOString();
    const id = randomUUID();
    const own = { type: 'session_project', id, source: 'cloud', pinned: false } as const;
    const row = { ...own, name, metadata: {}, created_at: now, updated_at: now };
    this.#openStore().putProject(identityId, id, row, now);
    return { session_project_id: id, updated_at: now };
  }

  #renameProject(identityId: string, id: string, name: string): object {
    const known = this.#findProject(identityId, id);
    if (!known) return refuse('PROJECT_NOT_FOUND', 404);
    const now = new Date().toISOString();
    this.#openStore().putProject(identityId, id, { ...known, name, updated_at: now }, now);
    return { session_project_id: id, updated_at: now };
  }

  #deleteProject(identityId: string, id: string): object {
    if (!this.#findProject(identityId, id)) return refuse('PROJECT_NOT_FOUND', 404);
    const now = new Date().toISOString();
    this.#openStore().putProject(identityId, id, null, now);
    return { session_project_id: id, updated_at: now };
  }

  #moveTask(identityId: string, { params }: Call, projectId: string | null): object {
    const sessionId = params.sessionId ?? '';
    const session = this.#options.sessions
      .list(identityId)
      .find(({ record }) => record.id === sessionId);
    if (!session) return refuse('SESSION_NOT_FOUND', 404);
    if (projectId !== null && !this.#findProject(identityId, projectId))
      return refuse('PROJECT_NOT_FOUND', 404);
    session.update({ projectId: projectId ?? undefined });
    const updatedAt = new Date().toISOString();
    return { session_id: sessionId, session_project_id: projectId, updated_at: updatedAt };
  }

  /** Lists show whether a task is working, and whether it is unread. */
  #noteState(identityId: string, sessionId: string): void {
    const session = this.#options.devices.sessions.find(identityId, sessionId);
    const key = JSON.stringify([identityId, sessionId]);
    const { runtimeState, unread = false } = session?.record ?? {};
    const state = runtimeState && `${runtimeState} ${unread}`;
    if (this.#states.get(key) === state) return;
    if (state === undefined) this.#states.delete(key);
    else this.#states.set(key, state);
    if (session) this.#announce(identityId, session.deviceId);
  }

  /** Tells the user's other computers that the directory has changed. Those that are off read it when they return. */
  #announce(identityId: string, deviceId: string): void {
    const known = this.#changed.get(identityId);
    if (known) return void known.deviceIds.add(deviceId);
    const deviceIds = new Set([deviceId]);
    const timer = setTimeout(() => {
      this.#changed.delete(identityId);
      const { devices } = this.#options;
      for (const { deviceId: target, kind, presence } of devices.list(identityId)) {
        const isConcerned = deviceIds.size > 1 || !deviceIds.has(target);
        if (kind !== 'computer' || presence !== 'online' || !isConcerned) continue;
        const event = { eventType: 'directory_changed', eventKey: '', data: new Uint8Array() };
        devices.push(identityId, [{ streamId: METADATA_STREAM, ...event }], target);
      }
    }, announceDelayMs);
    this.#changed.set(identityId, { timer: timer.unref(), deviceIds });
  }

  #openLists(): DirectoryLists {
    return new DirectoryLists({ ...this.#options, store: this.#openStore() });
  }

  #openStore(): DirectoryStore {
    return (this.#store ??= new DirectoryStore(this.#options.folder));
  }
}

function toMove(sessionId: string | undefined, projectId: string | null): object {
  return { sessionId, updateMask: ['projectId'], patch: { projectId } };
}

function findKey({ headers }: Call): string | undefined {
  const key = headers['idempotency-key'];
  if (key === undefined) return undefined;
  return idempotencyKeySchema.safeParse(key).data ?? refuse('INVALID_REQUEST');
}

function readBody<Body>({ body }: Call, schema: z.ZodType<Body>): Body {
  return schema.safeParse(parseJson(body.toString())).data ?? refuse('INVALID_REQUEST');
}

function refuse(code: string, status = 400, detail?: object): never {
  throw new HttpError(code, json({ code, ...(detail && { detail }) }, status));
}
