import { stat } from 'node:fs/promises';
import { assertLocalIdentityScope } from '#main/auth/identity/scope.ts';
import { skillLinksPath } from '#shared/extension-market/paths.ts';
import type { UploadCredentials } from '#shared/extension-market/market-wire.ts';
import type { SharedLink } from '#shared/extension-market/skill-records.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { SharedInstallResult, SkillConflict } from '#shared/skills/market-records.ts';
import { validateFolderName } from '#shared/skills/skill-records.ts';
import { CodedError } from '#shared/errors.ts';
import { assertSharedExtensionPackage } from '../../plugins/package/shared-package.ts';
import { skillFolderPath } from '../../skills/skill-directories.ts';
import { readNamedSkillMd, skillDocumentPath } from '../../skills/skill-document.ts';
import type { InstallResult, InstallServiceImpl } from '../install/install-service.ts';
import type { SkillApiClientImpl } from '../skill-api-client.ts';
import type { SkillInstallPreviews } from './install-previews.ts';
import { readShareVersion, type SkillInstallResolver } from './resolved-install.ts';
import { assertShareSize, assertShareTextSize, packageSkillToZip } from './skill-package.ts';

interface Deps {
  api: Pick<SkillApiClientImpl, 'createShare' | 'getSharedSkillDetail' | 'issueUploadCredentials'>;
  upload: (credentials: UploadCredentials, zip: Buffer, fileName: string) => Promise<void>;
  installer: Pick<InstallServiceImpl, 'install'>;
  resolver: SkillInstallResolver;
  previews: SkillInstallPreviews;
  captureScope: () => LocalIdentityScope | undefined;
  getUserRoot: () => string;
  /** Returns where the identity keeps an organisation's skill of that name, installed or not. */
  managedSkillPath: (folderName: string) => string;
  isBuiltinSkill: (folderName: string) => Promise<boolean>;
  isEnterpriseShareId: (shareId: string) => boolean;
  /** Returns the folder of an organisation's skill that the identity has, if there is one. */
  findOrganizationSkill: (folderName: string) => Promise<string | undefined>;
  log: CategoryLogger;
}

export interface SharedSkillDetail {
  shareId: string;
  skillName: string;
  folderName: string;
  description: string;
  author: string;
  skillVersion: string | null;
  sourceType: string;
  skillId: string;
  downloadUrl: string;
  fileSize: number;
  fileHash: string;
  sharerId: string;
  sharerName: string;
  createdAt: number;
  expiresAt: string | null;
  status: string;
}

/** Shares skills with other users and installs what they share. */
export class ShareServiceImpl {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async getSharedSkillDetail(shareId: string): Promise<SharedSkillDetail> {
    const detail = await this.#deps.api.getSharedSkillDetail(shareId);
    return {
      shareId: detail.share_id,
      skillName: detail.skill_name ?? '',
      folderName: detail.folder_name,
      description: detail.description ?? '',
      author: detail.author ?? '',
      skillVersion: readShareVersion(detail),
      sourceType: detail.source_type ?? '',
      skillId: detail.skill_id ?? '',
      downloadUrl: detail.download_url,
      fileSize: toNumber(detail.file_size),
      fileHash: detail.file_hash ?? '',
      sharerId: detail.sharer_id ?? '',
      sharerName: detail.sharer_name ?? '',
      createdAt: toNumber(detail.created_at),
      expiresAt: toIsoTime(detail.expires_at),
      status: detail.status ?? '',
    };
  }

