import { createHash } from 'node:crypto';
import { constants, type Stats } from 'node:fs';
import { lstat, open, stat } from 'node:fs/promises';
import path from 'node:path';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { CodedError, errorCode } from '#shared/errors.ts';

/** Tells whether a skill's document has changed. */
export interface SkillStamp {
  /** Changes with every write, even one that leaves the content as it was. */
  observation: string;
  /** Changes only with the content or the access rights. */
  effective: string;
  contentDigest?: string;
}

export class SkillDefinitionChangedWhileReadingError extends CodedError {
  constructor() {
    super('SKILL_DEFINITION_CHANGED', {
      message: 'Skill descriptor changed while checking its content',
    });
  }
}

const attempts = 3;
const bufferedSizeLimit = 1024 * 1024;
/** Windows lacks these flags. */
const readFlags = constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0);

/** Returns the stamp of a document. An unchanged document is not read again, unless `force` is set. */
export async function readSkillDefinitionStamp(
  descriptorPath: string,
  fileStat: Stats,
  directoryStat: Stats,
  { known, force = false }: { known?: SkillStamp; force?: boolean } = {},
): Promise<SkillStamp> {
  let file = fileStat;
  let directory = directoryStat;
  for (let attempt = 0; attempt < attempts; attempt++) {
    const observation = observe(file, directory);
    if (!force && known?.observation === observation) return known;
    const contentDigest = await hashIfReadable(descriptorPath, file.size);
    const access = `${file.mode}:${file.uid}:${file.gid}`;
    [file, directory] = await Promise.all([
      lstat(descriptorPath),
      // The folder may be a link.
      stat(path.dirname(descriptorPath)),
    ]);
    if (!file.isFile() || !directory.isDirectory()) break;
    if (observe(file, directory) !== observation) continue;
    const effective = `${access}:${contentDigest ?? 'unavailable'}`;
    return { observation, effective, ...(contentDigest && { contentDigest }) };
  }
  throw new SkillDefinitionChangedWhileReadingError();
}

export async function hashSkillDefinition(
  file: string,
  openFlags: number,
  size: number,
): Promise<string> {
  const handle = await open(file, openFlags);
  try {
    if (size <= bufferedSizeLimit) return sha256Hex(await handle.readFile());
    const hash = createHash('sha256');
    for await (const chunk of handle.createReadStream({ autoClose: false })) {
      hash.update(chunk as Buffer);
    }
    return hash.digest('hex');
  } finally {
    await handle.close();
  }
}

async function hashIfReadable(file: string, size: number): Promise<string | undefined> {
  try {
    return await hashSkillDefinition(file, readFlags, size);
  } catch (error) {
    if (['EACCES', 'EPERM'].includes(errorCode(error) ?? '')) return undefined;
    throw error;
  }
}

function observe(file: Stats, directory: Stats): string {
  const fields = [file, directory].flatMap(({ dev, ino, mode, size, mtimeMs, ctimeMs }) => [
    dev,
    ino,
    mode,
    size,
    mtimeMs,
    ctimeMs,
  ]);
  return fields.join(':');
}
