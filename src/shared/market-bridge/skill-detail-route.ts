import { isRecord, toTrimmedText } from '#shared/json.ts';
import { validateFolderName } from '#shared/skills/skill-records.ts';

export interface PluginSkillReference {
  pluginFolderName: string;
  skillFolderName: string;
}

/** Says where the details of a skill are. */
export type SkillDetailRoute =
  | { kind: 'local'; folderName: string; localSource?: 'builtin' | 'user' }
  | { kind: 'market'; marketSkillId: string }
  | { kind: 'enterprise'; enterpriseItem: Record<string, unknown> }
  | {
      kind: 'plugin';
      pluginSkill: PluginSkillReference;
      enterpriseItem?: Record<string, unknown>;
    };

export type SkillDetailRouteResult =
  | { ok: true; route: SkillDetailRoute }
  | { ok: false; error: 'INVALID_PARAMS' };

const invalid: SkillDetailRouteResult = { ok: false, error: 'INVALID_PARAMS' };

/** Reads which skill a page asks about. It must name exactly one. */
export function resolveSkillDetailRoute(params: unknown): SkillDetailRouteResult {
  const given = isRecord(params) ? params : {};
  const [skillId, folderName] = [toTrimmedText(given.skillId), toTrimmedText(given.folderName)];
  if (skillId && folderName) return invalid;
  const localName = skillId || folderName;
  const marketSkillId = toTrimmedText(given.marketSkillId);
  const enterpriseItem = isRecord(given.enterpriseItem) ? given.enterpriseItem : undefined;
  const pluginSkill = readPluginSkill(given.pluginSkill);
  const isPluginOfMarket = enterpriseItem !== undefined && pluginSkill !== undefined;
  const targets = [localName, marketSkillId, enterpriseItem, pluginSkill].filter(Boolean).length;
  if (targets !== (isPluginOfMarket ? 2 : 1)) return invalid;

  if (pluginSkill) {
    return {
      ok: true,
      route: { kind: 'plugin', pluginSkill, ...(enterpriseItem && { enterpriseItem }) },
    };
  }
  if (marketSkillId) return { ok: true, route: { kind: 'market', marketSkillId } };
  if (enterpriseItem) return { ok: true, route: { kind: 'enterprise', enterpriseItem } };
  const { localSource } = given;
  const route: SkillDetailRoute = { kind: 'local', folderName: localName };
  if (localSource === 'builtin' || localSource === 'user') route.localSource = localSource;
  return { ok: true, route };
}

function readPluginSkill(value: unknown): PluginSkillReference | undefined {
  if (!isRecord(value)) return undefined;
  const pluginFolderName = toTrimmedText(value.pluginFolderName);
  const skillFolderName = toTrimmedText(value.skillFolderName);
  return validateFolderName(pluginFolderName) && validateFolderName(skillFolderName)
    ? { pluginFolderName, skillFolderName }
    : undefined;
}
