import type { MarketCategory } from '#shared/mcp/market.ts';
import { isRecord } from '#shared/json.ts';
import { type HubSkill, hubSkillSchema, toDesktopSkill } from '../skill-hub/desktop-records.ts';
import { resolveMarketCategoryWire } from '../skill-hub/market-wire.ts';

/** One skill of the public market. */
export interface MarketSkillRecord {
  /** The market's id of the skill, and the folder that it is installed into. */
  id: string;
  marketSkillId?: string;
  /** The same skill's id in the newer catalogue of resources. */
  marketResourceId?: string;
  /** The same skill's id in an older catalogue. */
  legacySkillId?: string;
  /** The name by which agents load the skill. */
  name: string;
  nameCn?: string;
  description: string;
  descriptionCn: string;
  version: string;
  author?: string;
  category?: MarketCategory;
  /** The industries that show the skill. Undefined if the market did not say. */
  visibleIndustries?: string[];
  folderName?: string;
  downloadUrl: string;
  /** The SHA-256 digest of the package. */
  fileHash?: string;
  iconUrl: string;
  tags: string[];
  installCount?: number;
}

export function toMarketSkill(value: unknown): MarketSkillRecord {
  const item: HubSkill = hubSkillSchema.parse(value);
  const skill = toDesktopSkill(item);
  const hasIndustries = isRecord(value) && value.visible_industries !== undefined;
  return {
    id: skill.id,
    marketSkillId: skill.id,
    marketResourceId: skill.id,
    legacySkillId: skill.external_ref ?? undefined,
    name: skill.skill_name,
    nameCn: skill.skill_name_cn || undefined,
    description: skill.description ?? '',
    descriptionCn: skill.description_cn,
    version: skill.version,
    author: skill.author_name || skill.author || undefined,
    category: resolveMarketCategoryWire(item.category) ?? undefined,
    visibleIndustries: hasIndustries ? skill.visible_industries : undefined,
    downloadUrl: skill.download_url,
    fileHash: typeof item.file_hash === 'string' ? item.file_hash : undefined,
    iconUrl: skill.icon_url,
    tags: skill.tags,
    installCount: skill.install_count ?? undefined,
  };
}
