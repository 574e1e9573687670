import path from 'node:path';
import { PRIVATE_REFERENCES_DIRECTORY } from '#main/lib/data/workspaces/private-references.ts';
import { readClaimSourceFileStat } from '#main/lib/system/claim-files/source-files.ts';
import { fromFileUri } from '#main/lib/system/file-uri.ts';
import { hasErrorCode } from '#shared/errors.ts';
import type { IdentityClaim } from '../component.ts';
import type { ClaimedFolders } from '../workspaces/claimed-folders.ts';
import {
  isRetainedChannelMedia,
  isSharedConversationResource,
  resolvePrivateReferenceRoot,
} from './private-areas.ts';

/** The files outside of the claimed folders that a chat refers to. */
export interface ClaimedReferences {
  /** Their new paths, by their old ones. */
  files: ReadonlyMap<string, string>;
  missing: ReadonlySet<string>;
}

/**
 * Copies the files that a chat uses from folders which do not come along, such as those of other accounts, into its own. The
 * user's own files stay where they are.
 */
export async function claimReferences(
  { source, assertCurrent }: IdentityClaim,
  folders: ClaimedFolders,
  chatId: string,
  references: Iterable<string>,
): Promise<ClaimedReferences> {
  const files = new Map<string, string>();
  const missing = new Set<string>();
  for (const file of new Set(Array.from(references, (reference) => fromFileUri(reference)))) {
    if (!isPrivate(file, source.roots) || folders.has(file)) continue;
    try {
      const area = resolvePrivateReferenceRoot(file, source.roots);
      const found = area && (await readClaimSourceFileStat(file, assertCurrent, true));
      if (!found) missing.add(file);
      else {
        const name = path.join(
          PRIVATE_REFERENCES_DIRECTORY,
          path.basename(area.root),
          area.relative,
        );
        files.set(file, folders.add(chatId, found, name.split(path.sep).join('/')));
      }
    } catch (error) {
      // Folders do not come along, nor what never belonged to a chat.
      if (!hasErrorCode(error, 'CLAIM_UNSAFE_FILE', 'CLAIM_UNSAFE_PATH')) throw error;
    }
  }
  return { files, missing };
}

function isPrivate(file: string, roots: IdentityClaim['source']['roots']): boolean {
  return isSharedConversationResource(file, roots) && !isRetainedChannelMedia(file, roots.userData);
}
