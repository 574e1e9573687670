import { readFile } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import { errorCode } from '#shared/errors.ts';
import { parseFrontmatter, skillDocumentPath } from '../skill-document.ts';

/** Marks the copy of a shipped skill. */
export const releaseFileName = '.builtin-release.json';
const releaseSchema = z.object({ version: z.string(), sha256: z.string() });

/**
 * Returns the release version and digest of a shipped skill, or else the version in its document. Returns
 * undefined if it has none, or if either file is damaged.
 */
export async function readSkillVersion(directory: string): Promise<string | undefined> {
  try {
    const release = releaseSchema.safeParse(await readRelease(directory)).data;
    if (release) return `${release.version}:${release.sha256}`;
    const text = await readFile(skillDocumentPath(directory), 'utf8');
    const { version } = parseFrontmatter(text).data;
    return typeof version === 'string' ? version : undefined;
  } catch {
    return undefined;
  }
}

async function readRelease(directory: string): Promise<unknown> {
  try {
    return JSON.parse(await readFile(path.join(directory, releaseFileName), 'utf8'));
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return undefined;
    throw error;
  }
}
