import { captureSharedChatIdentityOwner } from '#main/auth/accounts.ts';
import { assertLocalIdentityScope } from '#main/auth/identity/scope.ts';
import type { ServiceClient } from '#main/auth/api/service-client.ts';
import { isTaskCenterEntryEnabled } from '#main/lib/config/gates/catalogue.ts';
import { finalTurnReports } from '#main/lib/device-sync/session-reports/session-reporter.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { CodedError } from '#shared/errors.ts';
import type { MarketingTaskRow, TaskCompletion } from '#shared/rewards/records.ts';
import {
  marketingPaths,
  marketingTaskListSchema,
  taskDetailSchema,
  taskPromptSchema,
} from '#shared/rewards/service-api.ts';
import type * as z from 'zod';
import { type ActivityDeps, activityDeps, captureMivatroIdentity } from './activity-identity.ts';
import { createMarketingClient } from './marketing-client.ts';

const timeoutMs = 8000;

interface TaskCenterDeps extends ActivityDeps {
  client: Pick<ServiceClient, 'send'>;
  isEnabled: () => boolean;
  captureOwner: () => string;
}

/** Reads the tasks for which users get points, and learns when one of them has been carried out. */
export class TaskCenter {
  readonly #deps: TaskCenterDeps;

  constructor(deps: Partial<TaskCenterDeps> = {}) {
    this.#deps = {
      ...activityDeps,
      client: createMarketingClient(),
      isEnabled: isTaskCenterEntryEnabled,
      captureOwner: captureSharedChatIdentityOwner,
      ...deps,
    };
  }

  /** Returns the unchecked answer of the service. */
  async readTaskCenter(path: string, signal?: AbortSignal): Promise<unknown> {
    const { client, isEnabled } = this.#deps;
    const { assertCurrent } = captureMivatroIdentity(this.#deps);
    if (!isEnabled()) {
      throw new CodedError('REWARD_UNAVAILABLE', { message: 'Task center is unavailable' });
    }
    const { data } = await client.send({
      method: 'GET',
      path,
      signal,
      timeoutMs,
      assertCurrent,
      recoverUnauthorized: false,
    });
    return data;
  }

  async listTasks(signal?: AbortSignal): Promise<MarketingTaskRow[]> {
    const { tasks } = await this.#read(marketingPaths.tasks, marketingTaskListSchema, signal);
    return tasks.map(({ task_id: id, name, description, ...task }) => ({
      id,
      name,
      ...(description !== undefined && { description }),
      ...(task.reward_points !== undefined && { rewardPoints: task.reward_points }),
      isCompleted: task.is_completed,
    }));
  }

  /** Returns what a task begins with. */
  readPrompt(taskId: string, signal?: AbortSignal) {
    return this.#read(marketingPaths.taskPrompt(taskId), taskPromptSchema, signal);
  }

  async #read<Content>(path: string, schema: z.ZodType<Content>, signal?: AbortSignal) {
    const { data, error } = schema.safeParse(await this.readTaskCenter(path, signal));
    if (error) throw new CodedError('REWARD_REQUEST_FAILED', { cause: error });
    return data;
  }

  /** Calls `onCompleted` each time the service confirms that the conversation has carried out its task. */
  subscribeTaskCompletion(
    subChatId: string,
    isCurrent: () => boolean,
    onCompleted: (completion: TaskCompletion) => void,
  ): Dispose {
    const { isEnabled, captureOwner } = this.#deps;
    const ended = new AbortController();
    let lastSessionId: string | undefined;
    const check = async (sessionId: string, taskId: string): Promise<void> => {
      const data = await this.readTaskCenter(marketingPaths.task(taskId), ended.signal);
      if (ended.signal.aborted || !isCurrent() || !isEnabled()) return;
      const task = taskDetailSchema.parse(data);
      const isDone = task.latest_execution_status === 'COMPLETED';
      if (task.task_id !== taskId || task.session_id !== sessionId || !isDone) return;
      const hasPoints = task.benefits.some(({ benefit_type: type }) => type === 'POINTS');
      onCompleted({ subChatId, hasPoints });
    };
    const stop = finalTurnReports.on(({ correlation, status, ...report }) => {
      const { sessionId, marketingTaskId } = report;
      const isOther = correlation.subChatId !== subChatId || sessionId === lastSessionId;
      if (status !== 'completed' || isOther || !isCurrent()) return;
      try {
        assertLocalIdentityScope(correlation.identityScope);
        if (report.owner !== captureOwner()) return;
      } catch {
        // The account has changed since.
        return;
      }
      lastSessionId = sessionId;
      // Without an answer, the user learns of the points on the page of the tasks.
      check(sessionId, marketingTaskId).catch(() => {});
    });
    return () => {
      stop();
      ended.abort();
    };
  }
}
