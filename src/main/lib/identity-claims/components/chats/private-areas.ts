import path from 'node:path';
import { fromFileUri } from '#main/lib/system/file-uri.ts';
import { IdentityClaimError } from '#main/lib/system/claim-files/identity-claim-error.ts';
import { claimPathKey, physicalPath } from '#main/lib/system/claim-files/path-key.ts';
import { resolveClaimSourcePath } from '#main/lib/system/claim-files/source-root.ts';
import { isPathInside } from '#platform/system/path-inside.ts';
import { isClaimDirectoryId, sharedWorkspaces } from '../workspaces/chat-directories.ts';

/** The directories that all accounts shared. */
interface SharedRoots {
  sdkRoot: string;
  userData: string;
}

interface PrivateReference {
  /** The directory of the chat, or that of what was pasted into a conversation. */
  root: string;
  path: string;
  relative: string;
}

/** Returns where a reference lies in the data that the application kept for chats, or null if it lies elsewhere. */
export function resolvePrivateReferenceRoot(
  reference: string,
  { sdkRoot, userData }: SharedRoots,
): PrivateReference | null {
  const file = fromFileUri(reference);
  if (!path.isAbsolute(file) || file.includes('\0')) return null;
  const target = physicalPath(file);
  const areas = [sharedWorkspaces(sdkRoot), path.join(userData, 'devizovev-sessions')];
  for (const [index, area] of areas.map(physicalPath).entries()) {
    if (target === area || !isPathInside(area, target)) continue;
    const [id, second] = path.relative(area, target).split(path.sep);
    const isPasted = index === 1;
    if (!isClaimDirectoryId(id) || (isPasted && second !== 'pasted')) {
      throw new IdentityClaimError('CLAIM_UNSAFE_PATH');
    }
    const root = path.join(area, id, ...(isPasted ? ['pasted'] : []));
    return { root, path: target, relative: path.relative(root, target) };
  }
  return null;
}

/** Returns whether a channel has received the file. Such files stay where they are. */
export function isRetainedChannelMedia(file: string, userData: string | undefined): boolean {
  if (userData === undefined || !path.isAbsolute(file) || file.includes('\0')) return false;
  const toKey = (location: string): string => claimPathKey(resolveClaimSourcePath(location));
  const root = toKey(path.join(userData, 'data', 'channel'));
  const target = toKey(file);
  if (!isPathInside(root, target)) return false;
  const [channel = '', kind, ...names] = path.relative(root, target).split(path.sep);
  return /^[\w-]+$/.test(channel) && kind === 'media' && names.length > 0;
}

/** Returns whether the file is one that conversations of several accounts may have used. */
export function isSharedConversationResource(
  file: string,
  { sdkRoot, userData }: { sdkRoot: string; userData?: string },
): boolean {
  if (!path.isAbsolute(file)) return false;
  if (isRetainedChannelMedia(file, userData)) return true;
  const workspaces = sharedWorkspaces(sdkRoot);
  if ([workspaces, physicalPath(workspaces)].some((root) => isPathInside(root, file))) return true;
  if (userData === undefined) return false;
  const sessions = path.join(userData, 'devizovev-sessions');
  if (!isPathInside(sessions, file)) return false;
  const [id = '', kind] = path.relative(sessions, file).split(path.sep);
  return id !== '' && kind === 'pasted';
}
