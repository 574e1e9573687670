import * as z from 'zod';
import type { FeaturedMarketIds } from '#shared/extension-market/plugin-records.ts';
import type { MarketCategory } from '#shared/mcp/market.ts';
import { validateFolderName } from '#shared/skills/skill-records.ts';
import { normalizeIndustries } from '../skill-market/cache/market-cache.ts';
import { resolveMarketCategoryWire } from '../skill-hub/market-wire.ts';

const text = z.string().nullish();
const count = z.number().nullish();
const flag = z.boolean().nullish();

const skillComponentSchema = z.looseObject({
  id: text,
  name: text,
  name_cn: text,
  name_en: text,
  description: text,
  description_cn: text,
  description_en: text,
  folder_name: text,
  user_invocable: flag,
  argument_hint: text,
  argument_hint_zh: text,
  argument_hint_en: text,
});

/** A plugin as the market's services send it. */
export const marketPluginSchema = z.looseObject({
  plugin_id: z.string().min(1),
  plugin_name: text,
  folder_name: text,
  display_name: text,
  display_name_cn: text,
  description: text,
  description_cn: text,
  version: text,
  status: text,
  icon_url: text,
  category: z.unknown().optional(),
  author: text,
  skill_count: count,
  command_count: count,
  connector_count: count,
  content_updated_at: z.union([z.string(), z.number()]).nullish(),
  download_url: text,
  file_hash: text,
  visible_industries: z.array(z.string()).nullish(),
  readme_content: text,
  readme_content_cn: text,
  skills: z.array(skillComponentSchema).nullish().catch(undefined),
});

export type MarketSource = 'server' | 'local';

export interface CloudPlugin {
  marketPluginId: string;
  marketSource: MarketSource;
  folderName: string;
  /** The name that screens show. */
  name: string;
  nameCn?: string;
  /** The name in the manifest. */
  pluginName: string;
  description: string;
  descriptionCn?: string;
  version?: string;
  status?: string;
  author?: string;
  iconUrl?: string;
  category?: MarketCategory;
  /** The SHA-256 digest of the package. */
  fileHash?: string;
  contentUpdatedAt?: string;
  downloadUrl?: string;
  skillCount: number;
  commandCount: number;
  connectorCount: number;
  skills: MarketSkillComponent[];
  visibleIndustries?: string[];
}

export type MarketSkillComponent = ReturnType<typeof mapSkillComponent>;

export function mapSkillComponent(value: z.infer<typeof skillComponentSchema>) {
  const name = value.name || value.name_cn || value.id || '';
  return {
    name,
    nameCn: value.name_cn || undefined,
    nameEn: value.name_en || undefined,
    description: value.description || value.description_cn || '',
    descriptionZh: value.description_cn || undefined,
    descriptionEn: value.description_en || undefined,
    folderName: value.folder_name || value.name || value.id || name,
    userInvocable: value.user_invocable ?? undefined,
    argumentHint: value.argument_hint || undefined,
    argumentHintZh: value.argument_hint_zh || undefined,
    argumentHintEn: value.argument_hint_en || undefined,
  };
}

/** Converts a plugin of the market to the record that lists and installers use. */
export function apiResponseToCloudPlugin(raw: unknown): Omit<CloudPlugin, 'marketSource'> {
  const plugin = marketPluginSchema.parse(raw);
  const pluginName = plugin.plugin_name || plugin.plugin_id;
  const folderName = [plugin.folder_name, pluginName, plugin.plugin_id].find(
    (name) => name && validateFolderName(name),
  );
  return {
    marketPluginId: plugin.plugin_id,
    folderName: folderName ?? '',
    name: plugin.display_name || pluginName,
    nameCn: plugin.display_name_cn || undefined,
    pluginName,
    description: plugin.description ?? '',
    descriptionCn: plugin.description_cn || undefined,
    version: plugin.version || undefined,
    status: plugin.status || undefined,
    author: plugin.author || undefined,
    iconUrl: plugin.icon_url || undefined,
    category: resolveMarketCategoryWire(plugin.category) ?? undefined,
    fileHash: plugin.file_hash || undefined,
    contentUpdatedAt: plugin.content_updated_at?.toString() || undefined,
    downloadUrl: plugin.download_url || undefined,
    skillCount: plugin.skill_count ?? 0,
    commandCount: plugin.command_count ?? 0,
    connectorCount: plugin.connector_count ?? 0,
    skills: plugin.skills?.map(mapSkillComponent) ?? [],
    visibleIndustries: normalizeIndustries(plugin.visible_industries ?? undefined),
  };
}

export function withMarketSource(
  plugins: readonly Omit<CloudPlugin, 'marketSource'>[],
  marketSource: MarketSource,
): CloudPlugin[] {
  return plugins.map((plugin) => ({ ...plugin, marketSource }));
}

/** Returns whether the id names the plugin that a featured list has offered. */
export function matchesFeaturedExpertKitMarketId(
  { uuid, externalRef }: FeaturedMarketIds,
  pluginId: string,
): boolean {
  return pluginId === uuid || pluginId === externalRef;
}
