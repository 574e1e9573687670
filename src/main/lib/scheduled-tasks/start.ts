import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { getChatSessions } from '#main/lib/chat-sessions/chat-sessions.ts';
import { BuiltinToolRegistry } from '#main/lib/host-tools/registry/builtin-tool-registry.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { permissionModeService } from '#main/lib/permissions/permission-mode-service.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { IS_LOCAL_IDENTITY_PHASE1A } from '#shared/identity-phase.ts';
import { builtinToolPrefix } from '#shared/mcp/tool-names.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { getScheduledTasks } from './scheduled-tasks.ts';
import { createCronTool, cronToolName } from './tool/cron-tool.ts';

/** Runs the scheduled tasks of the signed-in identity until disposed. */
export function startScheduledTasks(): Dispose {
  const { cronScheduler, cronService, runAccess } = getScheduledTasks();
  cronService.registerModeAdmission();
  cronScheduler.start();
  const tool = createCronTool({
    service: cronService,
    isIsolated: IS_LOCAL_IDENTITY_PHASE1A,
    isSubjectToQueueing: () =>
      getAuthManagerV2().getCommittedAuthContextSnapshot()?.edition.tier === 'personal',
    isScopedToProject: () => AppProfile.policy.flag('cron.scopeJobsToProject'),
    now: Date.now,
    log: createCategoryLogger('Cron'),
  });
  const disposals = [
    BuiltinToolRegistry.getInstance().registerTool(tool),
    getChatSessions().extensions.policies.register((policy, { source, subChatId }) => {
      if (source !== 'cron') return policy;
      const agreed = runAccess.get(subChatId);
      const isFullAllowed = permissionModeService.isModeAllowedByPolicy('full_access');
      const agreedAccess = agreed === 'full' && !isFullAllowed ? 'folder' : agreed;
      return {
        ...policy,
        approvals: { ...policy.approvals, agreedAccess },
        // A run that could schedule further runs might multiply without anybody watching.
        disallowedTools: [...policy.disallowedTools, builtinToolPrefix + cronToolName],
      };
    }),
  ];
  return () => {
    disposeAll(disposals);
    cronScheduler.stop();
    cronService.unregisterModeAdmission();
  };
}
