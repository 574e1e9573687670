import { requireChatIdentityScope, runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { getDevizovevPath } from '#main/lib/data/paths/path-manager.ts';
import { getPluginRuntime } from '#main/lib/extensions/plugin-runtime/active-plugin-runtime.ts';
import { activeSkillDirectoryStore } from '#main/lib/extensions/skills/active-skill-directories.ts';
import { getSkillService } from '#main/lib/extensions/skill-management/skill-service.ts';
import { getFileService } from '#main/lib/files/access/file-service.ts';
import { createActiveSkillHook } from './active-skill-hook.ts';
import { authorizeOnceStored } from './present-files/authorize-written.ts';
import { createDeliveringPresentTool } from './present-files/channel-delivery.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { runtimeInteractionCoordinator } from '#main/lib/permissions/interactions/interaction-coordinator.ts';
import { isFileDeleteProtectionEnabled } from '#main/lib/security/security-settings.ts';
import { isForOthers, type TurnPolicy } from '#shared/chat-session/turn-policy.ts';
import type { HookCallback } from '#platform/agent-sdk/hooks.ts';
import type { QueryOptions } from '#platform/agent-sdk/options.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { builtinToolPrefix, safeDeleteToolName } from '#shared/mcp/tool-names.ts';
import { BuiltinToolRegistry } from './registry/builtin-tool-registry.ts';
import { approvedDeletions } from './safe-delete/approved-deletions.ts';
import { authorizeSafeDelete, getBulkProtection } from './safe-delete/delete-protection.ts';
import { createBulkDeleteHook } from './safe-delete/safe-delete-hook.ts';
import { createSafeDeleteTool } from './safe-delete/safe-delete-tool.ts';
import { createTrash } from './safe-delete/trash.ts';
import { sandboxConversations } from './sandbox/conversations.ts';
import { getSandbox } from './sandbox/sandbox.ts';
import { cleanupShellOutputStore, collectToolOutputFiles } from './shell/output-clean-up.ts';
import { shellExecutionService } from './shell/service/shell-execution-service.ts';

/** Registers the host tools and starts the output clean-up. The returned function unregisters them. */
export function startHostTools(): Dispose {
  const disposals = [
    approvedDeletions.follow(runtimeInteractionCoordinator),
    BuiltinToolRegistry.getInstance().registerTool(
      createSafeDeleteTool({ moveToTrash: createTrash(), authorize: authorizeSafeDelete }),
    ),
    BuiltinToolRegistry.getInstance().registerTool(
      createDeliveringPresentTool({
        authorize: authorizeOnceStored((file) => getFileService().authorize(file)),
      }),
    ),
  ];
  const log = createCategoryLogger('HostTools');
  void cleanupShellOutputStore({
    rootDirectory: getDevizovevPath('tmp'),
    collect: collectToolOutputFiles,
    log,
  });
  void cleanupShellOutputStore({ rootDirectory: getDevizovevPath('shell-outputs'), log });
  return () => disposeAll(disposals);
}

/** Shell deletions are blocked only while the safe delete tool is available as the alternative. */
export function isDeletionGuarded(): boolean {
  return (
    isFileDeleteProtectionEnabled() && BuiltinToolRegistry.getInstance().hasTool(safeDeleteToolName)
  );
}

/** Returns an agent's shell and its hooks. `getPolicy` returns the running turn's policy. */
export function getAgentToolOptions(
  { subChatId, cwd: taskFolder }: { subChatId: string; cwd: string },
  getPolicy: () => TurnPolicy,
): Required<
  Pick<QueryOptions, 'runShellCommand' | 'fileRestrictions' | 'isForMainAgent' | 'hooks'>
> {
  const scope = requireChatIdentityScope();
  const getEnvironment = () => getPolicy().executionEnvironment;
  const skills = getSkillService();
  // An agent that creates a skill reads the destination from this variable.
  const env = { NUVIKWORK_SKILLS_DIRECTORY: skills.getUserSkillsDir() };
  const noteLoadedSkill = createActiveSkillHook(subChatId, (name) =>
    runWithChatIdentityScope(
      scope,
      async () =>
        (await skills.activate(subChatId, name)) || (await activatePluginSkill(subChatId, name)),
    ),
  );
  const noteEngineSession: HookCallback = async ({ session_id: sessionId }) => {
    sandboxConversations.noteEngineSession(subChatId, sessionId);
    return {};
  };
  const bulkDeleteGuard = createBulkDeleteHook({
    isProtected: isDeletionGuarded,
    getBulkProtection: () => getBulkProtection(getEnvironment() === 'sandbox'),
    getCall: async () => ({
      subChatId,
      cwd: await shellExecutionService.findStartDirectory(subChatId, taskFolder, null),
      approvals: getPolicy().approvals,
    }),
  });
  return {
    isForMainAgent: (tool) =>
      tool === 'TodoWrite' ||
      BuiltinToolRegistry.getInstance().isForMainAgent(tool.replace(builtinToolPrefix, '')),
    fileRestrictions: (cwd) => getSandbox().tools.getFileRestrictions(subChatId, cwd),
    runShellCommand: (request) => {
      const environment = getEnvironment();
      return shellExecutionService.executeTracked(subChatId, {
        ...request,
        environment: environment === 'sandbox' ? 'vzx' : environment,
        isForOthers: isForOthers(getPolicy()),
        env: { ...request.env, ...env },
      });
    },
    hooks: {
      PreToolUse: [{ hooks: [noteEngineSession] }, bulkDeleteGuard],
      PostToolUse: [{ matcher: 'Skill', hooks: [noteLoadedSkill] }],
    },
  };
}

async function activatePluginSkill(subChatId: string, name: string): Promise<boolean> {
  const directories = await getPluginRuntime().listSkillDirectories(name);
  for (const directory of directories) activeSkillDirectoryStore.activate(subChatId, directory);
  return directories.length > 0;
}
