import * as z from 'zod';
import { AgentCapabilityError, type SessionReference } from '#shared/apps/errors.ts';
import type { AppScope } from '#shared/apps/installed-apps.ts';
import { isRecord } from '#shared/json.ts';
import type { CapabilityContext } from '../runtime/app-runtime.ts';
import { unknownOperation, type WorkerCapability } from './worker-capabilities.ts';

interface ReminderOwner extends AppScope {
  /** Names the installed version. */
  readonly packageOperationId: string;
}

type ReminderRequest = Readonly<Record<string, unknown>> & { readonly session: SessionReference };
type ReminderOperation = (owner: ReminderOwner, request: ReminderRequest) => unknown;

/** Keeps what an application wants to remember about a session. */
export interface SessionReminders {
  readonly set: ReminderOperation;
  readonly get: ReminderOperation;
  readonly remove: ReminderOperation;
}

interface ReminderDeps {
  readonly reminders: SessionReminders;
  /** Returns a session that the application may use. Throws if there is none. */
  readonly requireSession: (appId: string, session: SessionReference) => SessionReference;
  readonly findPackageOperationId: (appId: string) => string | undefined;
}

const sessionSchema = z.object({
  session: z.object({
    kind: z.enum(['native', 'agentDock', 'desk']),
    sessionId: z.string().min(1),
  }),
});

/** Lets the Main of an application attach reminders to its sessions. */
export function createReminderCapability({
  reminders,
  requireSession,
  findPackageOperationId,
}: ReminderDeps): WorkerCapability {
  return ({ appId, installationId }, operation, payload, { signal, identity, runtimeEntity }) => {
    signal.throwIfAborted();
    const packageOperationId = findPackageOperationId(appId);
    const isMain = identity.role === 'app' && runtimeEntity?.kind === 'main';
    if (!isMain || packageOperationId === undefined) {
      const message = 'Session reminders require a current App Main';
      throw new AgentCapabilityError('NO_ACTIVE_APP_CONTEXT', message);
    }
    if (operation !== 'set' && operation !== 'get' && operation !== 'remove') {
      throw unknownOperation(`reminders.${operation}`);
    }
    const { session } = sessionSchema.parse(payload);
    const known = requireSession(appId, session);
    if ((known.kind === 'native') !== (session.kind === 'native')) {
      const message = 'Session kind no longer matches its Owner';
      throw new AgentCapabilityError('CAPABILITY_REVOKED', message);
    }
    const request = { ...(payload as object), session: known };
    return reminders[operation]({ appId, installationId, packageOperationId }, request);
  };
}

/** A scheduled task of an application. Its runs are conversations of the application's own agent. */
export interface AppScheduledTask {
  readonly id: string;
  readonly name: string;
  readonly schedule: unknown;
  readonly execution: {
    readonly kind: 'appAgent';
    readonly sessionKind: string;
    /** What the agent is asked. */
    readonly input: string;
  };
  /** Rises with each change. */
  readonly revision: number;
  readonly enabled: boolean;
  /** In epoch milliseconds, like all times here. */
  readonly nextRunAt: number | null;
  readonly deletedAt: number | null;
  readonly createdAt: number;
  readonly updatedAt: number;
}

/** A run of such a task, or an occurrence that was missed. */
export interface AppScheduledRun {
  readonly id: string;
  readonly taskId: string;
  readonly scheduledAt: number | null;
  readonly startedAt: number;
  readonly durationMs: number | null;
  readonly status: string;
  readonly error: string | null;
  /** Null until the run has them. */
  readonly sessionId: string | null;
  readonly responseId: string | null;
}

export interface TaskCaller extends AppScope {
  /** Throws once the application may no longer manage its tasks. */
  readonly assertCurrent: () => void;
}

interface Page<Item> {
  readonly data: readonly Item[];
  readonly total: number;
}

