import type { BigIntStats } from 'node:fs';
import { lstat, mkdir, readFile } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import { getLanguage, t } from '#main/lib/desktop/language.ts';
import { createFileAtomic } from '#main/lib/system/atomic-file.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { parseJson } from '#shared/json.ts';
import { KNOWN_BOOTSTRAP_FILES } from '#shared/memory/memory-files.ts';
import { getAwarenessDir } from './awareness-paths.ts';
import { AwarenessIdentityContext } from './identity-context.ts';
import { composeAssistantProductName } from './assistant-name.ts';

const proofSchema = z.object({
  version: z.literal(1),
  name: z.string(),
  fingerprint: z.string(),
  digest: z.string(),
});

/** Creates the agent's directory and the files with which an agent starts. Existing files stay as they are. */
export async function initAwarenessDir(agentName?: string): Promise<void> {
  const identity = new AwarenessIdentityContext();
  identity.assertCurrent();
  const directory = getAwarenessDir(agentName);
  await mkdir(directory, { recursive: true, mode: 0o700 });
  await createAwarenessSeed(directory, 'SOUL.md', buildPersona(), identity.assertCurrent);
}

/** The user can edit the persona, so it is written in the user's language. */
function buildPersona(): string {
  const name = composeAssistantProductName(undefined, { locales: [getLanguage()] });
  return `${t('memory.persona', { name })}\n`;
}

/**
 * Writes an initial file, with a proof beside it that tells later whether the user has changed it. Returns false if
 * the file exists.
 */
export async function createAwarenessSeed(
  directory: string,
  fileName: string,
  content: string,
  assertCurrent: () => void,
): Promise<boolean> {
  assertCurrent();
  const file = path.join(directory, fileName);
  // A full disk or a crash must not leave an empty file, which later starts would take for the user's own.
  if (!(await createFileAtomic(file, content, { beforePublish: assertCurrent }))) return false;
  const record = {
    version: 1,
    name: fileName,
    fingerprint: fingerprint(await lstat(file, { bigint: true })),
    digest: sha256Hex(content),
  };
  assertCurrent();
  await createFileAtomic(path.join(directory, proofName(fileName)), JSON.stringify(record));
  return true;
}

/** Returns whether the file still is the initial one with this content, never edited, replaced or linked. */
export async function isUnmodifiedAwarenessPlaceholder(
  directory: string,
  fileName: string,
  digest: string,
): Promise<boolean> {
  if (!KNOWN_BOOTSTRAP_FILES.has(fileName)) return false;
  try {
    const proofFile = path.join(directory, proofName(fileName));
    const [file, proof] = await Promise.all(
      [path.join(directory, fileName), proofFile].map((each) => lstat(each, { bigint: true })),
    );
    if (!isPlainFile(file) || !isPlainFile(proof)) return false;
    const record = proofSchema.parse(parseJson(await readFile(proofFile, 'utf8')));
    return (
      record.name === fileName &&
      record.digest === digest &&
      record.fingerprint === fingerprint(file)
    );
  } catch {
    return false;
  }
}

function proofName(fileName: string): string {
  return `.${fileName}.seed`;
}

/** Returns a value that changes with every write and replacement of the file. */
function fingerprint(stats: BigIntStats): string {
  const { dev, ino, size, mtimeNs, ctimeNs } = stats;
  return [dev, ino, size, mtimeNs, ctimeNs].join(':');
}

function isPlainFile(stats: BigIntStats | undefined): stats is BigIntStats {
  return stats !== undefined && stats.isFile() && stats.nlink === 1n;
}
