import {
  type CapabilityContext,
  type CapabilityProvider,
  type CapabilityRequest,
  type CapabilityResult,
  type ChangeDescription,
  type ChangeRequest,
  fail,
  succeed,
} from '#main/lib/capabilities/capability.ts';
import { reportChange } from '#main/lib/capabilities/change-reporter.ts';
import { defineCapability } from '#main/lib/capabilities/define-capability.ts';
import { withSessionNamespace } from '#main/lib/data/chats/core/session-namespace.ts';
import { captureIdentityMcpTaskCaller } from '#main/lib/task-tools/task-caller.ts';
import { t } from '#main/lib/desktop/language.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { CronService } from './cron-service.ts';
import type { CronScheduler } from './engine/cron-scheduler.ts';
import { listScheduledTasks } from './run-logs.ts';
import { describeTask } from './tool/describe-task.ts';
import type { TaskRow } from './task-repository.ts';

interface Deps {
  service: () => Pick<CronService, 'deleteTask' | 'listTasks' | 'toggleEnabled'>;
  scheduler: () => Pick<CronScheduler, 'tasks'>;
  log: CategoryLogger;
}

/** Lets agents see, switch and delete the scheduled tasks of their own identity and app mode. */
export class ScheduledTaskCapabilities implements CapabilityProvider {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  register(context: CapabilityContext): void {
    const shared = {
      title: 'devizovev-connector.cron.title',
      owner: 'scheduled-tasks',
      domain: 'resources',
    } as const;
    context.register(
      defineCapability({
        ...shared,
        pattern: 'nuvikwork.cron',
        description: 'devizovev-connector.cron.desc',
        actions: { query: (request) => this.queryTasks(readNamespace(request)) },
        examples: { query: '查询我的定时任务' },
      }),
    );
    context.register(
      defineCapability({
        ...shared,
        pattern: 'nuvikwork.cron.{taskId}',
        description: 'devizovev-connector.cron.one.desc',
        describeChange: (request) => this.describeChange(request),
        actions: {
          enable: (request) =>
            this.toggleTask(request.pathParams.taskId!, true, readNamespace(request)),
          disable: (request) =>
            this.toggleTask(request.pathParams.taskId!, false, readNamespace(request)),
          remove: (request) => this.removeTask(request.pathParams.taskId!, readNamespace(request)),
        },
        examples: { disable: '暂停一个定时任务', remove: '删除一个定时任务' },
      }),
    );
  }

  /** Before a task is switched on, the user sees what it would do. */
  describeChange({ action, pathParams: { taskId = '' } }: ChangeRequest): ChangeDescription {
    const { service, scheduler } = this.#deps;
    const { sessionNamespace = '' } = scheduler().tasks.findIncludingDeleted(taskId) ?? {};
    const [task] = withSessionNamespace(sessionNamespace, () => service().listTasks(taskId));
    if (!task) return {};
    const change = action === 'enable' ? 'resume' : action === 'disable' ? 'pause' : 'remove';
    const title = t(`cron.confirm.${change}`, { name: task.name });
    return describeTask(title, task, { taskDirectory: '' });
  }

  queryTasks(callerNamespace: string): CapabilityResult {
    const tasks = withSessionNamespace(callerNamespace, () => listScheduledTasks());
    return succeed(`Found ${tasks.length} scheduled task(s)`, {
      tasks: tasks.map(({ id, name, description, enabled, schedule, nextRunAt, lastRun }) => ({
        key: `nuvikwork.cron.${id}`,
        id,
        name,
        description,
        enabled,
        schedule,
        nextRunAt,
        lastRun,
      })),
    });
  }

  toggleTask(taskId: string, enabled: boolean, callerNamespace: string): Promise<CapabilityResult> {
    const word = enabled ? 'enabled' : 'disabled';
    return this.#change(`Scheduled task ${word}`, 'toggle', taskId, () => {
      const task = this.#find(taskId, callerNamespace);
      if (!task || task.deletedAt) return notFound(taskId);
      const { id, name } = withSessionNamespace(callerNamespace, () =>
        this.#deps.service().toggleEnabled(taskId, enabled),
      );
      return succeed(`Task "${name}" ${word}`, { id, name, enabled });
    });
  }

  /** Deleting a task again succeeds, because it is deleted. */
  removeTask(taskId: string, callerNamespace: string): Promise<CapabilityResult> {
    return this.#change('Scheduled task deleted', 'remove', taskId, () => {
      const task = this.#find(taskId, callerNamespace);
      if (!task) return notFound(taskId);
      if (!task.deletedAt) {
        withSessionNamespace(callerNamespace, () => this.#deps.service().deleteTask(taskId));
      }
      const { id, name } = task;
      return succeed(`Task "${name}" deleted`, { id, name });
    });
  }

  /** The repository holds only the tasks of the active identity. */
  #find(taskId: string, callerNamespace: string): TaskRow | undefined {
    const task = this.#deps.scheduler().tasks.findIncludingDeleted(taskId);
    return task?.sessionNamespace === callerNamespace ? task : undefined;
  }

  #change(
    done: string,
    verb: string,
    taskId: string,
    work: () => CapabilityResult,
  ): Promise<CapabilityResult> {
    const describe = (message: string): string => `Failed to ${verb} task: ${message}`;
    return reportChange(this.#deps.log, { done, fields: { taskId }, describe }, work);
  }
}

function readNamespace({ requestContext, signal }: CapabilityRequest): string {
  const { sourceChatId: chatId, subChatId } = requestContext;
  return captureIdentityMcpTaskCaller({ chatId, subChatId, signal }).sessionNamespace;
}

function notFound(taskId: string): CapabilityResult {
  return fail(`Task not found: ${taskId}`);
}
