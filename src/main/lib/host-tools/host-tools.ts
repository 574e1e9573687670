import { requireChatIdentityScope, runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { getDevizovevPath } from '#main/lib/data/paths/path-manager.ts';
import { getSkillService } from '#main/lib/extensions/skills/skill-service.ts';
import { getFileService } from '#main/lib/files/access/file-service.ts';
import { createPresentFilesTool } from './present-files/present-files-tool.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { confirmBulkDeletion } from '#main/lib/permissions/permissions.ts';
import { registerPermissionSandbox } from '#main/lib/permissions/permission-sandbox.ts';
import type { TurnPolicy } from '#shared/chat-session/turn-policy.ts';
import type { HookCallback } from '#platform/agent-sdk/hooks.ts';
import type { QueryOptions } from '#platform/agent-sdk/options.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { isRecord } from '#shared/json.ts';
import { safeDeleteToolName } from '#shared/mcp/tool-names.ts';
import { BuiltinToolRegistry } from './registry/builtin-tool-registry.ts';
import {
  getBulkThreshold,
  isFileDeleteProtectionEnabled,
} from './safe-delete/delete-protection.ts';
import { createHostSafeDeleteHook } from './safe-delete/safe-delete-hook.ts';
import { createSafeDeleteTool } from './safe-delete/safe-delete-tool.ts';
import { createTrash } from './safe-delete/trash.ts';
import { shellEnvironmentChoice } from './shell/execution-environment.ts';
import { cleanupShellOutputStore, collectToolOutputFiles } from './shell/output-clean-up.ts';
import { vzxService } from './shell/sandbox-service.ts';
import { shellExecutionService } from './shell/shell-execution-service.ts';

/** Registers the host tools and starts the output clean-up. The returned function unregisters them. */
export function startHostTools(): Dispose {
  const isSandboxChosen = (): boolean =>
    shellEnvironmentChoice.getShellExecutionEnvironmentStatus().environment === 'vzx';
  const disposals = [
    registerPermissionSandbox(vzxService.toPermissionSandbox(isSandboxChosen)),
    BuiltinToolRegistry.getInstance().registerTool(
      createSafeDeleteTool({ moveToTrash: createTrash(), confirmBulkDeletion, getBulkThreshold }),
    ),
    BuiltinToolRegistry.getInstance().registerTool(
      createPresentFilesTool({ authorize: (file) => getFileService().authorize(file) }),
    ),
  ];
  const log = createCategoryLogger('HostTools');
  void cleanupShellOutputStore({
    rootDirectory: getDevizovevPath('tmp'),
    collect: collectToolOutputFiles,
    log,
  });
  void cleanupShellOutputStore({ rootDirectory: getDevizovevPath('shell-outputs'), log });
  return () => disposals.forEach((dispose) => dispose());
}

/** Shell deletions are blocked only while the safe delete tool is available as the alternative. */
function isDeletionGuarded(): boolean {
  return (
    isFileDeleteProtectionEnabled() && BuiltinToolRegistry.getInstance().hasTool(safeDeleteToolName)
  );
}

/** Returns an agent's shell, skills and deletion guard. `getEnvironment` reads the running turn's policy. */
export function getAgentToolOptions(
  subChatId: string,
  getEnvironment: () => TurnPolicy['executionEnvironment'],
): Required<Pick<QueryOptions, 'runShellCommand' | 'loadPlugins' | 'hooks'>> {
  const scope = requireChatIdentityScope();
  const skills = getSkillService();
  // An agent that creates a skill reads the destination from this variable.
  const env = { NUVIKWORK_SKILLS_DIRECTORY: skills.getUserSkillsDir() };
  const noteLoadedSkill: HookCallback = async ({ tool_input: input }) => {
    const name = isRecord(input) ? String(input.skill) : '';
    await runWithChatIdentityScope(scope, () => skills.activate(subChatId, name));
    return {};
  };
  return {
    runShellCommand: (request) => {
      const environment = getEnvironment();
      return shellExecutionService.executeTracked(subChatId, {
        ...request,
        environment: environment === 'sandbox' ? 'vzx' : environment,
        env: { ...request.env, ...env },
      });
    },
    loadPlugins: () => runWithChatIdentityScope(scope, () => skills.loadPlugins()),
    hooks: {
      PreToolUse: [createHostSafeDeleteHook(isDeletionGuarded)],
      PostToolUse: [{ matcher: 'Skill', hooks: [noteLoadedSkill] }],
    },
  };
}
