import path from 'node:path';

/** A folder from which the plugin runtime reads a plugin. */
export interface PluginRuntimeSource {
  rootPath: string;
  source: 'market' | 'custom' | 'enterprise' | 'cli-connector' | 'component';
  /** True if the folder's skills are already offered as ordinary skills. */
  ordinarySkillEntryOnly?: boolean;
}

interface SourcesInput {
  installedPluginSources?: readonly PluginRuntimeSource[];
  installedPluginPaths?: readonly string[];
  cliSkillPluginPaths: readonly string[];
  componentPluginPaths: readonly string[];
  ordinarySkillPluginPaths?: readonly string[];
}

/** Lists the folders to read. A folder that is named twice keeps its first place and its last description. */
export function createSources({
  installedPluginPaths = [],
  installedPluginSources = installedPluginPaths.map(describeInstalledPlugin),
  cliSkillPluginPaths,
  componentPluginPaths,
  ordinarySkillPluginPaths = [],
}: SourcesInput): PluginRuntimeSource[] {
  const ordinary = new Set(ordinarySkillPluginPaths.map((root) => path.resolve(root)));
  const sources: PluginRuntimeSource[] = [
    ...installedPluginSources,
    ...cliSkillPluginPaths.map((rootPath) => ({ rootPath, source: 'cli-connector' as const })),
    ...componentPluginPaths.map((rootPath) => ({
      rootPath,
      source: 'component' as const,
      ...(ordinary.has(path.resolve(rootPath)) && { ordinarySkillEntryOnly: true }),
    })),
  ];
  return [...new Map(sources.map((source) => [path.resolve(source.rootPath), source])).values()];
}

/** The folder in which a plugin is installed says where it has come from. */
function describeInstalledPlugin(rootPath: string): PluginRuntimeSource {
  const parent = path.dirname(path.resolve(rootPath));
  if (path.basename(parent) === 'plugins-custom') return { rootPath, source: 'custom' };
  const isEnterprise = path.basename(path.dirname(parent)) === 'extensions';
  return { rootPath, source: isEnterprise ? 'enterprise' : 'market' };
}
