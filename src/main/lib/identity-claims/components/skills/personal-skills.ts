import { readFile } from 'node:fs/promises';
import path from 'node:path';
import type Database from 'better-sqlite3';
import {
  getBuiltinSkillsSourceDirs,
  listBuiltinSkillFolderEntries,
} from '#main/lib/extensions/skills/builtin-sources.ts';
import { listSkillFolderNames } from '#main/lib/extensions/skills/skill-directories.ts';
import { skillDocumentPath } from '#main/lib/extensions/skills/skill-document.ts';
import { connectorInstallSource } from '#main/lib/extensions/skill-market/connector-skills/bundled-skill.ts';
import { PathManager } from '#main/lib/data/paths/path-manager.ts';
import { applicationDirectory } from '#main/lib/system/application-directory.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { errorCode } from '#shared/errors.ts';
import type { IdentityClaim, OpenClaimComponent } from '../component.ts';
import { openOptionalFolders } from '../folders/claimed-folder.ts';
import { sharedWorkspaces } from '../workspaces/chat-directories.ts';
import { readSkillMetadata, SkillMetadataError } from './skill-metadata.ts';

const log = createCategoryLogger('Claims');

/** Copies the skills that the user has written or installed. */
export const openPersonalSkills: OpenClaimComponent = async (claim) => {
  const source = PathManager.sharedSdkResourceDirectory(claim.source.roots.sdkRoot, 'skills');
  const target = claim.directory('skills');
  const isManaged = await createManagedTest(claim);
  const places = [];
  for (const folderName of await listSkillFolderNames(source)) {
    claim.assertCurrent();
    if (!(await isPersonalSkill(path.join(source, folderName), isManaged))) continue;
    places.push({
      sourceKey: `skills/${folderName}`,
      source: path.join(source, folderName),
      target: path.join(target, folderName),
    });
  }
  // A skill may contain links to files of a task, which come along too.
  const workspaces = Array.from(claim.chatIds, (chatId) => ({
    source: path.join(sharedWorkspaces(claim.source.roots.sdkRoot), chatId),
    target: path.join(claim.directory('workspace'), chatId),
  }));
  return openOptionalFolders(claim, 'settings', places, [...places, ...workspaces]);
};

type Metadata = Readonly<Record<string, unknown>>;

/** Returns whether a folder holds a skill of the user's own, and not one that comes with something else. */
export async function isPersonalSkill(
  directory: string,
  isManaged: (folderName: string, metadata: Metadata) => boolean,
): Promise<boolean> {
  const folderName = path.basename(directory);
  try {
    const text = await readFile(skillDocumentPath(directory), 'utf8');
    const metadata = readSkillMetadata(text, folderName);
    const isDelivered =
      metadata.install_source === 'enterprise-market' ||
      Object.keys(metadata).some((key) => key.startsWith('enterprise_'));
    return !isDelivered && !isManaged(folderName, metadata);
  } catch (error) {
    if (error instanceof SkillMetadataError) {
      log.warn('Skipping a skill whose metadata is invalid', error.failure);
    } else if (errorCode(error) !== 'ENOENT') {
      log.warn('Skipping a skill that cannot be read', { folderName, code: errorCode(error) });
    }
    return false;
  }
}

/** Recognises the skills that come with the application, a connector or an organisation. */
async function createManagedTest({ source }: IdentityClaim) {
  const sources = getBuiltinSkillsSourceDirs(applicationDirectory());
  const shipped = await listBuiltinSkillFolderEntries(sources, log);
  const builtins = new Set(shipped.map(({ folderName }) => folderName));
  const delivered = new Set(listDeliveredSkills(source.database));
  return (folderName: string, { install_source: origin }: Metadata): boolean =>
    delivered.has(folderName) ||
    origin === connectorInstallSource ||
    (builtins.has(folderName) && (origin ?? 'builtin') === 'builtin');
}

function listDeliveredSkills(database: Database.Database): unknown[] {
  const hasTable = database.prepare(
    `SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = 'managed_resources'`,
  );
  if (!hasTable.get()) return [];
  const select = `SELECT folder_name FROM managed_resources WHERE resource_type = 'skill'`;
  return database.prepare(select).pluck().all();
}
