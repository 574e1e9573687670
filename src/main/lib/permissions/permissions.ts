import { getLanguage, t } from '#main/lib/desktop/language.ts';
import { builtinToolRegistry } from '#main/lib/host-tools/registry/builtin-tool-registry.ts';
import {
  type BulkDeletion,
  safeDeleteToolName,
} from '#main/lib/host-tools/safe-delete/safe-delete-tool.ts';
import { getMcpRuntime } from '#main/lib/mcp/mcp-runtime.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { readSessionRecord } from '#main/lib/chat-sessions/executor/session-record.ts';
import { getProfileHooks } from './hooks/hooks.ts';
import { runtimeInteractionCoordinator } from './interactions/interaction-coordinator.ts';
import { pendingApprovals } from './interactions/pending-approvals.ts';
import { createAgentGuards, type GuardedAgent } from './agent-guards.ts';
import { permissionModeService } from './permission-mode-service.ts';
import { SecurityPolicy } from './policy/security-policy.ts';
import { nameFile } from './place-names.ts';
import { sessionAutoAllow } from './session-auto-allow.ts';
import { readBuiltinToolName } from './tool-action.ts';
import { ToolPermissions } from './tool-permissions.ts';

let permissions: ToolPermissions | undefined;

function getToolPermissions(): ToolPermissions {
  permissions ??= new ToolPermissions({
    interactions: runtimeInteractionCoordinator,
    approvals: pendingApprovals,
    autoAllow: sessionAutoAllow,
    modes: permissionModeService,
    policy: new SecurityPolicy({
      documents: () => AppProfile.agent.securityPolicy(),
      log: createCategoryLogger('SecurityPolicy'),
    }),
    async isHarmlessTool(toolName, conversation) {
      const name = readBuiltinToolName(toolName);
      if (name === undefined) return false;
      const tool = await builtinToolRegistry.findTool(name, conversation);
      return tool?.annotations?.readOnlyHint === true;
    },
    findConnectorTool: (name) => getMcpRuntime().findConnectorTool(name),
    language: getLanguage,
  });
  return permissions;
}

/** For the options of every agent. */
export function guardAgent(agent: GuardedAgent): ReturnType<typeof createAgentGuards> {
  return createAgentGuards(agent, {
    permissions: getToolPermissions(),
    modes: permissionModeService,
    profileHooks: getProfileHooks(),
  });
}

/** False when the user does not want so many files to go. */
export async function confirmBulkDeletion({ call, paths, count }: BulkDeletion): Promise<boolean> {
  const { cwd } = readSessionRecord(call.subChatId);
  const names = paths.map((file) => (cwd ? nameFile(file, cwd) : file));
  const denial = await getToolPermissions().confirm({
    ...call,
    toolName: safeDeleteToolName,
    input: { paths },
    surfaceDetails: {
      title: t('permissions.bulkDeletion', { count }),
      subject: names.join('\n'),
    },
  });
  return denial === undefined;
}
