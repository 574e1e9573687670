import { marketPrefix } from '#shared/extension-market/paths.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import { serviceOrigins } from '#shared/profile/origins.ts';
import type { HubCategory } from '#shared/skill-hub/connector-records.ts';
import type { HubItem } from '../skill-hub/hub-catalog.ts';
import {
  type PackageFiles,
  readFrontmatter,
  readPluginManifest,
  readText,
} from './package-files.ts';
import type { MarketPackage } from './package-store.ts';

export const categories: HubCategory[] = [
  { code: 'writing', display_name_i18n: { en: 'Writing', zh: '写作' } },
  { code: 'meetings', display_name_i18n: { en: 'Meetings', zh: '会议' } },
  { code: 'data', display_name_i18n: { en: 'Data', zh: '数据' } },
  { code: 'planning', display_name_i18n: { en: 'Planning', zh: '计划' } },
  { code: 'other', display_name_i18n: { en: 'Other', zh: '其他' } },
];

/** Describes a skill by what its document says. */
export function toSkillItem(skill: MarketPackage): HubItem {
  const data = readFrontmatter(readText(skill.files, 'SKILL.md'));
  return {
    ...describe(skill, data),
    name: text(data.name) ?? skill.id,
    name_cn: text(data.name_zh),
    description_cn: text(data.description_zh),
    author: text(data.author),
    tags: Array.isArray(data.tags) ? data.tags : [],
  };
}

/** Describes a plugin by its manifest and its content. */
export function toPluginItem(plugin: MarketPackage): HubItem {
  const { files } = plugin;
  const manifest = readPluginManifest(files);
  const { author, keywords } = manifest;
  const skills = describeDocuments(files, /^skills\/([^/]+)\/SKILL\.md$/);
  const commands = describeDocuments(files, /^commands\/([^/]+)\.md$/);
  const mcp = parseJson(readText(files, '.mcp.json') ?? '');
  const servers = isRecord(mcp) && isRecord(mcp.mcpServers) ? Object.keys(mcp.mcpServers) : [];
  return {
    ...describe(plugin, manifest),
    name: text(manifest.name) ?? plugin.id,
    display_name: text(manifest.displayName),
    display_name_cn: text(manifest.displayNameCn),
    description_cn: text(manifest.description_zh),
    author: isRecord(author) ? text(author.name) : text(author),
    tags: Array.isArray(keywords) ? keywords : [],
    folder_name: plugin.id,
    skill_count: skills.length,
    command_count: commands.length,
    connector_count: servers.length,
    readme_content: readText(files, 'README_EN.md'),
    readme_content_cn: readText(files, 'README.md'),
    skills,
    commands,
    connectors: servers.map((id) => ({ id, name: id })),
  };
}

function describe(one: MarketPackage, data: Record<string, unknown>) {
  const category = categories.find(({ code }) => code === data.category);
  return {
    id: one.id,
    description: text(data.description) ?? '',
    version: text(data.version) ?? '1.0.0',
    category: category ?? categories.at(-1),
    status: 'active',
    visibility: 'public',
    // No industry is left out. Without this answer, the application would ask again for every list.
    visible_industries: [],
    download_url: `${serviceOrigins.api}${marketPrefix}/packages/${one.kind}/${encodeURIComponent(one.id)}/${one.sha256}.zip`,
    file_hash: one.sha256,
    file_size: one.zip.length,
    content_updated_at: Math.round(one.modifiedAt),
  };
}

function describeDocuments(files: PackageFiles, pattern: RegExp): object[] {
  return Array.from(files.keys()).flatMap((name) => {
    const [, id] = pattern.exec(name) ?? [];
    if (id === undefined) return [];
    const data = readFrontmatter(readText(files, name));
    return [
      {
        id,
        folder_name: id,
        name: text(data.name) ?? id,
        name_cn: text(data.name_zh),
        description: text(data.description),
        description_cn: text(data.description_zh),
        argument_hint: text(data['argument-hint']),
      },
    ];
  });
}

function text(value: unknown): string | undefined {
  return typeof value === 'string' && value.trim() !== '' ? value.trim() : undefined;
}
