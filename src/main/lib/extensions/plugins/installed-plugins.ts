import { stat } from 'node:fs/promises';
import path from 'node:path';
import { assertLocalIdentityScope } from '#main/auth/identity/scope.ts';
import { errorMessage } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import { isRecord } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { InstalledPlugin, PluginSource } from '#shared/plugins/plugin-records.ts';
import { listSkillFolderNames } from '../skills/skill-directories.ts';
import { readIdentityPluginState } from './identity-plugin-state.ts';
import { parsePluginEnterpriseMetadata } from './origin-metadata.ts';
import { readPluginConnectors } from './package/connectors.ts';
import { listPluginCommands, listPluginSkills } from './package/declared-content.ts';
import { type PluginManifest, readPackageName, readPluginManifest } from './package/manifest.ts';
import { assertSharedExtensionPackage } from './package/shared-package.ts';
import { type PluginDirectories, pluginManagementDirectories } from './plugin-roots.ts';

interface Deps {
  directories: PluginDirectories;
  /** Returns whether the user has switched a plugin's connector on. */
  isConnectorEnabled: (scope: LocalIdentityScope | undefined, key: string) => boolean;
  log: CategoryLogger;
}

export interface LocatedPlugin extends InstalledPlugin {
  directory: string;
  source: PluginSource;
}

/** Lists the identity's plugins. One that cannot be read is logged and left out. */
export async function scanPluginRoots(deps: Deps): Promise<LocatedPlugin[]> {
  const { directories, log } = deps;
  const scope = directories.captureScope();
  const { custom, market } = await directories.preparePersonalPlugins(scope);
  const plugins: LocatedPlugin[] = [];
  const roots: { source: PluginSource; root: string; names: string[] }[] = [
    { source: 'custom', root: custom, names: await listSkillFolderNames(custom) },
    { source: 'market', root: market, names: await listMarketFolders(market) },
  ];
  const extensions = await directories.listExtensions(scope);
  if (scope && extensions.length > 0) {
    const root = path.dirname(directories.extensionPath(scope, extensions[0]!));
    roots.unshift({ source: 'enterprise', root, names: extensions });
  }
  for (const { source, root, names } of roots) {
    const disabled = readIdentityPluginState(root, scope?.identityKey ?? '')?.disabled ?? [];
    const found = await Promise.all(
      names.map(async (folderName) => {
        const directory = path.join(root, folderName);
        try {
          if (source !== 'enterprise') {
            await assertSharedExtensionPackage(directory, 'plugins');
          }
          const plugin = await readPlugin(directory, source, (id) =>
            deps.isConnectorEnabled(scope, `${folderName}:${id}`),
          );
          return [{ ...plugin, disabled: disabled.includes(folderName) }];
        } catch (error) {
          log.warn('Skipping a plugin that cannot be read', {
            folderName,
            error: errorMessage(error),
          });
          return [];
        }
      }),
    );
    plugins.push(...found.flat());
  }
  if (scope) assertLocalIdentityScope(scope);
  return plugins;
}

/** Keeps one plugin per folder name: the organisation's, then the user's own, then the market's. */
export function dedupeBySourcePriority<Plugin extends { folderName: string }>(
  plugins: readonly Plugin[],
): Plugin[] {
  const byFolder = new Map<string, Plugin>();
  for (const plugin of plugins) {
    if (!byFolder.has(plugin.folderName)) byFolder.set(plugin.folderName, plugin);
  }
  return Array.from(byFolder.values());
}

export async function listMarketFolders(marketRoot: string): Promise<string[]> {
  const names = await listSkillFolderNames(marketRoot);
  return names.filter((name) => !pluginManagementDirectories.includes(name));
}

/** Returns the id of the public market's plugin that the manifest belongs to. */
export function readMarketPluginId({ dovriMarket }: PluginManifest): string | undefined {
  const pluginId = isRecord(dovriMarket) ? dovriMarket.pluginId : undefined;
  return typeof pluginId === 'string' && pluginId !== '' ? pluginId : undefined;
}

async function readPlugin(
  directory: string,
  source: PluginSource,
  isConnectorEnabled: (id: string) => boolean,
): Promise<Omit<LocatedPlugin, 'disabled'>> {
  const manifest = await readPluginManifest(directory);
  // Only a market installs there, so nothing else can say that it comes from one.
  const marketPluginId = source === 'market' ? readMarketPluginId(manifest) : undefined;
  const [skills, commands, connectors, { birthtimeMs, mtimeMs }] = await Promise.all([
    listPluginSkills(directory, manifest),
    listPluginCommands(directory, manifest),
    readPluginConnectors(directory, manifest),
    stat(directory),
  ]);
  const text = (key: string): string | undefined => {
    const value = manifest[key];
    return typeof value === 'string' && value.trim() !== '' ? value.trim() : undefined;
  };
  return {
    folderName: path.basename(directory),
    directory,
    source,
    name: text('displayName') ?? manifest.name,
    nameCn: text('displayNameCn'),
    nameEn: text('displayNameEn') ?? text('displayName'),
    version: text('version'),
    description: text('description') ?? '',
    descriptionZh: text('description_zh'),
    category: text('category'),
    icon: text('icon'),
    packageName: readPackageName(manifest),
    isCustom: source === 'custom',
    // Some file systems do not record when a folder was created.
    createdAt: Math.round(birthtimeMs || mtimeMs),
    enterpriseSource: parsePluginEnterpriseMetadata(manifest.dovriEnterprise),
    dovriMarket: marketPluginId === undefined ? undefined : { pluginId: marketPluginId },
    skills: skills.map(({ directory: _directory, ...skill }) => skill),
    commands: commands.map(({ file: _file, ...command }) => ({
      ...command,
      description: command.description ?? '',
    })),
    connectors: connectors.map((connector) => ({
      ...connector,
      disabled: !isConnectorEnabled(connector.id),
    })),
  };
}
