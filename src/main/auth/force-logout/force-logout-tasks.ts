import * as z from 'zod';
import { type OpenApi, unwrapAdapterResponse, withAccessToken } from '#main/auth/api/open-api.ts';
import type { AuthManager } from '#main/auth/auth-manager.ts';
import { defineSetting } from '#main/lib/data/settings/define-setting.ts';
import { getSetting, updateSetting } from '#main/lib/data/settings/settings.ts';
import { FORCE_LOGOUT_PROMPTS } from '#shared/account/force-logout.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { AUTH_EVENTS } from '#shared/tracking-events/auth.ts';
import type { ForceLogout } from './force-logout.ts';

interface ForceLogoutTasksDeps {
  manager: AuthManager;
  api: OpenApi;
  forceLogout: Pick<ForceLogout, 'executeForceLogout'>;
  log: CategoryLogger;
}

/** The ids of the tasks that were carried out, by user id and oldest first. */
const processedTasksSetting = defineSetting({
  key: 'internal:forceLogoutProcessedTasks',
  schema: z.record(z.string(), z.array(z.string()).catch([])),
  default: {},
  scope: 'device',
});

const decisionSchema = z.object({
  task: z
    .object({
      task_id: z.string().optional(),
      prompt: z.string().optional(),
      reason: z.string().default('force_logout'),
    })
    .nullable(),
});

const rememberedTasks = 20;

/** Carries out the server's orders to sign out, each at most once, also across restarts. */
export class ForceLogoutTasks {
  readonly #deps: ForceLogoutTasksDeps;

  constructor(deps: ForceLogoutTasksDeps) {
    this.#deps = deps;
  }

  /** Asks the server whether this session has to end. Returns false if it could not say. */
  async handleForceLogoutEvent(): Promise<boolean> {
    const { manager, forceLogout, log } = this.#deps;
    const userId = manager.getUser()?.id;
    if (!userId) return true;
    const generation = manager.getAuthSessionGeneration();
    try {
      const task = await this.#readTask();
      if (!task || generation !== manager.getAuthSessionGeneration()) return true;
      if (task.task_id && this.isProcessed(userId, task.task_id)) return true;
      const result = await forceLogout.executeForceLogout({
        prompt: task.prompt || FORCE_LOGOUT_PROMPTS.trustedDeviceDenied,
        reason: task.reason,
        trackingEvent: AUTH_EVENTS.FORCE_LOGOUT,
      });
      if (result !== 'aborted') this.markForceLogoutTaskProcessed(userId, task.task_id);
      return true;
    } catch (error) {
      log.warn('Failed to read the forced sign-out decision', { error: errorMessage(error) });
      return false;
    }
  }

  isProcessed(userId: string, taskId: string): boolean {
    return getSetting(processedTasksSetting)[userId]?.includes(taskId) ?? false;
  }

  markForceLogoutTaskProcessed(userId: string | undefined, taskId: string | undefined): void {
    const { log } = this.#deps;
    if (!userId) return;
    if (!taskId) return log.warn('Force logout task has no task_id, idempotency record skipped');
    try {
      updateSetting(processedTasksSetting, (record) => {
        const others = (record[userId] ?? []).filter((id) => id !== taskId);
        return { ...record, [userId]: [...others, taskId].slice(-rememberedTasks) };
      });
    } catch (error) {
      log.warn('Failed to persist force logout idempotency record', { error: errorMessage(error) });
    }
  }

  async #readTask() {
    const { manager, api } = this.#deps;
    const body = await withAccessToken(manager.admissionTokens, (token) =>
      api.openApiJsonRequest({
        operation: 'account.getForceLogoutTask',
        method: 'GET',
        path: '/api/v1/adapter/user/force-logout-task',
        token,
      }),
    );
    return decisionSchema.parse(unwrapAdapterResponse(body)).task;
  }
}
