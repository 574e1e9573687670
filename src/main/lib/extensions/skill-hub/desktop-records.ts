import * as z from 'zod';
import { resolveMarketCategoryWire } from './market-wire.ts';

const text = z.string().nullish();
const count = z.number().nullish();
const list = z.array(z.unknown()).nullish();
/** The hub sends times as ISO text, or as seconds or milliseconds since the epoch. */
const time = z.union([z.string(), z.number()]).nullish();

/** A plugin (expert kit) as the hub sends it. */
export const hubPluginSchema = z.looseObject({
  id: z.string().min(1),
  name: z.string(),
  description: text,
  version: text,
  display_name: text,
  display_name_cn: text,
  description_cn: text,
  status: text,
  icon_url: text,
  category: z.unknown().optional(),
  tags: list,
  author: text,
  install_count: count,
  skill_count: count,
  command_count: count,
  connector_count: count,
  created_at: time,
  modified_at: time,
  content_updated_at: time,
  download_url: text,
  file_hash: text,
  file_size: count,
  github_repo: text,
  github_path: text,
  visibility: text,
  clients: list,
  readme_content: text,
  readme_content_cn: text,
  skills: list,
  commands: list,
  connectors: list,
});

export const hubSkillSchema = z.looseObject({
  id: z.string().min(1),
  external_ref: text,
  name: z.string(),
  name_cn: text,
  description: text,
  description_cn: text,
  version: text,
  author: text,
  author_name: text,
  tags: list,
  category: z.unknown().optional(),
  icon_url: text,
  install_count: count,
  visibility: text,
  visible_industries: z.unknown().optional(),
  location: text,
  source_type: text,
  github_repo: text,
  github_path: text,
  download_url: text,
  status: text,
  created_at: time,
  modified_at: time,
  content_updated_at: time,
});

export type HubPlugin = z.infer<typeof hubPluginSchema>;
export type HubSkill = z.infer<typeof hubSkillSchema>;

/** Converts a plugin of the hub to the record that the market's screens and installers use. */
export function toDesktop(item: HubPlugin) {
  return {
    ecosystem_resource_id: item.id,
    plugin_id: item.id,
    plugin_name: item.name,
    description: item.description,
    version: item.version ?? '',
    display_name: item.display_name,
    display_name_cn: item.display_name_cn,
    description_cn: item.description_cn,
    status: item.status,
    icon_url: item.icon_url,
    category: item.category ?? undefined,
    tags: pickTexts(item.tags),
    author: item.author ?? undefined,
    install_count: item.install_count,
    skill_count: item.skill_count,
    command_count: item.command_count,
    connector_count: item.connector_count,
    created_at: item.created_at,
    updated_at: item.modified_at,
    content_updated_at: item.content_updated_at,
    download_url: item.download_url,
    file_hash: item.file_hash,
    file_size: item.file_size,
    github_repo: item.github_repo,
    github_path: item.github_path,
    visibility: item.visibility,
    clients: item.clients ?? undefined,
    readme_content: item.readme_content,
    readme_content_cn: item.readme_content_cn,
    skills: item.skills ?? undefined,
    commands: item.commands ?? undefined,
    connectors: item.connectors ?? undefined,
  };
}

/** Converts a skill of the hub to the record that the market's screens and installers use. */
export function toDesktopSkill(item: HubSkill) {
  const categoryCode = resolveMarketCategoryWire(item.category)?.code;
  const contentUpdatedAt = toMilliseconds(item.content_updated_at);
  return {
    id: item.id,
    skill_id: item.id,
    external_ref: item.external_ref,
    skill_name: item.name,
    skill_name_cn: item.name_cn ?? '',
    description: item.description,
    description_cn: item.description_cn ?? '',
    version: item.version ?? '',
    author: item.author ?? '',
    author_name: item.author_name ?? '',
    tags: pickTexts(item.tags),
    category: categoryCode ?? '',
    category_v2: categoryCode || undefined,
    icon_url: item.icon_url ?? '',
    install_count: item.install_count,
    visibility: item.visibility ?? 'public',
    visible_industries: normalizeIndustries(item.visible_industries),
    location: item.location ?? '',
    source_type: item.source_type ?? '',
    github_repo: item.github_repo ?? '',
    github_path: item.github_path ?? '',
    download_url: item.download_url ?? '',
    status: item.status,
    created_at: toMilliseconds(item.created_at) ?? 0,
    updated_at: toMilliseconds(item.modified_at) ?? contentUpdatedAt ?? 0,
    content_updated_at: contentUpdatedAt,
  };
}

/** Returns the codes of the industries that may see a resource, each once. None means all of them. */
function normalizeIndustries(value: unknown): string[] {
  const codes = typeof value === 'string' ? value.split(',') : Array.isArray(value) ? value : [];
  return Array.from(
    new Set(codes.flatMap((code) => (typeof code === 'string' && code.trim()) || [])),
  );
}

function pickTexts(values: readonly unknown[] | null | undefined): string[] {
  return (values ?? []).filter((value) => typeof value === 'string');
}

function toMilliseconds(value: string | number | null | undefined): number | undefined {
  if (value === null || value === undefined || value === '') return undefined;
  const number = Number(value);
  // Times in seconds stay below this until the year 5138.
  const milliseconds = Number.isNaN(number)
    ? Date.parse(String(value))
    : number < 100_000_000_000
      ? number * 1000
      : number;
  return Number.isNaN(milliseconds) ? undefined : milliseconds;
}
