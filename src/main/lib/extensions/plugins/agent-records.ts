import type { LocalIdentityScope } from '#shared/identity.ts';
import type {
  InstalledPlugin,
  PluginCommandRecord,
  PluginSkillRecord,
  PluginSource,
} from '#shared/plugins/plugin-records.ts';
import {
  createCommandRouteName,
  createRuntimeCommandId,
  createRuntimePluginId,
  createRuntimeSkillId,
} from './package/runtime-ids.ts';

type AgentPlugin = InstalledPlugin & { source: PluginSource };

/** Returns the skills of the plugins, in their order. Those of an identity are named by their folders. */
export function collectPluginSkills(
  plugins: readonly AgentPlugin[],
  owner: LocalIdentityScope | undefined,
): PluginSkillRecord[] {
  return plugins.flatMap((plugin) => {
    const common = toCommon(plugin);
    return plugin.skills.map((skill) => ({
      ...skill,
      ...common,
      ...(owner && {
        name: `${plugin.folderName}:${skill.folderName}`,
        nameEn: skill.nameEn ?? skill.name,
      }),
      pluginSkillId: createRuntimeSkillId(common.pluginId, skill.folderName),
      enabledAt: plugin.createdAt,
    }));
  });
}

/** Returns the slash commands of the plugins, in their order. */
export function collectPluginCommands(plugins: readonly AgentPlugin[]): PluginCommandRecord[] {
  return plugins.flatMap((plugin) => {
    const common = toCommon(plugin);
    const packageName = plugin.packageName ?? plugin.folderName;
    return plugin.commands.map((command) => ({
      ...command,
      ...common,
      pluginCommandId: createRuntimeCommandId(common.pluginId, command.fileName),
      pluginCommandRouteName: createCommandRouteName(packageName, command.fileName),
    }));
  });
}

function toCommon(plugin: AgentPlugin) {
  return {
    pluginName: plugin.name,
    pluginFolderName: plugin.folderName,
    pluginPackageName: plugin.packageName,
    pluginId: createRuntimePluginId(plugin),
  };
}
