import { randomUUID } from 'node:crypto';
import type { Power } from '#platform/shell/api.ts';
import { linkedAbort } from '#shared/async/abort.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { eventStream } from '#shared/async/event-stream.ts';
import { SingleFlight } from '#shared/async/single-flight.ts';
import type { ChatMode } from '#shared/cloud-sessions/protocol.ts';
import { type CloudScope, sameCloudScope } from '#shared/cloud-tasks/cloud-scope.ts';
import type {
  CloudDirectoryHead,
  CloudFeedInput,
  CloudFeedPage,
  CloudSessionPresence,
  CloudSidebarAction,
  CloudSidebarActionResult,
} from '#shared/cloud-tasks/directory.ts';
import type { CloudTaskItem } from '#shared/cloud-tasks/task-list.ts';
import { CloudTaskError } from '../connection/cloud-task-error.ts';
import { toCloudTaskError } from '../provider/provider-error.ts';
import {
  CloudNotificationService,
  type NotificationServiceOptions,
} from './cloud-notification-service.ts';
import {
  createCloudDirectoryProvider,
  createDirectoryCall,
  type DirectoryCallOptions,
  type DirectoryProvider,
  type DirectoryRequest,
} from './directory-provider.ts';
import { CloudDirectoryRefreshCoordinator } from './directory-refresh-coordinator.ts';
import { createRemoteTaskDirectoryProvider } from './remote-directory-provider.ts';
import { type TaskNoticeOptions, TaskNotices } from './task-notices.ts';

interface DirectoryConfiguration {
  apiBaseUrl: string;
  notifyWsUrl: string;
  /** The computer whose tasks are listed, unless they run in the cloud. */
  deviceId?: string;
}

interface Options
  extends
    Omit<NotificationServiceOptions, 'configuration'>,
    Pick<DirectoryCallOptions, 'createSession' | 'runRequest'>,
    Pick<TaskNoticeOptions, 'hasSchedules' | 'notify'> {
  /** Returns undefined while there is no service for background tasks. */
  configuration: () => DirectoryConfiguration | undefined;
  /** Finds a project of this computer by the id under which the others know it. */
  findLocalProjectId?: (publicId: string) => string | undefined;
  power?: Pick<Power, 'onSuspending' | 'onResumed'>;
}

/** The list of newest tasks is complete for nearly all users. */
const headSize = 100;

interface Scoped {
  scope: CloudScope;
}

/** The tasks that run in the background, as the sidebar and other lists show them. */
export class CloudTaskDirectoryService {
  readonly refresh: CloudDirectoryRefreshCoordinator;
  readonly notifications: CloudNotificationService;
  readonly #options: Options;
  readonly #notices: TaskNotices;
  readonly #published = new Emitter<CloudDirectoryHead>();
  readonly #reads = new SingleFlight<string, CloudTaskItem>();
  /** Each registration of a window is an object of its own. */
  readonly #windows = new Map<string, object>();
  readonly #disposals: Dispose[];
  /** Aborts when everything that was read becomes void. */
  #period = new AbortController();
  #scope: CloudScope;
  #provider: DirectoryProvider | undefined;
  #stopWatching: Dispose | undefined;

