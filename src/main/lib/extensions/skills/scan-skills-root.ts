import { lstatSync } from 'node:fs';
import { opendir } from 'node:fs/promises';
import { errorCode, errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { InstalledSkill, SkillHeader } from '#shared/skills/skill-records.ts';
import { listSkillFolderNames, skillFolderPath } from './skill-directories.ts';
import { parseSkillMdStrict, readNamedSkillMd, skillDocumentPath } from './skill-document.ts';

type ScannedSkill = Omit<InstalledSkill, 'source'>;

export interface SkillScanOptions {
  /** Throws if a root or skill exists but cannot be read, instead of leaving it out. */
  requireCompleteRead?: boolean;
  /** Scans that share this cache read each root once and see the same skills. */
  resourceReadContext?: Map<string, Promise<ScannedSkill[]>>;
}

/** Keeps the skills of unchanged documents, so that a scan of many skills parses only what is new. */
export type ParsedSkills = Map<string, { stamp: string; skill: ScannedSkill | undefined }>;

interface Options extends SkillScanOptions {
  parsed?: ParsedSkills;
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
  { requireCompleteRead, parsed = new Map(), assertFileAccess, log }: Options,
  isManaged: boolean,
): Promise<ScannedSkill[]> {
  if (requireCompleteRead) await assertReadableOrMissing(root);
  const read = async (folderName: string): Promise<ScannedSkill[]> => {
    const directory = skillFolderPath(root, folderName);
    try {
      const file = skillDocumentPath(directory);
      // What is really in a folder belongs to the folder's owner. Only a link can lead to somebody else.
      if (!isManaged && lstatSync(directory).isSymbolicLink()) assertFileAccess?.(file);
      // One synchronous call takes microseconds, and hundreds of asynchronous ones would delay the turn.
      const { ino, size, mtimeNs, ctimeNs } = lstatSync(file, { bigint: true });
      const stamp = `${ino} ${size} ${mtimeNs} ${ctimeNs}`;
      let known = parsed.get(file);
      if (known?.stamp !== stamp) {
        const header = (await readNamedSkillMd(file, parseSkillMdStrict))?.header;
        known = { stamp, skill: header && toScannedSkill(header, folderName, directory) };
        parsed.set(file, known);
      }
      if (!known.skill) return [];
      return [{ ...known.skill }];
    } catch (error) {
      if (requireCompleteRead && errorCode(error) !== 'ENOENT') throw error;
      log.warn('Skipping unreadable skill', { directory, error: errorMessage(error) });
      return [];
    }
  };
  const folderNames = await listSkillFolderNames(root);
  return (await Promise.all(folderNames.map(read))).flat();
}

function toScannedSkill(header: SkillHeader, folderName: string, directory: string): ScannedSkill {
  return { ...header, folderName, path: directory, marketSkillId: header.skillId };
}

async function assertReadableOrMissing(root: string): Promise<void> {
  try {
    await (await opendir(root)).close();
  } catch (error) {
    if (errorCode(error) !== 'ENOENT') throw error;
  }
}
