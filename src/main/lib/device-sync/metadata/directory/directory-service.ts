import { randomUUID } from 'node:crypto';
import * as z from 'zod';
import { ServiceError } from '#main/auth/api/service-client.ts';
import { sessionStatusSchema } from '#shared/cloud-sessions/protocol.ts';
import type { CloudTaskItem } from '#shared/cloud-tasks/task-list.ts';
import type {
  ComputerProject,
  DirectoryCommand,
  DirectoryPage,
  DirectoryQuery,
  OtherComputer,
} from '#shared/device-sync/directory.ts';
import type { DeviceView } from '#shared/device-sync/gateway-frames.ts';
import {
  DEVICE_HEADER,
  type DirectoryPage as ListedPage,
  directoryPageSchema,
  type DirectoryRow,
  METADATA_PATH,
} from '#shared/device-sync/metadata-api.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { MetadataClient } from '../metadata-client.ts';
import { sendProjectCommand } from '../project-commands.ts';
import type { DesktopMetadataDirectoryCacheRepository } from './directory-cache.ts';

interface Options {
  client: Pick<MetadataClient, 'call'>;
  /** This computer, whose entries the directory leaves out. */
  deviceId: string;
  /** The app mode. */
  namespace: string;
  listDevices: () => Promise<readonly DeviceView[]>;
  cache: DesktopMetadataDirectoryCacheRepository;
  /** Receives the newest tasks each time they have been read. */
  onNewestRead?: (tasks: { token: string; name: string }[]) => void;
  log: CategoryLogger;
}

const maxLoads = 16;
const taskAnswerSchema = z.looseObject({ id: z.string() });

/** Lists the tasks and projects of the user's other computers, and has these carry out what the user changes. */
export class DesktopMetadataDirectoryService {
  readonly contextId = randomUUID();
  readonly #options: Options;
  readonly #loads = new Map<string, Promise<DirectoryPage>>();
  #computers: Promise<readonly OtherComputer[]> | undefined;
  #known: readonly OtherComputer[];

  constructor(options: Options) {
    this.#options = options;
    this.#known = options.cache.listComputers();
  }

  /** Has everything read again that is asked for from now on. */
  changed(kind: 'all' | 'entries' = 'all'): void {
    this.#loads.clear();
    if (kind === 'all') this.#computers = undefined;
  }

  /** Never throws. While the devices cannot be read, the last known ones hold. */
  listComputers(): Promise<readonly OtherComputer[]> {
    this.#computers ??= this.#readComputers();
    return this.#computers;
  }

  /** Returns a page. Callers that ask for the same one at the same time share a request. */
  load(query: DirectoryQuery): Promise<DirectoryPage> {
    const { kind, offset, limit, pinned = null } = query;
    const key = JSON.stringify([kind, offset, limit, pinned]);
    const known = this.#loads.get(key);
    if (known) return known;
    if (this.#loads.size >= maxLoads)
      return Promise.reject(new CodedError('METADATA_DIRECTORY_BUSY'));
    const load = this.#load(query).finally(() => {
      if (this.#loads.get(key) === load) this.#loads.delete(key);
    });
    this.#loads.set(key, load);
    return load;
  }

  /** Has the computer that owns an entry change it. Fails at once while that is off. */
  async command(command: DirectoryCommand): Promise<void> {
    try {
      if (command.kind === 'rename-session')
        await this.#changeTask(command, { name: command.name });
      else if (command.kind === 'pin-session')
        await this.#changeTask(command, { pinned: command.pinned });
      else if (command.kind === 'archive-session') await this.#changeTask(command, 'archive');
      else await sendProjectCommand(this.#options.client, command);
    } catch (error) {
      if (!(error instanceof ServiceError)) throw error;
      const isOffline = error.failure.code === 'DEVICE_OFFLINE';
      const code = isOffline ? 'METADATA_COMPUTER_OFFLINE' : 'METADATA_COMMAND_FAILED';
      throw new CodedError(code, { cause: error });
    }
  }

  async #changeTask(
    { id, remote }: DirectoryCommand,
    change: { name: string } | { pinned: boolean } | 'archive',
  ): Promise<void> {
    const path = `${METADATA_PATH.sessions}/${encodeURIComponent(id)}`;
    const request = {
      ...(change === 'archive'
        ? { method: 'POST', path: `${path}/archive` }
        : { method: 'PATCH', path, json: change }),
      headers: { [DEVICE_HEADER]: remote.deviceId, 'Idempotency-Key': remote.operationId },
    };
    const answer = await this.#options.client.call(request, taskAnswerSchema);
    const expected = change === 'archive' ? { archived: true } : change;
    const isDone = Object.entries(expected).every(([field, value]) => answer[field] === value);
    if (answer.id !== id || !isDone) throw new CodedError('METADATA_COMMAND_FAILED');
  }

