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
interface ScheduledTask {
  readonly execution: Readonly<Record<string, unknown>> & { readonly sessionKind: string };
  readonly [field: string]: unknown;
}

interface TaskCaller extends AppScope {
  /** Throws once the application may no longer manage its tasks. */
  readonly assertCurrent: () => void;
}

/** The tasks of all applications. */
export interface ScheduledTaskService {
  create: (caller: TaskCaller, input: object) => Promise<ScheduledTask>;
  list: (caller: TaskCaller) => Promise<readonly ScheduledTask[]>;
  get: (caller: TaskCaller, taskId: string) => Promise<ScheduledTask>;
  update: (caller: TaskCaller, taskId: string, change: object) => Promise<ScheduledTask>;
  setEnabled: (caller: TaskCaller, taskId: string, enabled: boolean) => Promise<ScheduledTask>;
  delete: (caller: TaskCaller, taskId: string) => Promise<ScheduledTask>;
  runNow: (caller: TaskCaller, taskId: string) => Promise<unknown>;
  runs: (caller: TaskCaller, taskId: string) => Promise<unknown>;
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
      const execution = isRecord(input.execution) ? input.execution : {};
      const stored = { ...input, execution: { ...execution, sessionKind: 'agentDock' } };
      return showTask(await tasks.create(caller, stored));
    }
    if (operation === 'list') return (await tasks.list(caller)).map(showTask);
    const { taskId } = taskSchema.parse(input);
    switch (operation) {
      case 'get':
      case 'delete':
        return showTask(await tasks[operation](caller, taskId));
      case 'update': {
        const { taskId: _, execution, ...change } = input;
        const stored = await tasks.get(caller, taskId);
        const { sessionKind } = stored.execution;
        const next = isRecord(execution)
          ? { ...change, execution: { ...execution, sessionKind } }
          : change;
        caller.assertCurrent();
        return showTask(await tasks.update(caller, taskId, next));
      }
      case 'setEnabled':
        return showTask(await tasks.setEnabled(caller, taskId, input.enabled === true));
      case 'runNow':
      case 'runs':
        return tasks[operation](caller, taskId);
      default:
        throw unknownOperation(`scheduledTasks.${operation}`);
    }
  };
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
function showTask(task: ScheduledTask): ScheduledTask {
  return { ...task, execution: { ...task.execution, sessionKind: 'nkapp' } };
}
