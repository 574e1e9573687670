import { requireChatIdentityScope, runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { getDevizovevPath } from '#main/lib/data/paths/path-manager.ts';
import { getSkillService } from '#main/lib/extensions/skills/skill-service.ts';
import { getFileService } from '#main/lib/files/access/file-service.ts';
import { createPresentFilesTool } from '#main/lib/files/artifacts/present-files-tool.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { HookCallback } from '#platform/agent-sdk/hooks.ts';
import type { QueryOptions } from '#platform/agent-sdk/options.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { isRecord } from '#shared/json.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { builtinToolRegistry } from './registry/builtin-tool-registry.ts';
import {
  getBulkThreshold,
  isFileDeleteProtectionEnabled,
} from './safe-delete/delete-protection.ts';
import { createHostSafeDeleteHook } from './safe-delete/safe-delete-hook.ts';
import {
  type BulkDeletion,
  createSafeDeleteTool,
  safeDeleteToolName,
} from './safe-delete/safe-delete-tool.ts';
import { createTrash } from './safe-delete/trash.ts';
import { cleanupShellOutputStore } from './shell/output-clean-up.ts';
import { shellExecutionService } from './shell/shell-execution-service.ts';

interface Deps {
  /** Asks the user, whatever the agent is allowed to do by itself. */
  confirmBulkDeletion: (deletion: BulkDeletion) => Promise<boolean>;
  /** Has open agents load their skills again. */
  reloadPlugins: () => void;
}

/** Offers the tools of this folder to the agents until the returned function is called. */
export function startHostTools({ confirmBulkDeletion, reloadPlugins }: Deps): Dispose {
  const ends = [
    builtinToolRegistry.registerTool(
      createSafeDeleteTool({ moveToTrash: createTrash(), confirmBulkDeletion, getBulkThreshold }),
    ),
    builtinToolRegistry.registerTool(
      createPresentFilesTool({ authorize: (file) => getFileService().authorize(file) }),
    ),
    getSkillService().onChanged(reloadPlugins),
    // Another mode may want other skills.
    AppProfile.onRuntimeChange(reloadPlugins),
  ];
  const log = createCategoryLogger('HostTools');
  void cleanupShellOutputStore({ rootDirectory: getDevizovevPath('tmp'), log });
  return () => ends.forEach((end) => end());
}

/** Without the tool, an agent that is sent to it could not delete at all. */
function isDeletionGuarded(): boolean {
  return isFileDeleteProtectionEnabled() && builtinToolRegistry.hasTool(safeDeleteToolName);
}

/** What the agent of a conversation gets for its work with files: its shell, its skills, and a guard. */
export function getAgentToolOptions(
  subChatId: string,
): Required<Pick<QueryOptions, 'runShellCommand' | 'loadPlugins' | 'hooks'>> {
  const scope = requireChatIdentityScope();
  const skills = getSkillService();
  // For the agent that is asked to write a skill.
  const env = { NUVIKWORK_SKILLS_DIRECTORY: skills.getCreationDirectory() };
  const noteLoadedSkill: HookCallback = async ({ tool_input: input }) => {
    const name = isRecord(input) ? String(input.skill) : '';
    await runWithChatIdentityScope(scope, () => skills.activate(subChatId, name));
    return {};
  };
  return {
    runShellCommand: (request) =>
      shellExecutionService.executeTracked(subChatId, {
        ...request,
        env: { ...request.env, ...env },
      }),
    loadPlugins: () => runWithChatIdentityScope(scope, () => skills.loadPlugins()),
    hooks: {
      PreToolUse: [createHostSafeDeleteHook(isDeletionGuarded)],
      PostToolUse: [{ matcher: 'Skill', hooks: [noteLoadedSkill] }],
    },
  };
}