  constructor(options: Options) {
    this.#options = options;
    const { context, configuration, power, log } = options;
    this.#scope = context.getScopeSnapshot().scope;
    this.notifications = new CloudNotificationService(options);
    this.#notices = new TaskNotices({
      ...options,
      notifications: this.notifications,
      get: (taskId) => this.#requireProvider().get(this.#createRequest(), taskId),
    });
    this.refresh = new CloudDirectoryRefreshCoordinator({
      deviceId: () => configuration()?.deviceId,
      scope: () => context.getScopeSnapshot().scope,
      ready: () => context.getScopeSnapshot().ready && configuration() !== undefined,
      isNotified: () => this.notifications.isConnected,
      publish: (head) => {
        this.#notices.observe([...head.items, ...head.updated]);
        this.#published.emit(head);
      },
      onActive: (taskId) => this.#notices.expect(taskId),
      list: (signal) => this.#requireProvider().list(this.#createRequest(signal), headSize),
      get: (taskId, signal) => this.#requireProvider().get(this.#createRequest(signal), taskId),
      log,
    });
    this.#disposals = [
      context.subscribeContext(({ scope }) => {
        if (sameCloudScope(scope, this.#scope)) this.refresh.unblock();
        else this.reset();
      }),
      this.#followNotifications(),
      ...(power ? [retainDirectoryPower(power, this.refresh)] : []),
    ];
  }

  registerWindow(owner: string): void {
    this.#windows.set(owner, {});
    this.refresh.registerWindow(owner);
  }

  releaseWindow(owner: string): void {
    this.#windows.delete(owner);
    this.refresh.releaseWindow(owner);
    this.#followWatchers();
  }

  /** Starts over after a change of the identity or the configuration. */
  reset(): void {
    const { scope } = this.#options.context.getScopeSnapshot();
    const identityChanged = !sameCloudScope(scope, this.#scope);
    this.#scope = scope;
    this.#period.abort();
    this.#period = new AbortController();
    this.#provider = undefined;
    this.#notices.clear();
    this.refresh.reset(identityChanged);
    this.#followWatchers();
    this.notifications.configurationChanged();
  }

  dispose(): void {
    disposeAll(this.#disposals);
    this.#period.abort();
    this.#notices.dispose();
    this.refresh.dispose();
    this.notifications.dispose();
  }

  /** Yields the newest tasks, and again after each change. The list is kept current only while somebody reads it. */
  async *followHead(owner: string, signal?: AbortSignal): AsyncGenerator<CloudDirectoryHead, void> {
    const subscriptionId = randomUUID();
    const { signal: ended, abort: end } = linkedAbort(signal);
    const heads = eventStream(this.#published.on, ended);
    this.refresh.watch(owner, subscriptionId, true);
    this.#followWatchers();
    try {
      // A window that subscribes again after a failure does so at the user's request.
      const { hasFailed } = this.refresh;
      if (hasFailed) this.notifications.maintain();
      // The refreshes go on in the background if this one fails.
      (hasFailed ? this.refresh.retryHead() : this.refresh.head()).catch(() => {});
      yield this.refresh.getSnapshot();
      yield* heads;
    } finally {
      end();
      this.refresh.watch(owner, subscriptionId, false);
      this.#followWatchers();
    }
  }

  /** Returns one page of a section. */
  async feed(owner: string, input: CloudFeedInput): Promise<CloudFeedPage> {
    const { log } = this.#options;
    const { section, offset, limit } = input;
    const startedAt = performance.now();
    const facts = { requestId: randomUUID(), owner, ...input };
    const getDuration = (): number => Math.round(performance.now() - startedAt);
    log.info('Cloud sidebar feed read started', facts);
    let providerEntered = false;
    try {
      const page = await this.#call(owner, input, (provider, request) => {
        if (!provider.feed) throw new CloudTaskError('CAPABILITY_UNAVAILABLE');
        providerEntered = true;
        return provider.feed(request, { section, offset, limit });
      });
      const { items, hasMore } = page;
      const result = { count: items.length, hasMore, durationMs: getDuration() };
      log.info('Cloud sidebar feed read completed', { ...facts, ...result });
      return { ...input, ...page };
    } catch (error) {
      const { code } = toCloudTaskError(error);
      const failure = { providerEntered, code, durationMs: getDuration() };
      log.warn('Cloud sidebar feed read failed', { ...facts, ...failure });
      throw error;
    }
  }

  /** Returns those of the sessions that still exist. */
  async sessionPresence(owner: string, input: CloudSessionPresence): Promise<CloudSessionPresence> {
    const { scope, sessionIds } = input;
    const present = await this.#call(owner, input, (provider, request) => {
      if (!provider.presence) throw new CloudTaskError('CAPABILITY_UNAVAILABLE');
      return provider.presence(request, sessionIds);
    });
    return { scope, sessionIds: present };
  }

  /** Callers that ask for the same task at the same time share one request. */
  async get(
    owner: string,
    { scope, taskId }: Scoped & { taskId: string },
  ): Promise<Scoped & { task: CloudTaskItem }> {
    const key = JSON.stringify([scope, this.refresh.getSnapshot().directoryGeneration, taskId]);
    const task = await this.#call(owner, { scope }, (provider, request) =>
      this.#reads.run(key, async () => {
        const known = this.refresh.getSnapshot();
        const read = await provider.get(request, taskId);
        // A list that was read meanwhile may be newer.
        if (known === this.refresh.getSnapshot()) this.refresh.observeTask(read);
        return read;
      }),
    );
    return { scope, task };
  }

  /** Lists the models that a new task can use. */
  models(owner: string, { scope }: Scoped, signal?: AbortSignal): Promise<ChatMode[]> {
    return this.#call(owner, { scope }, (provider, request) => provider.models(request), signal);
  }

  async markRead(
    owner: string,
    { scope, taskIds }: Scoped & { taskIds: readonly string[] },
  ): Promise<void> {
    await this.#call(owner, { scope }, (provider, request) => provider.markRead(request, taskIds));
    this.refresh.invalidate();
  }

  /** Never throws. Without an answer, the action may have taken effect. */
  async sidebarAction(
    owner: string,
    action: CloudSidebarAction,
  ): Promise<CloudSidebarActionResult> {
    const { scope } = action;
    let hasStarted = false;
    try {
      const delivery = await this.#call(owner, action, async (provider, request) => {
        if (!provider.action) return 'rejected';
        hasStarted = true;
        return provider.action(request, action);
      });
      if (delivery === 'accepted' && action.kind === 'delete-session')
        this.refresh.remove(action.taskId);
      else if (delivery !== 'rejected')
        this.refresh.invalidate(action.kind === 'delete-group' ? undefined : action.taskId);
      return { scope, delivery };
    } catch {
      return { scope, delivery: hasStarted ? 'unknown' : 'rejected' };
    }
  }

  /**
   * Runs an operation for a window. Throws `STALE_CONTEXT` if the window, the identity or the configuration has changed
   * meanwhile.
   */
  async #call<Result>(
    owner: string,
    { scope }: Scoped,
    operation: (provider: DirectoryProvider, request: DirectoryRequest) => Promise<Result>,
    signal?: AbortSignal,
  ): Promise<Result> {
    const registration = this.#assertCaller(owner, scope);
    const request = this.#createRequest(signal);
    const assertCurrent = (): void => {
      const isSameWindow = this.#windows.get(owner) === registration;
      if (!isSameWindow || !request.isCurrent()) throw new CloudTaskError('STALE_CONTEXT');
    };
    try {
      const result = await operation(this.#requireProvider(), request);
      assertCurrent();
      return result;
    } catch (error) {
      assertCurrent();
      throw toCloudTaskError(error);
    }
  }

  #assertCaller(owner: string, scope: CloudScope): object {
    const registration = this.#windows.get(owner);
    const { ready, scope: current } = this.#options.context.getScopeSnapshot();
    if (!registration || !ready || !sameCloudScope(scope, current))
      throw new CloudTaskError('STALE_CONTEXT');
    return registration;
  }

  #createRequest(caller?: AbortSignal): DirectoryRequest {
    const { context } = this.#options;
    const period = this.#period.signal;
    const scope = this.#scope;
    return {
      signal: linkedAbort(period, caller).signal,
      isCurrent: () => !period.aborted && sameCloudScope(scope, context.getScopeSnapshot().scope),
    };
  }

  #requireProvider(): DirectoryProvider {
    if (this.#provider) return this.#provider;
    const { configuration: getConfiguration, createSession, runRequest, log } = this.#options;
    const { findLocalProjectId } = this.#options;
    const configuration = getConfiguration();
    if (!configuration) throw new CloudTaskError('CAPABILITY_UNAVAILABLE');
    const { apiBaseUrl, deviceId } = configuration;
    const call = createDirectoryCall({ apiBaseUrl, createSession, runRequest });
    this.#provider =
      deviceId === undefined
        ? createCloudDirectoryProvider(call, findLocalProjectId)
        : createRemoteTaskDirectoryProvider({ call, deviceId, scope: () => this.#scope, log });
    return this.#provider;
  }

  /** Has the list read again when something is announced that it shows. */
  #followNotifications(): Dispose {
    const { on } = this.notifications;
    const invalidate = ({ sessionId }: { sessionId?: string }): void =>
      this.refresh.invalidate(sessionId);
    const stops = [
      on('connected', () => this.refresh.unblock()),
      on('disconnected', () => this.refresh.onNotificationsLost()),
      on('session_feed_changed', ({ reason, sessionId }) => {
        if (reason === 'deleted' && sessionId !== undefined) this.refresh.remove(sessionId);
        this.refresh.invalidate();
      }),
      on('session_name', invalidate),
      on('session_status', invalidate),
      on('new_message', invalidate),
    ];
    return () => disposeAll(stops);
  }

  /** Receives notifications only while somebody looks at the list. */
  #followWatchers(): void {
    if (this.refresh.isWatched) this.#stopWatching ??= this.notifications.watch();
    else if (this.#stopWatching) {
      void this.#notices.expectRuns().then(this.#stopWatching);
      this.#stopWatching = undefined;
    }
  }
}

/** Pauses the refreshes while the computer sleeps. */
function retainDirectoryPower(
  { onSuspending, onResumed }: Pick<Power, 'onSuspending' | 'onResumed'>,
  refresh: CloudDirectoryRefreshCoordinator,
): Dispose {
  const stops = [
    onSuspending(() => refresh.suspend(true)),
    onResumed(() => refresh.suspend(false)),
  ];
  return () => disposeAll(stops);
}
