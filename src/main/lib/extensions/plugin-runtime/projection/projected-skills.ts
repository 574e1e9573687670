import { mkdir } from 'node:fs/promises';
import path from 'node:path';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { errorCode } from '#shared/errors.ts';
import { readSkillText, skillDocumentPath } from '../../skills/skill-document.ts';
import { renameDocument } from '../staging/staging-policy.ts';

const readablePrefixLength = 51;
const digestLength = 12;

interface ReserveInput {
  requestedRuntimeName: string;
  skillId: string;
  /** Gets every name that this call finds to be taken, and the one that it takes. */
  occupiedRuntimeNames: Set<string>;
  temporarySkillsDir: string;
}

/** Creates the directory of a skill under the requested name, or under a name of its own if that is taken. */
export async function reserveProjectedSkillDirectory({
  requestedRuntimeName,
  skillId,
  occupiedRuntimeNames,
  temporarySkillsDir,
}: ReserveInput): Promise<{ runtimeName: string; targetSkillDir: string }> {
  const digest = sha256Hex(skillId).slice(0, digestLength);
  const fallback = `${requestedRuntimeName.slice(0, readablePrefixLength)}-${digest}`;
  for (const runtimeName of [requestedRuntimeName, fallback]) {
    if (occupiedRuntimeNames.has(runtimeName)) continue;
    const targetSkillDir = path.join(temporarySkillsDir, runtimeName);
    try {
      await mkdir(targetSkillDir, { mode: 0o700 });
      occupiedRuntimeNames.add(runtimeName);
      return { runtimeName, targetSkillDir };
    } catch (error) {
      if (errorCode(error) !== 'EEXIST') throw error;
      occupiedRuntimeNames.add(runtimeName);
    }
  }
  throw new Error(`Plugin Runtime Skill name collision cannot be resolved: ${skillId}`);
}

/** Gives the skill in the directory another name, and keeps the rest of its document. */
export async function rewriteProjectedSkillName(
  skillDir: string,
  runtimeName: string,
): Promise<void> {
  const file = skillDocumentPath(skillDir);
  await writeFileAtomic(file, renameDocument(await readSkillText(file), runtimeName));
}
