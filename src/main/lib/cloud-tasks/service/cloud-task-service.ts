import type * as z from 'zod';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import type {
  CloudCreateResult,
  CloudDelivery,
  cloudWindowCreateAttemptsInputSchema,
  dismissWindowCreateAttemptInputSchema,
} from '#shared/cloud-tasks/attempts.ts';
import { type CloudScope, sameCloudScope } from '#shared/cloud-tasks/cloud-scope.ts';
import type {
  CloudSidebarAction,
  CloudSidebarActionResult,
} from '#shared/cloud-tasks/directory.ts';
import type {
  cloudAnswerQuestionInputSchema,
  cloudOpenTaskInputSchema,
  cloudRespondConfirmationInputSchema,
  cloudSessionPageInputSchema,
} from '#shared/cloud-tasks/task-inputs.ts';
import type {
  CloudContinueTaskInput,
  CloudCreateTaskInput,
} from '#shared/cloud-tasks/window-draft.ts';
import { errorCode } from '#shared/errors.ts';
import { CLOUD_TASK_EVENTS } from '#shared/tracking-events/cloud-tasks.ts';
import type { CloudContext, CloudScopeSnapshot } from '../connection/cloud-context.ts';
import { CloudTaskError } from '../connection/cloud-task-error.ts';
import type { EventsPage } from '../connection/session-source.ts';
import type { CloudNotificationService } from '../directory/cloud-notification-service.ts';
import type { CloudTaskFileService } from '../files/cloud-task-file-service.ts';
import type { CloudTaskOutputService, SidebarFile } from '../files/cloud-task-output-service.ts';
import type { AgentEventListener } from '../provider/agent-events.ts';
import type { CloudAttemptService } from '../provider/cloud-attempts.ts';
import type {
  CloudSessionProvider,
  CloudSessionSnapshot,
} from '../provider/cloud-session-provider.ts';
import { toCloudTaskError } from '../provider/provider-error.ts';
import type { CloudTaskChange } from '../provider/session-registry.ts';
import { type CreatedTask, CurrentScope, type ScopeServices } from './current-scope.ts';
import {
  type LastExchange,
  MessageSuggestions,
  readLastExchange,
  type SuggestionDeps,
} from './message-suggestions.ts';
import { CloudSubmissions, type SubmissionDeps } from './submissions.ts';
import { CloudTaskWindows, type TaskRef, type TaskSource } from './windows.ts';

/** What the service needs of the list of tasks. */
export interface TaskDirectory {
  sidebarAction: (owner: string, action: CloudSidebarAction) => Promise<CloudSidebarActionResult>;
  registerWindow: (owner: string) => void;
  releaseWindow: (owner: string) => void;
  reset: () => void;
  dispose: () => void;
  readonly refresh: {
    observe: (taskId: string, hint: 'active' | 'idle' | 'unknown', connected: boolean) => void;
    invalidate: (taskId: string) => void;
  };
  readonly notifications: Pick<CloudNotificationService, 'on'>;
}

export interface CloudTaskServiceDeps<Directory extends TaskDirectory = TaskDirectory> extends Omit<
  SubmissionDeps,
  'attachments'
> {
  context: Pick<CloudContext, 'getScopeSnapshot' | 'subscribeContext'>;
  /** Whether the deployment has cloud tasks. */
  isConfigured: () => boolean;
  createScopeServices: (scope: CloudScope) => ScopeServices;
  directory: Directory;
  attachments: CloudTaskFileService;
  /** `assertTask` throws unless the window may use the task. */
  createOutputs: (assertTask: (owner: number, task: TaskRef) => void) => CloudTaskOutputService;
  /** Frees what the window has used of skills and connectors. */
  releaseResources: (owner: string) => void;
  readSessionPage: (task: TaskRef, cursor: string | undefined) => Promise<EventsPage>;
  suggestions: SuggestionDeps;
}

type ViewInput = z.infer<typeof cloudOpenTaskInputSchema>;

