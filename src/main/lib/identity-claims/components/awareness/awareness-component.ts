import { existsSync } from 'node:fs';
import path from 'node:path';
import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import { captureLocalIdentityScope, runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { identityHash } from '#main/lib/data/paths/path-layout.ts';
import {
  adoptClaimedMemory,
  CLAIMED_MEMORY_DIRECTORY,
} from '#main/lib/memory/import/claimed-memory.ts';
import { type ClaimTree, openClaimTree } from '#main/lib/system/claim-files/claim-tree.ts';
import { physicalPath } from '#main/lib/system/claim-files/path-key.ts';
import { AWARENESS_RELATIVE_DIR } from '#shared/memory/memory-files.ts';
import type { ClaimItem, IdentityClaim, OpenClaimComponent } from '../component.ts';
import { createPacedCheck } from '../paced-check.ts';
import { listAwarenessAgents } from './awareness-sources.ts';
import { ClaimedNudgeLogs } from './nudge-logs.ts';
import { ClaimedVoiceInput } from './voice-input.ts';

/** Takes over what agents remember, the journal about it, and the words that dictation was taught. */
export const openAwarenessComponent: OpenClaimComponent = async (claim) => {
  const logs = new ClaimedNudgeLogs(claim);
  const voice = new ClaimedVoiceInput(claim);
  const memories = await openMemories(claim);
  const rowItems = [...logs.items, ...voice.items];
  if (memories.size + rowItems.length === 0) return null;
  return {
    items: [
      ...Array.from(memories, ([sourceKey, { digest }]) => ({ sourceKey, digest })),
      ...rowItems,
    ],
    copiedBytes: [...memories.values()].reduce((sum, { bytes }) => sum + bytes, 0),
    async prepare() {
      for (const memory of memories.values()) await memory.copy(claim.stage(memory.target));
    },
    async verify() {
      const items: ClaimItem[] = [];
      for (const [sourceKey, memory] of memories) {
        items.push({ sourceKey, digest: await memory.verify() });
      }
      return items;
    },
    commit: () => [...logs.commit(), ...voice.commit()],
    published: () => adoptNow(claim.identityKey),
  };
};

/** The agent of whoever is signed in remembers at once. Those of the others do from their next sign-in. */
function adoptNow(identityKey: string): void {
  try {
    const scope = captureLocalIdentityScope();
    if (scope.identityKey !== identityKey) return;
    void runWithChatIdentityScope(scope, adoptClaimedMemory);
  } catch (error) {
    if (!(error instanceof LocalIdentityError)) throw error;
  }
}

/** Every identity receives a copy of what the agents remember, because it is about the person. */
async function openMemories(claim: IdentityClaim): Promise<Map<string, ClaimTree>> {
  const { source, signal, identityKey } = claim;
  const { sdkRoot } = source.roots;
  const assertCurrent = createPacedCheck(claim.assertCurrent);
  const memories = new Map<string, ClaimTree>();
  for (const agent of await listAwarenessAgents(sdkRoot, assertCurrent)) {
    const key = `agents/${agent}/${identityHash(identityKey)}`;
    if (claim.wasClaimed('awareness', key)) continue;
    const own = path.join(claim.directory(AWARENESS_RELATIVE_DIR), agent);
    const tree = await openClaimTree({
      // The user may have put it elsewhere and linked it.
      source: physicalPath(path.join(sdkRoot, AWARENESS_RELATIVE_DIR, agent)),
      // `adoptClaimedMemory` adds it to what the agent remembers already.
      target: existsSync(own) ? path.join(own, CLAIMED_MEMORY_DIRECTORY) : own,
      assertCurrent,
      signal,
      // The copy in the cloud belongs to an account, and is fetched again.
      includes: (name) => name.split(path.sep)[0] !== '.cloud-memory',
    });
    if (tree) memories.set(key, tree);
  }
  return memories;
}
