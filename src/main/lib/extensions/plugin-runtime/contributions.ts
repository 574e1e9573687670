import path from 'node:path';
import type {
  PluginContribution,
  PluginHook,
  PluginSet,
  SkillDefinition,
} from '#platform/agent-sdk/options.ts';
import { expandCommandTemplate } from '../commands/command-document.ts';
import { skillDocumentPath } from '../skills/skill-document.ts';
import { expandPluginRoot, expandPluginRootInCommand } from './conversions/placeholders.ts';
import type { ProjectedPlugins } from './projection/prepared-plugins.ts';
import type {
  PluginRuntimeSnapshot,
  RuntimeHook,
  RuntimePlugin,
  RuntimeSkill,
} from './snapshot.ts';

/**
 * Returns what the plugins add to a session. With a projection, the skills come from the copies there, under the names
 * that they have in it. Connectors are never among the contributions.
 */
export function toPluginContributions(
  snapshot: PluginRuntimeSnapshot,
  projected?: ProjectedPlugins,
): PluginSet {
  const plugins = snapshot.plugins.map((plugin): PluginContribution => {
    const { pluginId, folderName, commands } = plugin;
    const pluginRoot = locatePlugin(plugin, projected);
    const isOwn = (contribution: { pluginId: string }): boolean =>
      contribution.pluginId === pluginId;
    return {
      name: folderName,
      commands: commands.map(({ routeName, template }) => ({
        name: routeName,
        expand: (argumentText) =>
          expandPluginRoot(expandCommandTemplate(template, argumentText), pluginRoot),
      })),
      agents: Object.fromEntries(
        snapshot.agents
          .filter(isOwn)
          .map(({ publicName, definition }) => [`${folderName}:${publicName}`, definition]),
      ),
      skills: snapshot.skills
        .filter(isOwn)
        .map((skill) => toSkillDefinition(skill, pluginRoot, projected)),
      hooks: snapshot.hooks.filter(isOwn).flatMap((hook) => toPluginHook(hook, pluginRoot)),
    };
  });
  return { plugins, errorCount: snapshot.errorCount + (projected?.errorCount ?? 0) };
}

function toPluginHook(
  { event, matcher, handlerType, handler }: RuntimeHook,
  pluginRoot: string,
): PluginHook[] {
  const { command, timeout } = handler;
  if (handlerType !== 'command' || typeof command !== 'string') return [];
  return [
    {
      event,
      ...(matcher !== undefined && { matcher }),
      command: expandPluginRootInCommand(command, pluginRoot),
      pluginRoot,
      ...(typeof timeout === 'number' && timeout > 0 && { timeout }),
    },
  ];
}

/** Returns the folder from which an engine uses the plugin. */
export function locatePlugin(
  { pluginId, rootPath }: Pick<RuntimePlugin, 'pluginId' | 'rootPath'>,
  projected: ProjectedPlugins | undefined,
): string {
  return projected?.pluginRoots.get(pluginId) ?? rootPath;
}

function toSkillDefinition(
  { skillId, runtimeName, publicName, description, entryPath }: RuntimeSkill,
  pluginRoot: string,
  projected: ProjectedPlugins | undefined,
): SkillDefinition {
  const projectedName = projected?.projection.runtimeSkillNames[skillId];
  if (!projected || !projectedName) {
    const file = skillDocumentPath(entryPath);
    return { name: publicName, aliases: [runtimeName], description, file, pluginRoot };
  }
  const file = skillDocumentPath(path.join(projected.projection.skillsDir, projectedName));
  return { name: projectedName, aliases: [publicName], description, file, pluginRoot };
}
