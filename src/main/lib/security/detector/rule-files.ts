import { mkdir, readdir, rm } from 'node:fs/promises';
import path from 'node:path';
import { createFileAtomic } from '#main/lib/system/atomic-file.ts';
import { errorCode } from '#shared/errors.ts';
import type { RuleCandidate } from './rule-candidate.ts';

/** Writes the rule file and returns its path. The name fixes the content, so an existing file is reused. */
export async function materializeSensitiveRuleFile(
  candidate: RuleCandidate,
  directory: string,
): Promise<string> {
  const file = path.join(directory, `rules-${candidate.detectorHash}.json`);
  await mkdir(directory, { recursive: true, mode: 0o700 });
  try {
    await createFileAtomic(file, candidate.text, { mode: 0o600 });
  } catch (error) {
    if (errorCode(error) !== 'EEXIST') throw error;
  }
  return file;
}

export async function cleanupSensitiveRuleFiles(
  keepHashes: readonly string[],
  directory: string,
): Promise<void> {
  const names = await readdir(directory).catch(() => []);
  const unused = names.filter((name) => {
    const hash = /^rules-(.*)\.json$/.exec(name)?.[1];
    return hash !== undefined && !keepHashes.includes(hash);
  });
  await Promise.allSettled(unused.map((name) => rm(path.join(directory, name))));
}