  /** Installs what the user has seen in a preview. Never replaces or renames anything. */
  async installSharedSkill(
    shareId: string,
    options: { conflictResolution?: string; previewToken?: string; windowId?: number },
  ): Promise<SharedInstallResult> {
    const { conflictResolution, previewToken, windowId: webContentsId } = options;
    const assertCurrent = this.#captureIdentity();
    if (conflictResolution === 'overwrite') {
      throw new CodedError('SKILL_UNVERIFIED_REPLACEMENT_FORBIDDEN');
    }
    if (conflictResolution === 'rename') throw new CodedError('SKILL_PREVIEW_TARGET_CHANGED');
    const { context, targetFolderName } = await this.#deps.previews.consumeSharedInstallPreview({
      previewToken,
      webContentsId,
      shareId,
    });
    assertCurrent();
    const result = await this.#deps.installer.install(context.skill, context.downloadUrl, {
      context,
      targetFolderName,
      needsApproval: true,
      assertCommit: assertCurrent,
    });
    assertCurrent();
    return toSharedResult(result);
  }

  /** Installs a share without a preview. The page's own archive is never installed, only the share's package. */
  async installFromZipBase64(
    zipBase64: string,
    shareId: string,
    { skillId }: { skillId?: string } = {},
  ): Promise<SharedInstallResult> {
    const assertCurrent = this.#captureIdentity();
    assertShareTextSize(zipBase64);
    const context = await this.#deps.resolver.resolveSharedInstall(shareId, skillId);
    assertCurrent();
    const result = await this.#deps.installer.install(context.skill, context.downloadUrl, {
      context,
      needsApproval: true,
      assertCommit: assertCurrent,
    });
    assertCurrent();
    return { ...toSharedResult(result), name: context.skill.name };
  }

  async checkConflict(
    folderName: string,
    { shareId, marketSkillId }: { shareId?: string; marketSkillId?: string },
  ): Promise<SkillConflict> {
    const { isBuiltinSkill, isEnterpriseShareId, managedSkillPath, getUserRoot } = this.#deps;
    if (await isBuiltinSkill(folderName)) return { type: 'builtin_conflict' };
    const isEnterprise = shareId !== undefined && isEnterpriseShareId(shareId);
    const directory = isEnterprise
      ? managedSkillPath(folderName)
      : skillFolderPath(getUserRoot(), folderName);
    if (!(await isDirectory(directory))) return { type: 'no_conflict' };
    const document = await readNamedSkillMd(skillDocumentPath(directory)).catch(() => undefined);
    if (!document) return { type: 'different_source' };
    const { shareId: ownShareId, skillId, version: existingVersion } = document.header;
    const isSame =
      (shareId !== undefined && ownShareId === shareId) ||
      (marketSkillId !== undefined && skillId === marketSkillId);
    return { type: isSame ? 'same_source' : 'different_source', existingVersion };
  }

  async getSkillPackage(
    folderName: string,
  ): Promise<{ zipBase64: string; fileName: string; fileSize: number }> {
    const { zip, fileName } = await this.#pack(folderName);
    this.#deps.log.info('Skill package ready', { folderName, fileSize: zip.length });
    return { zipBase64: zip.toString('base64'), fileName, fileSize: zip.length };
  }

  /** Uploads an installed skill and returns the link with which others can install it. */
  async shareSkill(folderName: string): Promise<SharedLink> {
    const { api, upload } = this.#deps;
    const assertCurrent = this.#captureIdentity();
    if (await this.#deps.findOrganizationSkill(folderName)) {
      throw new CodedError('PLUGIN_MANAGED_BY_ORGANIZATION');
    }
    const { zip, fileName, skillId } = await this.#pack(folderName);
    const credentials = await api.issueUploadCredentials();
    assertCurrent();
    await upload(credentials, zip, fileName);
    assertCurrent();
    const share = await api.createShare(skillLinksPath, {
      upload_id: credentials.upload_id,
      folder_name: folderName,
      skill_id: skillId,
    });
    assertCurrent();
    this.#deps.log.info('Skill shared', { folderName, shareId: share.share_id });
    return {
      shareId: share.share_id,
      shareUrl: share.share_url,
      expiresAt: toIsoTime(share.expires_at),
    };
  }

  async #pack(folderName: string): Promise<{ zip: Buffer; fileName: string; skillId?: string }> {
    const { findOrganizationSkill, getUserRoot } = this.#deps;
    if (!validateFolderName(folderName)) throw new Error(`Invalid folder name: ${folderName}`);
    const assertCurrent = this.#captureIdentity();
    const organizationSkill = await findOrganizationSkill(folderName);
    const directory = organizationSkill ?? skillFolderPath(getUserRoot(), folderName);
    if (!(await isDirectory(directory))) throw new Error(`Skill not found: ${folderName}`);
    if (!organizationSkill) await assertSharedExtensionPackage(directory, 'skills');
    const document = await readNamedSkillMd(skillDocumentPath(directory));
    const zip = await packageSkillToZip(directory, folderName);
    assertCurrent();
    assertShareSize(zip.length);
    return { zip, fileName: `${folderName}.zip`, skillId: document?.header.skillId };
  }

  /** Returns a function that throws once the identity has changed. */
  #captureIdentity(): () => void {
    const scope = this.#deps.captureScope();
    return () => {
      if (scope) assertLocalIdentityScope(scope);
    };
  }
}

function toSharedResult(result: InstallResult): SharedInstallResult {
  if (!result.success) throw result.error;
  return { success: true, folderName: result.skillId, version: result.version };
}

export function toIsoTime(value: string | number | null | undefined): string | null {
  const time = toNumber(value);
  return time > 0 && !Number.isNaN(new Date(time).getTime()) ? new Date(time).toISOString() : null;
}

function toNumber(value: string | number | null | undefined): number {
  const number = Number(value ?? 0);
  return Number.isFinite(number) ? number : 0;
}

async function isDirectory(directory: string): Promise<boolean> {
  return (await stat(directory).catch(() => undefined))?.isDirectory() ?? false;
}
