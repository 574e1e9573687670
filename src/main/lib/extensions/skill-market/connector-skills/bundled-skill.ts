import { errorCode } from '#shared/errors.ts';
import { validateFolderName } from '#shared/skills/skill-records.ts';
import { parseSkillMd, skillDocumentPath, updateSkillMd } from '../../skills/skill-document.ts';
import { readFile } from 'node:fs/promises';

/** A skill that a connector's market definition lists. */
export interface ConnectorSkillItem {
  id: string;
  type: string;
  required?: boolean;
  skillConfig?: {
    skillId?: string;
    folderName?: string;
    downloadUrl?: string;
    version?: string;
    nameZh?: string;
    descriptionZh?: string;
  };
}

export interface BundledSkill {
  skillId: string;
  folderName: string;
  downloadUrl: string;
  version: string;
  nameZh?: string;
  descriptionZh?: string;
}

export interface BundleOwner {
  /** The connector's id in the market. */
  connectorId: string;
  serverId: string;
  /** Throws once the caller's identity has changed. */
  assertCurrentScope?: () => void;
}

export const connectorInstallSource = 'connector-market';

export function normalizeBundledSkill(
  { id, skillConfig = {} }: ConnectorSkillItem,
  { requireDownloadUrl = true } = {},
): BundledSkill {
  const { nameZh, descriptionZh } = skillConfig;
  const skillId = skillConfig.skillId?.trim() || id;
  const folderName = skillConfig.folderName?.trim() || skillId;
  const downloadUrl = skillConfig.downloadUrl?.trim() ?? '';
  const version = skillConfig.version?.trim() || '0.0.0';
  if (!validateFolderName(skillId)) throw new Error(`Invalid bundled skill id: ${skillId}`);
  if (!validateFolderName(folderName)) {
    throw new Error(`Invalid bundled skill folder name: ${folderName}`);
  }
  if (requireDownloadUrl && !downloadUrl) {
    throw new Error(`Missing bundled skill downloadUrl: ${skillId}`);
  }
  return {
    skillId,
    folderName,
    downloadUrl,
    version,
    nameZh: nameZh?.trim() || undefined,
    descriptionZh: descriptionZh?.trim() || undefined,
  };
}

/** Says whether the folder holds this connector's copy of the skill, and in the same version. */
export async function inspectExistingSkill(
  skillDir: string,
  connectorId: string,
  { skillId, version }: BundledSkill,
): Promise<{ exists: boolean; sameSource: boolean; sameVersion: boolean }> {
  let text: string;
  try {
    text = await readFile(skillDocumentPath(skillDir), 'utf8');
  } catch (error) {
    if (errorCode(error) !== 'ENOENT') throw error;
    return { exists: false, sameSource: false, sameVersion: false };
  }
  const { data, header } = parseSkillMd(text);
  return {
    exists: true,
    sameSource:
      data.install_source === connectorInstallSource &&
      data.connector_market_id === connectorId &&
      data.skill_id === skillId,
    sameVersion: header.version === version,
  };
}

/** Records in the skill's document which connector has brought it. */
export async function writeConnectorMetadata(
  skillDir: string,
  { connectorId, serverId, assertCurrentScope }: BundleOwner,
  { skillId, version, nameZh, descriptionZh }: BundledSkill,
): Promise<void> {
  assertCurrentScope?.();
  await updateSkillMd(skillDir, {
    install_source: connectorInstallSource,
    install_method: 'connector_bundle',
    connector_market_id: connectorId,
    connector_server_id: serverId,
    skill_id: skillId,
    version,
    enabled_at: Date.now(),
    ...(nameZh && { name_zh: nameZh }),
    ...(descriptionZh && { description_zh: descriptionZh }),
  });
}
