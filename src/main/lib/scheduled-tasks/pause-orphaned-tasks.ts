import { and, eq, isNull, like, or } from 'drizzle-orm';
import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { scheduledTasks } from '#main/lib/data/scheduled-tasks/schema.ts';
import type { CronService } from './cron-service.ts';
import type { CronScheduler } from './engine/cron-scheduler.ts';
import { type CronPayload, parseCronPayload } from './payload.ts';

/** The services of scheduled tasks. Their first use starts the scheduler. */
type GetScheduledTasks = () => {
  readonly cronScheduler: Pick<CronScheduler, 'started'>;
  readonly cronService: Pick<CronService, 'revise'>;
};

/** Returns what a task's payload becomes if who has scheduled the task is gone. */
export type OrphanTask = (payload: CronPayload) => CronPayload | undefined;

/**
 * Pauses the current identity's tasks whose application or chat account is gone. The user can resume them.
 */
export async function pauseOrphanedTasks(
  getScheduledTasks: GetScheduledTasks,
  orphan: OrphanTask,
): Promise<void> {
  const { payload } = scheduledTasks;
  const find = () => {
    const isPlanned = and(
      eq(scheduledTasks.identityKey, requireChatIdentityScope().identityKey),
      eq(scheduledTasks.enabled, true),
      isNull(scheduledTasks.deletedAt),
      // Payloads can hold images, and most tasks have neither.
      or(...['application', 'chatAccount'].map((key) => like(payload, `%"${key}":%`))),
    );
    const tasks = getDatabase().select().from(scheduledTasks).where(isPlanned).all();
    return tasks.flatMap((task) => {
      const stored = parseCronPayload(task.payload);
      const changed = stored && orphan(stored);
      return changed ? [{ task, payload: JSON.stringify(changed) }] : [];
    });
  };
  if (find().length === 0) return;
  const { cronScheduler, cronService } = getScheduledTasks();
  await cronScheduler.started;
  for (const { task, ...changes } of find()) {
    cronService.revise(task, { enabled: false, nextRunAt: null, ...changes });
  }
}
