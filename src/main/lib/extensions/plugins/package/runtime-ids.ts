import { sha256Hex } from '#main/lib/system/digest.ts';

const maxRuntimeNameLength = 64;
const digestLength = 12;

export interface PluginRuntimeIdentity {
  /** Says which root holds the plugin; "enterprise" is the organisation's. */
  source: 'market' | 'custom' | 'enterprise';
  /** The folder name stands in for a missing package name. */
  packageName?: string;
  folderName: string;
}

/** Returns the id under which messages and engines refer to a plugin. Ids never contain white space. */
export function createRuntimePluginId({
  source,
  folderName,
  packageName = folderName,
}: PluginRuntimeIdentity): string {
  return `plugin:${source}:${encodeURIComponent(packageName)}:${encodeURIComponent(folderName)}`;
}

export function createRuntimeSkillId(pluginId: string, skillFolderName: string): string {
  return `${pluginId}/skill/${encodeURIComponent(skillFolderName)}`;
}

export function createRuntimeCommandId(pluginId: string, fileName: string): string {
  return `${pluginId}/command/${encodeURIComponent(fileName)}`;
}

/** Returns what the user types after the slash, for example "sales-kit:follow-up". */
export function createCommandRouteName(packageName: string, fileName: string): string {
  return `${toRoutePart(packageName)}:${toRoutePart(fileName.replace(/\.md$/, ''))}`;
}

/**
 * Returns the name by which engines load a plugin's skill, made of lowercase letters, digits and hyphens. A name
 * that loses characters gets a digest of the id, so that different skills keep different names.
 */
export function createRuntimeSkillName(skillId: string): string {
  const parts = skillId.split(/[:/]/).map(decodeURIComponent);
  const name = [parts.at(-3), parts.at(-1)].filter(Boolean).join('-');
  const slug = name
    .toLowerCase()
    .replaceAll(/[^a-z0-9]+/g, '-')
    .replaceAll(/^-|-$/g, '');
  if (slug === name && slug.length <= maxRuntimeNameLength) return slug;
  const readable = slug.slice(0, maxRuntimeNameLength - digestLength - 1);
  return [readable, sha256Hex(skillId).slice(0, digestLength)].filter(Boolean).join('-');
}

function toRoutePart(name: string): string {
  return name.replaceAll(/[^\p{L}\p{Nd}_.-]+/gu, '-');
}