  async #readComputers(): Promise<readonly OtherComputer[]> {
    const { deviceId: ownId, listDevices, log } = this.#options;
    try {
      const devices = await listDevices();
      // One that does not share its tasks any more cannot be reached, and its names concern nobody else.
      this.#known = devices
        .filter(
          ({ kind, deviceId, connectable }) =>
            kind === 'computer' && deviceId !== ownId && connectable,
        )
        .map(({ deviceId, deviceName: name, presence }) => ({
          deviceId,
          name,
          isOnline: presence === 'online',
        }));
    } catch (error) {
      log.info('Failed to read the other computers', { error: errorMessage(error) });
      this.#computers = undefined;
    }
    return this.#known;
  }

  async #load(query: DirectoryQuery): Promise<DirectoryPage> {
    const { kind, offset, pinned } = query;
    const computers = new Map(
      (await this.listComputers()).map((computer) => [computer.deviceId, computer]),
    );
    if (computers.size === 0) return { tasks: [], projects: [], hasMore: false };
    const page = await this.#readPage(query, computers);
    const tasks: CloudTaskItem[] = [];
    const projects: ComputerProject[] = [];
    for (const row of page.items) {
      const computer = computers.get(row.device_id ?? '');
      if (!computer) continue;
      if (row.type === 'session') tasks.push(toTask(row, computer));
      else projects.push(toProject(row, computer));
    }
    if (kind === 'sessions' && offset === 0 && !pinned)
      this.#options.onNewestRead?.(tasks.map(({ ref, title: name }) => ({ token: ref.id, name })));
    return { tasks, projects, hasMore: offset + page.items.length < page.total };
  }

  /** Returns the entries as they were last known while the directory cannot be reached. */
  async #readPage(
    { kind, offset, limit, pinned }: DirectoryQuery,
    computers: ReadonlyMap<string, OtherComputer>,
  ): Promise<Pick<ListedPage, 'items' | 'total'>> {
    const { client, cache, log } = this.#options;
    const parameters = new URLSearchParams({
      offset: String(offset),
      limit: String(limit),
      namespace: this.#options.namespace,
      view_cloud: 'false',
      ...(pinned !== undefined && { pinned: String(pinned) }),
    });
    for (const id of computers.keys()) parameters.append('view_desktop_device_id', id);
    const path = `${METADATA_PATH[kind]}?${parameters}`;
    try {
      const page = await client.call({ method: 'GET', path }, directoryPageSchema);
      if (offset === 0) cache.write({ kind, pinned }, page.items, computers);
      return page;
    } catch (error) {
      const { reason, status = 0 } = error instanceof ServiceError ? error.failure : {};
      if (reason !== 'unreachable' && status < 500) throw error;
      log.info('Failed to read the directory', { error: errorMessage(error) });
      const items = cache.read({ kind, pinned });
      return { items: items.slice(offset, offset + limit), total: items.length };
    }
  }
}

function toTask(row: DirectoryRow, computer: OtherComputer): CloudTaskItem {
  const { id, name, pinned, created_at, session_project_id: projectId, extra_data = {} } = row;
  const { scheduler_task_id: schedulerTaskId } = extra_data;
  return {
    ref: { id },
    title: name,
    // Nobody knows what a task does while its computer is off.
    status: (computer.isOnline && sessionStatusSchema.safeParse(row.session_status).data) || 'idle',
    isPinned: pinned,
    unreadCount: row.unread ? 1 : 0,
    createdAt: created_at,
    updatedAt: activityOf(row),
    ...(typeof schedulerTaskId === 'string' && { schedulerTaskId }),
    ...(projectId && { projectId }),
    computer,
  };
}

function toProject(row: DirectoryRow, { deviceId }: OtherComputer): ComputerProject {
  const { id, name, pinned: isPinned, created_at: createdAt } = row;
  return { id, deviceId, name, isPinned, createdAt, activityAt: activityOf(row) };
}

function activityOf({ metadata, updated_at: updatedAt }: DirectoryRow): string {
  return typeof metadata.activity_at === 'string' ? metadata.activity_at : updatedAt;
}
