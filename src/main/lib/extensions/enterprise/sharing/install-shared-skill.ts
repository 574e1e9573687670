import { stat } from 'node:fs/promises';
import { CodedError } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { SharedInstallResult } from '#shared/skills/market-records.ts';
import type { IdentityExtensionStore } from '../../identity-extensions/identity-extension-store.ts';
import { writeShareSourceToFrontmatter } from '../../skill-market/install/provenance.ts';
import { readNamedSkillMd, skillDocumentPath } from '../../skills/skill-document.ts';
import type { EnterprisePackages } from '../install/enterprise-packages.ts';
import { enterpriseFolderName } from '../install/package-records.ts';
import type { ShareGrant, ShareInstallRequest } from '../../skill-market/sharing/share-grants.ts';

interface Deps {
  store: Pick<IdentityExtensionStore, 'packagePath'>;
  packages: Pick<EnterprisePackages, 'installSkill'>;
  requireScope: () => LocalIdentityScope;
  organizationId: () => string | undefined;
  /** Throws if the organisation manages the folder itself. */
  assertReplaceable: (type: 'skills', folderName: string) => void;
}

const maxCopies = 100;

/** Installs a skill that a colleague has shared. Another skill is only replaced if the user has agreed. */
export async function installSharedSkillPackage(
  { shareId, conflictResolution, targetFolderName }: ShareInstallRequest,
  { conflict }: Pick<ShareGrant, 'conflict'>,
  bytes: Buffer,
  { store, packages, requireScope, organizationId, assertReplaceable }: Deps,
): Promise<SharedInstallResult> {
  const scope = requireScope();
  const findInstalled = async (folderName: string) => {
    const directory = store.packagePath(scope, 'skills', folderName);
    const found = await stat(directory).catch(() => undefined);
    if (!found) return undefined;
    const document = await readNamedSkillMd(skillDocumentPath(directory)).catch(() => undefined);
    return { shareId: document?.header.shareId };
  };
  const chooseFolder = async (name: string): Promise<string> => {
    const wanted = enterpriseFolderName(targetFolderName ?? name);
    const installed = await findInstalled(wanted);
    if (!installed) return wanted;
    if (conflictResolution === 'rename') {
      for (let copy = 2; copy <= maxCopies; copy += 1) {
        const folderName = `${wanted}-${copy}`;
        if (!(await findInstalled(folderName))) return folderName;
      }
    }
    assertReplaceable('skills', wanted);
    const mayReplace =
      conflictResolution === 'overwrite' ||
      conflict === 'different_source' ||
      installed.shareId === shareId;
    if (!mayReplace) throw new CodedError('SKILL_TARGET_EXISTS');
    return wanted;
  };
  const installedAt = new Date().toISOString();
  const { name, folderName } = await packages.installSkill(bytes, {
    scope,
    folderName: chooseFolder,
    origin: { id: shareId, organizationId: organizationId(), installedAt },
    prepareTarget: (directory) => writeShareSourceToFrontmatter(directory, shareId),
  });
  const directory = store.packagePath(scope, 'skills', folderName);
  const document = await readNamedSkillMd(skillDocumentPath(directory));
  return { success: true, folderName, name, version: document?.header.version ?? '' };
}
