import {
  type LocalizedText,
  localizedTextFromLegacyFields,
} from '#shared/mcp/connector-bridge/localized-text.ts';
import type { BuiltinSkill, InstalledSkill, SkillHeader } from '#shared/skills/skill-records.ts';
import type { SkillDetailRoute } from './skill-detail-route.ts';

/** The install sources whose skills only the development platform's tool may change. */
const managedSources: ReadonlySet<string> = new Set(['jorl-kit', 'jorl', 'skill-square']);

export function isJorlManagedSkillInstallSource(source: string | undefined): boolean {
  return source !== undefined && managedSources.has(source);
}

type SkillSourceCategory = 'built-in' | 'enterprise' | 'local' | 'official' | 'third-party';

const sourceCategories = new Map<string, SkillSourceCategory>([
  ['official', 'official'],
  ['skill-square', 'official'],
  ['enterprise-market', 'enterprise'],
  ['private-market', 'enterprise'],
  ['local', 'local'],
  ['link', 'local'],
]);

type InstallOrigin = Pick<SkillHeader, 'installSource' | 'installMethod'>;

/** A skill that a colleague has shared counts as the user's own. */
function isOwn({ installSource, installMethod }: InstallOrigin): boolean {
  return !installSource || (installSource === 'enterprise-market' && installMethod === 'share');
}

/** Says from where the user has a skill. */
function resolveSkillBridgeSourceCategory(
  skill: InstallOrigin,
  isBuiltin: boolean,
): SkillSourceCategory {
  if (isBuiltin) return 'built-in';
  if (isOwn(skill)) return 'local';
  return sourceCategories.get(skill.installSource ?? '') ?? 'third-party';
}

/** Returns the name of a skill's source by which an organisation's pages tell sources apart. */
function resolveEnterpriseSkillBridgeSourceType(skill: InstallOrigin, isBuiltin: boolean): string {
  const { installSource = '' } = skill;
  if (isBuiltin) return 'BUILT_IN';
  if (isOwn(skill) || installSource === 'connector-market') return 'local';
  if (sourceCategories.get(installSource) === 'official') return 'official';
  return isJorlManagedSkillInstallSource(installSource) ? 'jorl-kit' : installSource;
}

/** Returns the folder name of the skill that a page names. Markets put their own name before a slash. */
export function resolveLocalSkillId(skillId: string): string {
  return skillId.trim().split('/').at(-1) ?? '';
}

export function normalizeSkillBridgeLanguage(language: string): 'zh' | 'en' {
  return language.toLowerCase().startsWith('zh') ? 'zh' : 'en';
}

/** A skill as market pages list it. */
export interface SkillBridgeItem {
  skillId: string;
  folderName: string;
  name: string;
  displayNameI18n?: LocalizedText;
  description: string;
  descriptionI18n?: LocalizedText;
  version?: string;
  enabled: boolean;
  isBuiltin: boolean;
  installSource?: string;
  marketSkillId?: string;
  iconUrl?: string;
  extension: { sourceCategory: SkillSourceCategory; sourceType: string };
}

export function mapInstalledSkillsToBridgeList(
  installed: readonly InstalledSkill[],
  builtin: readonly BuiltinSkill[],
) {
  const builtinNames = new Set(builtin.map(({ folderName }) => folderName));
  const installedSkills = installed.map((skill) => ({
    ...toItem(skill, builtinNames.has(skill.folderName)),
    enabled: !skill.disabled,
    marketSkillId: skill.marketSkillId,
  }));
  const recommendedSkills = builtin.map((skill) => toItem(skill, true));
  const userCount = installedSkills.filter(({ isBuiltin }) => !isBuiltin).length;
  return { installedSkills, recommendedSkills, userCount, builtinCount: builtin.length };
}

function toItem(
  skill: SkillHeader & { folderName: string; enabled?: boolean },
  isBuiltin: boolean,
): SkillBridgeItem {
  const { folderName, name, nameEn, nameZh, description, version, installSource } = skill;
  return {
    skillId: folderName,
    folderName,
    name,
    displayNameI18n: localizedTextFromLegacyFields(nameEn ?? name, nameZh),
    description,
    descriptionI18n: localizedTextFromLegacyFields(
      skill.descriptionEn ?? description,
      skill.descriptionZh,
    ),
    version,
    enabled: skill.enabled ?? !skill.disabled,
    isBuiltin,
    installSource,
    extension: {
      sourceCategory: resolveSkillBridgeSourceCategory(skill, isBuiltin),
      sourceType: resolveEnterpriseSkillBridgeSourceType(skill, isBuiltin),
    },
  };
}

/** The details of a skill as their sources return them. */
export interface SkillDetailRecord {
  name?: string;
  nameEn?: string;
  nameZh?: string;
  nameCn?: string;
  description?: string;
  descriptionEn?: string;
  descriptionZh?: string;
  markdown?: string;
  version?: string;
  tags?: readonly string[];
}

export interface SkillBridgeDetail {
  name: string;
  displayName: string;
  description: string;
  /** The instructions for the agent. */
  content: string;
  version: string;
  tags: string[];
  source: SkillDetailRoute['kind'];
}

/** Converts the details of a skill for a market page, in one language. */
export function toSkillBridgeDetail(
  source: SkillDetailRoute['kind'],
  detail: SkillDetailRecord | null | undefined,
  { language, technicalName = '' }: { language: 'zh' | 'en'; technicalName?: string },
): { ok: true; detail: SkillBridgeDetail } | { ok: false; error: 'DETAIL_UNAVAILABLE' } {
  const name = detail?.name || technicalName;
  if (!detail || !name) return { ok: false, error: 'DETAIL_UNAVAILABLE' };
  const { description = '', descriptionEn, descriptionZh, nameEn, nameZh, nameCn } = detail;
  const isChinese = language === 'zh';
  return {
    ok: true,
    detail: {
      name,
      displayName: (isChinese ? (nameZh ?? nameCn) : nameEn) || name,
      description: (isChinese ? descriptionZh : descriptionEn) || description,
      content: detail.markdown ?? '',
      version: detail.version ?? '',
      tags: [...(detail.tags ?? [])],
      source,
    },
  };
}

/** Says what a market page may offer. A value whose source has failed is absent. */
export interface SkillBridgeAccessPolicy {
  isPersonalVersion?: boolean;
  publicMarketVisible?: boolean;
  personalUploadEnabled?: boolean;
  teamSubmissionEnabled?: boolean;
  enterpriseEligible?: boolean;
}

export function toSkillBridgeAccessPolicy(known: SkillBridgeAccessPolicy): SkillBridgeAccessPolicy {
  return Object.fromEntries(Object.entries(known).filter(([, value]) => value !== undefined));
}