/** The tasks of all applications. Every operation checks its request. */
export interface ScheduledTaskService {
  create: (request: unknown, caller: TaskCaller) => Promise<AppScheduledTask>;
  list: (page: unknown, caller: TaskCaller) => Page<AppScheduledTask>;
  get: (taskId: string, caller: TaskCaller) => AppScheduledTask;
  update: (request: unknown, caller: TaskCaller) => Promise<AppScheduledTask>;
  setEnabled: (request: unknown, caller: TaskCaller) => AppScheduledTask;
  delete: (request: unknown, caller: TaskCaller) => AppScheduledTask;
  runNow: (taskId: string, caller: TaskCaller) => AppScheduledRun;
  runsList: (request: unknown, caller: TaskCaller) => Page<AppScheduledRun>;
  runGet: (request: unknown, caller: TaskCaller) => AppScheduledRun;
}

interface ScheduleDeps {
  readonly tasks: ScheduledTaskService;
  /** Returns a text that changes with the signed-in identity, or undefined if there is none. */
  readonly readIdentity: () => string | undefined;
  /** Returns the installation of an enabled application. */
  readonly findInstallationId: (appId: string) => string | undefined;
  readonly now?: () => number;
}

const taskSchema = z.object({ taskId: z.string().min(1) });

/** Lets applications manage their scheduled tasks. */
export function createScheduledTaskCapability({ tasks, ...deps }: ScheduleDeps): WorkerCapability {
  return async (app, operation, payload, context) => {
    const caller = captureScheduledTaskInvocation(app, context, deps);
    caller.assertCurrent();
    const input = isRecord(payload) ? payload : {};
    if (operation === 'create') {
      return showTask(await tasks.create(withSessionKind(input, 'agentDock'), caller));
    }
    if (operation === 'list') {
      const { data, total } = tasks.list(input, caller);
      return { data: data.map(showTask), total };
    }
    const { taskId } = taskSchema.parse(input);
    switch (operation) {
      case 'get':
        return showTask(tasks.get(taskId, caller));
      case 'update': {
        const { sessionKind } = tasks.get(taskId, caller).execution;
        return showTask(await tasks.update(withSessionKind(input, sessionKind), caller));
      }
      case 'setEnabled':
      case 'delete':
        return showTask(tasks[operation](input, caller));
      case 'runNow':
        return tasks.runNow(taskId, caller);
      case 'runs':
        return tasks.runsList(input, caller);
      case 'getRun':
        return tasks.runGet(input, caller);
      default:
        throw unknownOperation(`scheduledTasks.${operation}`);
    }
  };
}

/** Applications do not choose in which kind of session their tasks run. */
function withSessionKind(
  input: Readonly<Record<string, unknown>>,
  sessionKind: string,
): Readonly<Record<string, unknown>> {
  const { execution } = input;
  return isRecord(execution) ? { ...input, execution: { ...execution, sessionKind } } : input;
}

function captureScheduledTaskInvocation(
  { appId, installationId }: AppScope,
  { runtimeEntity, signal, deadlineAt }: CapabilityContext,
  { readIdentity, findInstallationId, now = Date.now }: Omit<ScheduleDeps, 'tasks'>,
): TaskCaller {
  if (runtimeEntity?.kind === 'definition') {
    const message = 'Definition callbacks cannot manage schedules';
    throw new AgentCapabilityError('OPERATION_NOT_SUPPORTED', message);
  }
  const identity = readIdentity();
  const assertCurrent = (): void => {
    signal.throwIfAborted();
    if (now() >= deadlineAt) {
      const message = 'Scheduled task invocation expired';
      throw new AgentCapabilityError('DEADLINE_EXCEEDED', message);
    }
    const isSame = identity !== undefined && readIdentity() === identity;
    if (isSame && findInstallationId(appId) === installationId) return;
    const message = 'Application scheduled task invocation is no longer current';
    throw new AgentCapabilityError('CAPABILITY_REVOKED', message);
  };
  return { appId, installationId, assertCurrent };
}

/** Applications know the conversations of their agent under a name of their own. */
function showTask(task: AppScheduledTask): AppScheduledTask {
  return { ...task, execution: { ...task.execution, sessionKind: 'nkapp' } };
}