/** Everything that windows do with tasks in the background. Their work ends with the scope for which they started it. */
export class CloudTaskService<Directory extends TaskDirectory = TaskDirectory> {
  readonly directory: Directory;
  readonly attachments: CloudTaskFileService;
  readonly outputs: CloudTaskOutputService;
  /** Reports tasks that were created, renamed, pinned or deleted, to all windows. */
  readonly invalidated = new Emitter<{ scope: CloudScope; taskId?: string; deleted: boolean }>();
  readonly #deps: CloudTaskServiceDeps<Directory>;
  readonly #windows: CloudTaskWindows;
  readonly #submissions: CloudSubmissions;
  readonly #suggestions: MessageSuggestions;
  readonly #current: CurrentScope;
  readonly #disposals: Dispose[];
  #scope: CloudScope;
  /** Is replaced with each change of the configuration. */
  #configuration = {};
  #isDisposed = false;

  constructor(deps: CloudTaskServiceDeps<Directory>) {
    this.#deps = deps;
    this.directory = deps.directory;
    this.attachments = deps.attachments;
    this.#windows = new CloudTaskWindows(() => this.getContext());
    this.outputs = deps.createOutputs((owner, task) => this.assertTask(String(owner), task));
    this.#submissions = new CloudSubmissions(deps);
    this.#suggestions = new MessageSuggestions(deps.suggestions);
    this.#current = new CurrentScope({
      getContext: () => this.getContext(),
      createScopeServices: deps.createScopeServices,
      observe: (...activity) => this.directory.refresh.observe(...activity),
    });
    this.#current.taskCreated.on((created) => this.#rememberCreatedTask(created));
    this.#scope = this.getContext().scope;
    const { notifications } = deps.directory;
    const sendWaiting = (): void => void this.#current.services?.attempts.settle();
    this.#disposals = [
      deps.context.subscribeContext(() => this.#followContext()),
      notifications.on('connected', sendWaiting),
      notifications.on('session_status', ({ sessionStatus }) => {
        if (sessionStatus === 'idle') sendWaiting();
      }),
    ];
  }

  getContext(): CloudScopeSnapshot {
    return this.#deps.context.getScopeSnapshot();
  }

  registerWindow(owner: string): void {
    if (this.#windows.register(owner)) this.directory.registerWindow(owner);
  }

  /** Keeps what the window has attached, because its drafts survive. */
  reloadWindow(owner: string): void {
    if (!this.#windows.reload(owner)) return;
    this.directory.releaseWindow(owner);
    this.directory.registerWindow(owner);
    this.#current.services?.registry.closeWindow(owner);
  }

  closeWindow(owner: string): void {
    if (!this.#windows.close(owner)) return;
    this.#submissions.abort(new CloudTaskError('STALE_CONTEXT'), owner);
    this.attachments.closeWindow(Number(owner));
    this.outputs.release(Number(owner));
    this.#deps.releaseResources(owner);
    this.directory.releaseWindow(owner);
    this.#current.services?.registry.closeWindow(owner);
    this.#current.services?.attempts.closeWindow(owner);
  }

  /** Starts over with other addresses or another policy. */
  configurationChanged(): void {
    this.#configuration = {};
    this.outputs.reset();
    this.attachments.configurationChanged();
    this.#submissions.abort(new CloudTaskError('CAPABILITY_UNAVAILABLE'));
    this.#current.services?.registry.reconfigure();
    this.#windows.checkSources();
    this.directory.reset();
  }

  dispose(): void {
    if (this.#isDisposed) return;
    this.#isDisposed = true;
    disposeAll(this.#disposals);
    this.#submissions.abort(new CloudTaskError('STALE_CONTEXT'));
    this.outputs.reset();
    this.attachments.dispose();
    this.#windows.clear();
    this.directory.dispose();
    this.#current.end();
  }

  /** Goes on with the messages that an earlier run of the application has left undelivered. */
  resume(): void {
    if (this.getContext().ready && this.#deps.isConfigured()) this.#requireServices();
  }

  /** Captures the right of a window to use a task. It ends when the window reloads or the task is deleted. */
  captureTaskSource(owner: string, task: TaskRef): TaskSource & { isActive: () => boolean } {
    this.assertTask(owner, task);
    const check = (): void => this.assertTask(owner, task);
    const source = this.#windows.capture(owner, task.scope, check);
    return {
      ...source,
      isActive: () => this.#current.services?.registry.hasConsumer(owner, task.taskId) ?? false,
    };
  }

  /** Captures a window in which a new task is written. It also ends when the configuration changes. */
  captureCreateWindowSource(owner: string, scope: CloudScope): TaskSource {
    this.#begin(owner, scope);
    const configuration = this.#configuration;
    return this.#windows.capture(owner, scope, () => {
      if (configuration !== this.#configuration) throw new CloudTaskError('STALE_CONTEXT');
    });
  }

  createTask(owner: string, input: CloudCreateTaskInput): Promise<CloudCreateResult> {
    return this.#submissions.create(owner, input, (scope) => this.#begin(owner, scope).attempts);
  }

  continueTask(owner: string, input: CloudContinueTaskInput): Promise<CloudDelivery> {
    return this.#submissions.continue(owner, input, (scope) => {
      const { attempts } = this.#begin(owner, scope);
      this.assertTask(owner, input);
      return attempts;
    });
  }

  listCreateAttempts(
    owner: string,
    input: z.input<typeof cloudWindowCreateAttemptsInputSchema>,
  ): ReturnType<CloudAttemptService['list']> {
    const { attempts } = this.#begin(owner, input.scope);
    return mapErrors(() => attempts.list(owner, input));
  }

  dismissCreateAttempt(
    owner: string,
    input: z.input<typeof dismissWindowCreateAttemptInputSchema>,
  ): ReturnType<CloudAttemptService['dismiss']> {
    const { attempts } = this.#begin(owner, input.scope);
    return mapErrors(() => attempts.dismiss(owner, input));
  }

  /** Reports what becomes of the messages of a window, and of those whose window has gone. */
  onDeliveryChanged(owner: string, listener: (delivery: CloudDelivery) => void): Dispose {
    return this.#current.deliveryChanged.on((change) => {
      if (change.owner === undefined || change.owner === owner) listener(change.delivery);
    });
  }

  /** Opens a view of a task, or connects it again. Resolves with the snapshot also if the session cannot be opened. */
  async openTask(owner: string, input: ViewInput): Promise<CloudSessionSnapshot> {
    const { registry } = this.#begin(owner, input.scope);
    const isFirst = this.#windows.noteOpen(owner, input.subscriptionId);
    const startedAt = performance.now();
    const report = (failure?: string): void => {
      if (!isFirst) return;
      this.#deps.track({
        event_type: CLOUD_TASK_EVENTS.OPEN_RESULT,
        source: 'task-detail',
        task_id: input.taskId,
        result: failure === undefined ? 'success' : 'failed',
        elapsed_ms: Math.round(performance.now() - startedAt),
        ...(failure !== undefined && { error_code: failure }),
      });
    };
    try {
      const snapshot = await this.#run(owner, input.scope, () => registry.open(owner, input));
      const isOpen = snapshot.state === 'ready';
      if (isOpen) this.#windows.admit(owner, [input.taskId]);
      report(isOpen ? undefined : (snapshot.errorCode ?? 'NETWORK_UNAVAILABLE'));
      return snapshot;
    } catch (error) {
      report(errorCode(error));
      throw error;
    }
  }

  getTaskSnapshot(owner: string, input: ViewInput): CloudSessionSnapshot {
    const { registry } = this.#begin(owner, input.scope);
    return mapErrors(() => registry.snapshot(owner, input));
  }

  closeTask(owner: string, { subscriptionId }: Pick<ViewInput, 'subscriptionId'>): void {
    this.#current.services?.registry.close(owner, subscriptionId);
  }

  onTaskChanged(owner: string, listener: (change: CloudTaskChange) => void): Dispose {
    return this.#current.taskChanged.on((change) => {
      if (change.owner === owner) listener(change);
    });
  }

  /** Passes on the live events of a task until the listener is closed. */
  subscribeAgentEvents(owner: string, task: TaskRef, listener: AgentEventListener): Dispose {
    this.assertTask(owner, task);
    const { provider, release } = this.#requireServices().registry.acquire(task.taskId);
    try {
      const stop = provider.subscribeAgentEvents({
        event: (event) => listener.event(event),
        close: (reason) => {
          release();
          listener.close(reason);
        },
      });
      return () => {
        stop();
        release();
      };
    } catch (error) {
      release();
      throw toCloudTaskError(error);
    }
  }

  /** Returns a part of a task's log. */
  sessionPage(
    owner: string,
    { cursor, ...task }: z.infer<typeof cloudSessionPageInputSchema>,
  ): Promise<EventsPage> {
    const source = this.captureTaskSource(owner, task);
    return this.#run(owner, task.scope, async () => {
      const page = await this.#deps.readSessionPage(task, cursor);
      source.assertCurrent();
      return page;
    });
  }

  /** Stops the running turn. The messages that wait for its end stay back until `resumeMessages`. */
  stopTask(owner: string, task: TaskRef): Promise<void> {
    return this.#callProvider(owner, task, (provider) => {
      this.#requireServices().attempts.hold(task.taskId);
      return provider.stop();
    });
  }

  resumeMessages(owner: string, task: TaskRef): void {
    const { attempts } = this.#begin(owner, task.scope);
    this.assertTask(owner, task);
    attempts.resume(task.taskId);
  }

  /** Takes a message back that waits for its turn. */
  async withdrawMessage(
    owner: string,
    { attemptId, ...task }: TaskRef & { attemptId: string },
  ): Promise<void> {
    const { attempts } = this.#begin(owner, task.scope);
    this.assertTask(owner, task);
    await this.#run(owner, task.scope, () => attempts.withdraw(task.taskId, attemptId));
  }

  answerQuestion(
    owner: string,
    { questionKey, answers, ...task }: z.infer<typeof cloudAnswerQuestionInputSchema>,
  ): Promise<void> {
    return this.#callProvider(owner, task, (provider) =>
      provider.answerQuestion(questionKey, answers),
    );
  }

  /** Suggests the user's next message. Returns null if none is obvious or the user wants no suggestions. */
  async suggestMessage(owner: string, task: TaskRef): Promise<string | null> {
    const exchange = this.#readLastExchange(owner, task);
    if (!exchange) return null;
    return this.#run(owner, task.scope, () => this.#suggestions.suggest(owner, task, exchange));
  }

  /** Hides the suggestion for good, because the user writes something else. */
  dismissSuggestion(owner: string, task: TaskRef): void {
    const exchange = this.#readLastExchange(owner, task);
    if (exchange) this.#suggestions.dismiss(exchange);
  }

  /** Only a window that shows the task can approve what it asks for. */
  async respondConfirmation(
    owner: string,
    { confirmationKey, decision, ...task }: z.infer<typeof cloudRespondConfirmationInputSchema>,
  ): Promise<void> {
    const { registry } = this.#begin(owner, task.scope);
    if (!registry.hasConsumer(owner, task.taskId)) throw new CloudTaskError('FORBIDDEN');
    const isShown = registry.captureConsumer(owner, task.taskId);
    await this.#callProvider(owner, task, (provider) =>
      provider.respondConfirmation(confirmationKey, decision, isShown),
    );
  }

  /** Pins, renames or deletes tasks. Never throws. */
  async sidebarAction(
    owner: string,
    action: CloudSidebarAction,
  ): Promise<CloudSidebarActionResult> {
    const { scope } = action;
    try {
      this.#begin(owner, scope);
    } catch {
      return { scope, delivery: 'rejected' };
    }
    const result = await this.directory.sidebarAction(owner, action);
    const isAccepted = result.delivery === 'accepted';
    if (result.delivery === 'rejected' || !this.#windows.isCurrentScope(scope)) return result;
    const taskId = action.kind === 'delete-group' ? undefined : action.taskId;
    const deleted = action.kind === 'delete-session' && isAccepted;
    if (taskId !== undefined && deleted) {
      this.#current.services?.registry.invalidateTaskSource(taskId);
      this.#windows.forgetTask(taskId);
    }
    this.invalidated.emit({ scope, ...(taskId !== undefined && { taskId }), deleted });
    return result;
  }

  captureSidebarFile(
    owner: string,
    request: TaskRef & { resourceId: string },
  ): SidebarFile | undefined {
    return this.outputs.captureSidebarFile(Number(owner), request);
  }

  restoreSidebarFile(owner: string, task: TaskRef, file: SidebarFile): Promise<string> {
    return this.outputs.restoreSidebarFile(Number(owner), task, file);
  }

  /** Lets the window use the tasks that a schedule has started. */
  admitScheduledTasks(owner: string, scope: CloudScope, taskIds: readonly string[]): void {
    this.#windows.assertOwner(owner, scope);
    this.#windows.admit(owner, taskIds);
  }

  /** Throws unless the window may use the task. */
  assertTask(owner: string, { scope, taskId }: TaskRef): void {
    this.#windows.assertOwner(owner, scope);
    const isShown = this.#current.services?.registry.hasConsumer(owner, taskId);
    if (!isShown && !this.#windows.mayUse(owner, taskId)) throw new CloudTaskError('FORBIDDEN');
  }

  #begin(owner: string, scope: CloudScope): ScopeServices {
    this.#windows.assertOwner(owner, scope);
    if (!this.#deps.isConfigured()) throw new CloudTaskError('CAPABILITY_UNAVAILABLE');
    return this.#requireServices();
  }

  #requireServices(): ScopeServices {
    if (this.#isDisposed) throw new CloudTaskError('STALE_CONTEXT');
    return this.#current.require();
  }

  /** Runs an operation that is stale if the window or the scope has left by its end, even if it has succeeded. */
  async #run<Result>(
    owner: string,
    scope: CloudScope,
    work: () => Promise<Result>,
  ): Promise<Result> {
    const source = this.#windows.capture(owner, scope);
    try {
      const result = await work();
      source.assertCurrent();
      return result;
    } catch (error) {
      source.assertCurrent();
      throw toCloudTaskError(error);
    }
  }

  #readLastExchange(owner: string, task: TaskRef): LastExchange | undefined {
    const { registry } = this.#begin(owner, task.scope);
    this.assertTask(owner, task);
    const { provider, release } = registry.acquire(task.taskId);
    try {
      return readLastExchange(provider.getSnapshot());
    } finally {
      release();
    }
  }

  async #callProvider(
    owner: string,
    task: TaskRef,
    call: (provider: CloudSessionProvider) => Promise<void>,
  ): Promise<void> {
    const { registry } = this.#begin(owner, task.scope);
    this.assertTask(owner, task);
    const { provider, release } = registry.acquire(task.taskId);
    try {
      await this.#run(owner, task.scope, async () => {
        await provider.open();
        await call(provider);
      });
    } finally {
      release();
    }
  }

  /** Hides everything of an identity that has left. */
  #followContext(): void {
    const { scope } = this.getContext();
    if (!sameCloudScope(scope, this.#scope)) {
      this.#scope = scope;
      this.#current.endOutdated();
      this.#submissions.abort(new CloudTaskError('STALE_CONTEXT'));
      this.#windows.reset();
      this.#suggestions.clear();
      this.outputs.reset();
      this.attachments.configurationChanged();
    }
    this.#windows.checkSources();
  }

  #rememberCreatedTask({ scope, taskId, attempt: { owner, draft } }: CreatedTask): void {
    if (owner !== undefined) {
      this.#windows.admit(owner, [taskId]);
      if (draft) this.#submissions.promote(owner, scope, draft, taskId);
    }
    this.directory.refresh.observe(taskId, 'active', false);
    this.directory.refresh.invalidate(taskId);
    this.invalidated.emit({ scope, taskId, deleted: false });
  }
}

function mapErrors<Result>(work: () => Result): Result {
  try {
    return work();
  } catch (error) {
    throw toCloudTaskError(error);
  }
}
