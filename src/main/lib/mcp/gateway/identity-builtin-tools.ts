import type { Tool } from '@modelcontextprotocol/server';
import { getSkillCreationService } from '#main/lib/extensions/skill-creation/skill-creation-service.ts';
import type { BuiltinToolRegistry } from '#main/lib/host-tools/registry/builtin-tool-registry.ts';
import { isToolAllowedByPolicy } from '#main/lib/permissions/guarded-turn.ts';
import { builtinToolPrefix } from '#shared/mcp/tool-names.ts';
import type { CapabilityContext } from './runtime-capabilities.ts';

/** Lists the built-in tools that the conversation may use. Some of them depend on what it is doing. */
export async function listIdentityBuiltinTools(
  context: CapabilityContext,
  registry: Pick<BuiltinToolRegistry, 'getTools'>,
): Promise<Tool[]> {
  const { chatId, subChatId, policy } = context.agent;
  const visibility = context.getVisibilityContext();
  const tools = await registry.getTools(visibility, {
    executionEnv: visibility.executionEnv,
    skillCreationActive: getSkillCreationService().getActiveId(chatId, subChatId) !== undefined,
  });
  return tools.filter(({ name }) =>
    isToolAllowedByPolicy(policy, [builtinToolPrefix + name, name]),
  );
}
