import { readFile } from 'node:fs/promises';
import path from 'node:path';
import { canonicalJsonDigest } from '#main/lib/system/digest.ts';
import { mapWithConcurrency } from '#shared/async/map-with-concurrency.ts';
import { decodeText } from '#shared/decode-text.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { parseAgentMd } from '../commands/agent-definitions.ts';
import { listPluginCommands, listPluginSkills } from '../plugins/package/declared-content.ts';
import { parsePublishedDocument } from '../plugins/package/frontmatter.ts';
import { readPackageName } from '../plugins/package/manifest.ts';
import {
  createCommandRouteName,
  createRuntimeCommandId,
  createRuntimePluginId,
  createRuntimeSkillId,
  createRuntimeSkillName,
} from '../plugins/package/runtime-ids.ts';
import { collectMarkdownFiles } from './owned-paths.ts';
import { readPluginHooks } from './read-hooks.ts';
import {
  detectExcludedMcpContributions,
  type ExcludedMcpContribution,
  readManifest,
} from './runtime-manifest.ts';
import type {
  PluginRuntimeSnapshot,
  RuntimeAgent,
  RuntimeCommand,
  RuntimeHook,
  RuntimePlugin,
  RuntimeSkill,
} from './snapshot.ts';
import type { PluginRuntimeSource } from './sources.ts';

interface PluginContent {
  plugin: RuntimePlugin;
  skills: RuntimeSkill[];
  agents: RuntimeAgent[];
  hooks: RuntimeHook[];
  excludedMcp: ExcludedMcpContribution[];
}

const concurrentPlugins = 4;

/** Reads what the plugins contribute. One that cannot be read is counted and does not affect the others. */
export async function readPluginSnapshot(
  sources: readonly PluginRuntimeSource[],
  log: CategoryLogger,
): Promise<PluginRuntimeSnapshot> {
  const contents = await mapWithConcurrency(sources, concurrentPlugins, async (source) => {
    try {
      return await readPlugin(source);
    } catch (error) {
      const folderName = path.basename(source.rootPath);
      log.warn('Failed to read a plugin', { folderName, error: errorMessage(error) });
      return undefined;
    }
  });
  const read = contents.flatMap((content) => content ?? []);
  const contributions = {
    plugins: read.map(({ plugin }) => plugin),
    skills: read.flatMap(({ skills }) => skills),
    agents: read.flatMap(({ agents }) => agents),
    hooks: read.flatMap(({ hooks }) => hooks),
    excludedMcp: read.flatMap(({ excludedMcp }) => excludedMcp),
  };
  return {
    snapshotId: canonicalJsonDigest(contributions),
    ...contributions,
    errorCount: sources.length - read.length,
  };
}

async function readPlugin(source: PluginRuntimeSource): Promise<PluginContent> {
  const { rootPath, ordinarySkillEntryOnly = false } = source;
  const { manifest, error } = await readManifest(rootPath);
  if (error !== undefined) throw new Error(error);
  const folderName = path.basename(rootPath);
  const packageName = readPackageName(manifest) ?? folderName;
  const pluginId = createRuntimePluginId({
    source: source.source === 'custom' || source.source === 'enterprise' ? source.source : 'market',
    packageName,
    folderName,
  });
  const plugin: RuntimePlugin = {
    pluginId,
    folderName,
    packageName,
    rootPath,
    source: source.source,
    manifest,
    commands: [],
  };
  if (ordinarySkillEntryOnly) return { plugin, skills: [], agents: [], hooks: [], excludedMcp: [] };
  plugin.commands = await readCommands(plugin);
  const [skills, agents, hooks, excludedMcp] = await Promise.all([
    readSkills(plugin),
    readAgents(plugin),
    readPluginHooks(plugin),
    detectExcludedMcpContributions(plugin),
  ]);
  return { plugin, skills, agents, hooks, excludedMcp };
}

async function readSkills({
  pluginId,
  folderName,
  rootPath,
  manifest,
}: RuntimePlugin): Promise<RuntimeSkill[]> {
  const skills = await listPluginSkills(rootPath, manifest);
  return skills.map(({ directory, folderName: skillFolder, description }) => {
    const skillId = createRuntimeSkillId(pluginId, skillFolder);
    return {
      skillId,
      pluginId,
      entryPath: directory,
      runtimeName: createRuntimeSkillName(skillId),
      publicName: `${folderName}:${skillFolder}`,
      description,
    };
  });
}

async function readCommands({
  pluginId,
  packageName,
  rootPath,
  manifest,
}: RuntimePlugin): Promise<RuntimeCommand[]> {
  const commands = await listPluginCommands(rootPath, manifest);
  return Promise.all(
    commands.map(async ({ file, fileName, description = '' }) => {
      const { data, body } = parsePublishedDocument(await decodeText(await readFile(file)));
      const { agent, model } = data;
      return {
        commandId: createRuntimeCommandId(pluginId, fileName),
        pluginId,
        routeName: createCommandRouteName(packageName, fileName),
        description,
        template: body.trim(),
        ...(typeof agent === 'string' && { agent }),
        ...(typeof model === 'string' && { model }),
      };
    }),
  );
}

async function readAgents({ pluginId, rootPath }: RuntimePlugin): Promise<RuntimeAgent[]> {
  const agents: RuntimeAgent[] = [];
  for (const entryPath of await collectMarkdownFiles(rootPath, 'agents')) {
    const definition = parseAgentMd(await decodeText(await readFile(entryPath)));
    if (!definition) continue;
    const { name = path.basename(entryPath, '.md'), background, maxTurns } = definition;
    agents.push({
      agentId: `${pluginId}/agent/${encodeURIComponent(path.basename(entryPath))}`,
      pluginId,
      entryPath,
      publicName: name,
      definition,
      background,
      maxTurns,
    });
  }
  return agents;
}
