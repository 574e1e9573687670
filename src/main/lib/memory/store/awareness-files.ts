import { mkdir, open, realpath } from 'node:fs/promises';
import path from 'node:path';
import { decodeText } from '#shared/decode-text.ts';
import { errorCode } from '#shared/errors.ts';
import { getAwarenessDir, getLocalMemoryDirectory } from './awareness-paths.ts';
import { AwarenessIdentityContext } from './identity-context.ts';
import { assertLegacyMemoryWritable } from './legacy-sources.ts';
import {
  assertAwarenessTargetWithin,
  getCanonicalAwarenessDir,
  resolveAwarenessFileWriteTarget,
  resolveEditableAwarenessFile,
} from './file-paths.ts';

type Commit = (
  target: string,
  content: string,
  identity: AwarenessIdentityContext,
) => Promise<void>;

export interface AwarenessFile {
  content: string;
  path: string;
  sizeBytes: number;
}

/** Saves a file of the agent and returns its path. Throws if the identity changes before it is written. */
export async function saveAwarenessFile(
  file: string,
  content: string,
  agentName?: string,
  commit?: Commit,
): Promise<string> {
  const identity = new AwarenessIdentityContext();
  const { root, resolved } = resolveFor(file, agentName);
  const target = await resolveAwarenessFileWriteTarget(root, resolved);
  identity.assertCurrent();
  assertLegacyMemoryWritable(resolved);
  const parent = path.dirname(target);
  await mkdir(parent, { recursive: true, mode: 0o700 });
  if ((await realpath(parent)) !== parent) {
    throw new Error('Awareness file parent changed during save');
  }
  if (commit) await commit(target, content, identity);
  else await identity.writeFile(target, content);
  return resolved;
}

/** Reads a file of the agent. A missing file reads as an empty one. */
export async function readAwarenessFile(file: string, agentName?: string): Promise<AwarenessFile> {
  const { root, resolved } = resolveFor(file, agentName);
  try {
    const target = await realpath(resolved);
    assertAwarenessTargetWithin(await getCanonicalAwarenessDir(root), target);
    const handle = await open(target, 'r');
    try {
      const content = await decodeText(await handle.readFile());
      return { content, path: resolved, sizeBytes: (await handle.stat()).size };
    } finally {
      await handle.close();
    }
  } catch (error) {
    if (errorCode(error) !== 'ENOENT') throw error;
    return { content: '', path: resolved, sizeBytes: 0 };
  }
}

function resolveFor(file: string, agentName?: string) {
  return resolveEditableAwarenessFile(
    file,
    getAwarenessDir(agentName),
    getLocalMemoryDirectory(agentName),
  );
}
