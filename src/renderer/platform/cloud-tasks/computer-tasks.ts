import { useSyncExternalStore } from 'react';
import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import type { CloudTaskItem } from '#shared/cloud-tasks/task-list.ts';
import { errorMessage } from '#shared/errors.ts';
import type {
  ComputerProject,
  DirectoryCommand,
  DirectoryContext,
  DirectoryPage,
  DirectoryQuery,
  OtherComputer,
} from '#shared/device-sync/directory.ts';
import { usePageSession } from '../identity/page-context.ts';
import type { PageSession } from '../identity/page-session.ts';
import { createPageLogger } from '../logging/page-logger.ts';
import type { RpcApi } from '../rpc/rpc-api.ts';
import type { RemoteProject } from './remote-project.ts';
import { useIsDue } from './use-is-due.ts';

/** The newest entries of the user's other computers. A change makes a new object. */
export interface ComputerTasks {
  /** Those that admit this one. */
  computers: readonly OtherComputer[];
  tasks: readonly CloudTaskItem[];
  projects: readonly RemoteProject[];
}

type ChangeOf<Command> = Command extends unknown ? Omit<Command, 'id' | 'remote'> : never;

const log = createPageLogger('ComputerTasks');
const nothing: ComputerTasks = { computers: [], tasks: [], projects: [] };
/** Older tasks are found on their own computer. */
const newestTasks = 300;

/** Mirrors the tasks and projects of the user's other computers, while somebody listens. */
export class ComputerTaskStore {
  readonly #rpc: RpcApi['desktopMetadata'];
  readonly #changed = new Emitter();
  #listenerCount = 0;
  #feed: { unsubscribe(): void } | undefined;
  #context: DirectoryContext | undefined;
  #tasks = nothing;

  constructor(rpc: RpcApi['desktopMetadata']) {
    this.#rpc = rpc;
  }

  readonly subscribe = (listener: () => void): Dispose => {
    const stop = this.#changed.on(listener);
    if (this.#listenerCount === 0) this.#follow();
    this.#listenerCount += 1;
    return () => {
      stop();
      this.#listenerCount -= 1;
      if (this.#listenerCount === 0) this.#feed?.unsubscribe();
    };
  };

  readonly get = (): ComputerTasks => this.#tasks;

  /** Has the computer that owns the entry change it. Throws if that is off. */
  async change(
    { id, computer }: { id: string; computer: OtherComputer },
    change: ChangeOf<DirectoryCommand>,
  ): Promise<void> {
    const { contextId } = this.#context ?? {};
    if (!contextId) throw new Error('METADATA_DIRECTORY_STALE');
    const remote = { deviceId: computer.deviceId, operationId: crypto.randomUUID() };
    const command = { ...change, id, remote } as DirectoryCommand;
    await this.#rpc.command.mutate({ contextId, command });
    // The computer reports the change a moment later.
    this.#set(applyCommand(this.#tasks, command));
  }

  #follow(): void {
    this.#feed = this.#rpc.changes.subscribe(undefined, {
      onData: (context) => void this.#read(context),
      onError: (error) =>
        log.warn('Lost the directory of the other computers', { error: errorMessage(error) }),
    });
  }

  async #read(context: DirectoryContext): Promise<void> {
    const { contextId, computers } = context;
    // The tasks of another identity must not stay in sight.
    if (contextId !== this.#context?.contextId) this.#set(nothing);
    this.#context = context;
    if (contextId === null || computers.length === 0) return this.#set(nothing);
    const load = (query: Omit<DirectoryQuery, 'offset'>): Promise<DirectoryPage> =>
      this.#rpc.page.query({ contextId, query: { offset: 0, ...query } });
    try {
      const [recent, pinned, { projects }] = await Promise.all([
        load({ kind: 'sessions', limit: newestTasks, pinned: false }),
        load({ kind: 'sessions', limit: newestTasks, pinned: true }),
        load({ kind: 'projects', limit: newestTasks }),
      ]);
      if (this.#context !== context) return;
      this.#set({
        computers,
        tasks: [...pinned.tasks, ...recent.tasks],
        projects: projects.flatMap((project) => toRemoteProject(project, computers)),
      });
    } catch (error) {
      // The next change reads them again.
      log.warn('Failed to read the tasks of other computers', { error: errorMessage(error) });
    }
  }

  #set(tasks: ComputerTasks): void {
    if (tasks === this.#tasks) return;
    this.#tasks = tasks;
    this.#changed.emit();
  }
}

function applyCommand(known: ComputerTasks, command: DirectoryCommand): ComputerTasks {
  const { tasks, projects } = known;
  const { id } = command;
  const changeTask = (change: Partial<CloudTaskItem>): ComputerTasks => ({
    ...known,
    tasks: tasks.map((task) => (task.ref.id === id ? { ...task, ...change } : task)),
  });
  switch (command.kind) {
    case 'rename-session':
      return changeTask({ title: command.name });
    case 'pin-session':
      return changeTask({ isPinned: command.pinned });
    case 'archive-session':
      return { ...known, tasks: tasks.filter(({ ref }) => ref.id !== id) };
    case 'move-session':
      return changeTask({ projectId: command.projectId ?? undefined });
    case 'update-project': {
      const { name } = command;
      return {
        ...known,
        projects: projects.map((each) => (each.id === id ? { ...each, name } : each)),
      };
    }
    case 'archive-project-sessions':
      return { ...known, tasks: tasks.filter(({ projectId }) => projectId !== id) };
    case 'delete-project':
      return { ...known, projects: projects.filter((each) => each.id !== id) };
  }
}

function toRemoteProject(
  { id, deviceId, name, isPinned, createdAt, activityAt }: ComputerProject,
  computers: readonly OtherComputer[],
): RemoteProject[] {
  const computer = computers.find((each) => each.deviceId === deviceId);
  if (!computer) return [];
  const activity = new Date(activityAt);
  const times = { createdAt: new Date(createdAt), updatedAt: activity, activityAt: activity };
  return [
    { id, name, icon: 'folder', iconColor: 'gray', rootPaths: [], ...times, isPinned, computer },
  ];
}

const stores = new WeakMap<PageSession, ComputerTaskStore>();

export function useComputerTaskStore(): ComputerTaskStore {
  const session = usePageSession();
  let store = stores.get(session);
  if (!store) stores.set(session, (store = new ComputerTaskStore(session.rpc.desktopMetadata)));
  return store;
}

const noSubscription = () => () => {};

/** Returns the tasks and projects of the user's other computers. */
export function useComputerTasks(): ComputerTasks {
  const store = useComputerTaskStore();
  const isDue = useIsDue(store.get() !== nothing);
  return useSyncExternalStore(isDue ? store.subscribe : noSubscription, store.get);
}
