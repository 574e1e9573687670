import path from 'node:path';
import { errorCode } from '#shared/errors.ts';
import { IdentityClaimError } from '#main/lib/system/claim-files/identity-claim-error.ts';
import {
  assertClaimPhysicalDirectoryAsync,
  readClaimPhysicalStat,
  readDirectoryBounded,
} from '#main/lib/system/claim-files/regular-file.ts';
import { isIgnoredClaimEntryName } from '#main/lib/system/claim-files/source-files.ts';
import { AWARENESS_RELATIVE_DIR } from '#shared/memory/memory-files.ts';

const agentName = /^[a-zA-Z0-9][\w-]{0,63}$/;

/** Lists the agents that had a memory which all accounts shared. Throws if something else is among them. */
export async function listAwarenessAgents(
  sdkRoot: string,
  assertCurrent: () => void,
): Promise<string[]> {
  assertCurrent();
  const root = path.join(sdkRoot, AWARENESS_RELATIVE_DIR);
  try {
    if ((await readClaimPhysicalStat(root, assertCurrent)).isSymbolicLink()) return [];
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return [];
    throw error;
  }
  const agents: string[] = [];
  for (const entry of await readDirectoryBounded(root, assertCurrent)) {
    if (isIgnoredClaimEntryName(entry.name)) continue;
    const isPossible = entry.isDirectory() || entry.isSymbolicLink();
    if (!isPossible || !agentName.test(entry.name)) {
      throw new IdentityClaimError('CLAIM_MEMORY_AGENT_SOURCE_INVALID');
    }
    if (entry.isDirectory()) {
      await assertClaimPhysicalDirectoryAsync(path.join(root, entry.name), assertCurrent);
    }
    agents.push(entry.name);
  }
  return agents.toSorted();
}
