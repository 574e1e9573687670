import { opendir } from 'node:fs/promises';
import { errorCode, errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { InstalledSkill } from '#shared/skills/skill-records.ts';
import { listSkillFolderNames, skillFolderPath } from './skill-directories.ts';
import { parseSkillMdStrict, readNamedSkillMd, skillDocumentPath } from './skill-document.ts';

type ScannedSkill = Omit<InstalledSkill, 'source'>;

export interface SkillScanOptions {
  /** Throws if a root or skill exists but cannot be read, instead of leaving it out. */
  requireCompleteRead?: boolean;
  /** Scans that share this cache read each root once and see the same skills. */
  resourceReadContext?: Map<string, Promise<ScannedSkill[]>>;
}

interface Options extends SkillScanOptions {
  /** Reads the user's switch of the WeCom CLI connector, which also controls the connector's skill. */
  isWecomConnectorEnabled?: () => Promise<boolean>;
  /** Throws for a personal skill's document that belongs to another identity. */
  assertFileAccess?: (file: string) => void;
  log: CategoryLogger;
}

/** Returns the valid skills of one root, sorted by folder name. */
export function scanSkillsRoot(
  root: string,
  options: Options,
  isManaged = false,
): Promise<ScannedSkill[]> {
  const { requireCompleteRead, resourceReadContext: cache } = options;
  const kind = isManaged ? 'runtime-managed-skills' : 'runtime-personal-skills';
  const key = `${kind}:${requireCompleteRead ? 'complete' : 'tolerant'}:${root}`;
  const skills = cache?.get(key) ?? readRoot(root, options, isManaged);
  cache?.set(key, skills);
  return skills;
}

async function readRoot(
  root: string,
  { requireCompleteRead, isWecomConnectorEnabled, assertFileAccess, log }: Options,
  isManaged: boolean,
): Promise<ScannedSkill[]> {
  if (requireCompleteRead) await assertReadableOrMissing(root);
  const read = async (folderName: string): Promise<ScannedSkill[]> => {
    const directory = skillFolderPath(root, folderName);
    try {
      const file = skillDocumentPath(directory);
      if (!isManaged) assertFileAccess?.(file);
      const document = await readNamedSkillMd(file, parseSkillMdStrict);
      if (!document) return [];
      const skill = { ...document.header, folderName, path: directory };
      if (isManaged && isWecomConnectorEnabled && isWecomSkill(skill)) {
        skill.disabled = !(await isWecomConnectorEnabled());
      }
      return [skill];
    } catch (error) {
      if (requireCompleteRead && errorCode(error) !== 'ENOENT') throw error;
      log.warn('Skipping unreadable skill', { directory, error: errorMessage(error) });
      return [];
    }
  };
  const folderNames = await listSkillFolderNames(root);
  return (await Promise.all(folderNames.map(read))).flat();
}

function isWecomSkill({ folderName, installSource }: ScannedSkill): boolean {
  return folderName === 'wecom-unified' && installSource === 'nuvikwork-wecom-cli-connector';
}

async function assertReadableOrMissing(root: string): Promise<void> {
  try {
    await (await opendir(root)).close();
  } catch (error) {
    if (errorCode(error) !== 'ENOENT') throw error;
  }
}
