import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { registerCapabilityFamily } from '#main/lib/capabilities/capability-families.ts';
import { getChatSessions } from '#main/lib/chat-sessions/chat-sessions.ts';
import { prepared } from '#main/lib/data/db/database.ts';
import {
  confirmCall,
  registerSelfConfirmingTool,
} from '#main/lib/host-tools/registry/self-confirming-tools.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { permissionModeService } from '#main/lib/permissions/permission-mode-service.ts';
import { businessAdmission } from '#main/lib/system/lifecycle/business-admission.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { ScheduledTaskCapabilities } from './scheduled-task-capabilities.ts';
import { enableScheduler, getScheduledTasks } from './scheduled-tasks.ts';
import { createCronTool } from './tool/cron-tool.ts';

/**
 * Runs the scheduled tasks of the signed-in identity until disposed. The scheduler starts once the identity has a task,
 * or when somebody calls it.
 */
export function startScheduledTasks(): Dispose {
  const accounts = getAuthManagerV2();
  const startIfNeeded = (): void => {
    const { scope } = accounts.getLocalIdentityStatus();
    if (scope && hasScheduledTasks(scope.identityKey)) getScheduledTasks();
  };
  const disposals = [
    enableScheduler(),
    accounts.onLocalIdentityStatusChanged(startIfNeeded),
    // A migration may have added tasks.
    businessAdmission.onTaskExecutionResumed(startIfNeeded),
    getChatSessions().extensions.policies.register((policy, { source, subChatId }) => {
      if (source !== 'cron') return policy;
      const agreed = getScheduledTasks().runAccess.get(subChatId);
      const isFullAllowed = permissionModeService.isModeAllowedByPolicy('full_access');
      const approvals = { ...policy.approvals, ...agreed };
      if (approvals.agreedAccess === 'full' && !isFullAllowed) approvals.agreedAccess = 'folder';
      return { ...policy, approvals };
    }),
  ];
  startIfNeeded();
  return () => disposeAll(disposals);
}

/** Lets agents manage the scheduled tasks, until disposed. */
export function startCronTool(): Dispose {
  const log = createCategoryLogger('Cron');
  const tool = createCronTool({
    getService: () => getScheduledTasks().cronService,
    confirm: confirmCall,
    isSubjectToQueueing: () =>
      getAuthManagerV2().getCommittedAuthContextSnapshot()?.edition.tier === 'personal',
    isScopedToProject: () => AppProfile.policy.flag('cron.scopeJobsToProject'),
    now: Date.now,
    log,
  });
  const disposals = [
    registerSelfConfirmingTool(tool),
    registerCapabilityFamily(
      async () =>
        new ScheduledTaskCapabilities({
          service: () => getScheduledTasks().cronService,
          scheduler: () => getScheduledTasks().cronScheduler,
          log,
        }),
    ),
  ];
  return () => disposeAll(disposals);
}

/** Deleted tasks count too, because a crash may have left one with an unfinished run. */
function hasScheduledTasks(identityKey: string): boolean {
  const find = prepared<{ id: string }>(
    'SELECT id FROM scheduled_tasks WHERE identity_key = $identityKey LIMIT 1',
  );
  return find.get({ identityKey }) !== undefined;
}
