import { constants } from 'node:fs';
import { access, lstat } from 'node:fs/promises';
import path from 'node:path';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import {
  captureClaimLinkRecord,
  type ClaimLinkPolicy,
  verifyClaimLinkTarget,
  writeClaimLink,
} from '#main/lib/system/claim-files/claim-links.ts';
import { type ClaimTree, openClaimTree } from '#main/lib/system/claim-files/claim-tree.ts';
import { copyClaimFile } from '#main/lib/system/claim-files/copy-steps.ts';
import { IdentityClaimError } from '#main/lib/system/claim-files/identity-claim-error.ts';
import { readClaimSourceFileStat } from '#main/lib/system/claim-files/source-files.ts';
import { sha256OfFile } from '#main/lib/system/digest.ts';
import { jsonDigest } from '#main/lib/system/json-digest.ts';
import { errorCode } from '#shared/errors.ts';
import type { ClaimComponentName } from '../../claim-records.ts';
import type { ClaimComponent, ClaimItem, IdentityClaim } from '../component.ts';
import { createPacedCheck } from '../paced-check.ts';
import { isOptionalResourceSourceFailure } from './optional-source.ts';

const log = createCategoryLogger('Claims');
const ownerOnly = 0o600;

/** A folder or file of the old data, or a link to one, and its place among the identity's own. */
export interface FolderPlace {
  sourceKey: string;
  source: string;
  target: string;
}

interface ClaimedFolder extends ClaimItem {
  bytes: number;
  copy: (staged: string) => Promise<void>;
  /** Returns the digest of the copy. */
  verify: (staged: string) => Promise<string>;
  target: string;
}

/**
 * Opens folders that the identity can do without. Those that cannot be read are left out. Folders of the identity that have
 * the same name stay as they are.
 */
export async function openOptionalFolders(
  claim: IdentityClaim,
  component: ClaimComponentName,
  places: readonly FolderPlace[],
  referenceRoots: ClaimLinkPolicy['referenceRoots'] = places,
): Promise<ClaimComponent | null> {
  const { userData: sourceUserData, sdkRoot: sourceSdkRoot } = claim.source.roots;
  const linkPolicy = { sourceUserData, sourceSdkRoot, referenceRoots };
  const folders: ClaimedFolder[] = [];
  for (const place of places) {
    claim.assertCurrent();
    if (claim.wasClaimed(component, place.sourceKey) || (await exists(place.target))) continue;
    const folder = await openFolder(claim, place, linkPolicy);
    if (folder) folders.push(folder);
  }
  return folders.length > 0 ? toComponent(claim, folders) : null;
}

function toComponent(claim: IdentityClaim, folders: readonly ClaimedFolder[]): ClaimComponent {
  const staged = new Map<ClaimedFolder, string>();
  return {
    items: folders.map(({ sourceKey, digest }) => ({ sourceKey, digest })),
    copiedBytes: folders.reduce((sum, { bytes }) => sum + bytes, 0),
    async prepare() {
      for (const folder of folders) {
        const directory = claim.stage(folder.target);
        staged.set(folder, directory);
        await folder.copy(directory);
        claim.advance();
      }
    },
    async verify() {
      const found: ClaimItem[] = [];
      for (const [folder, directory] of staged) {
        found.push({ sourceKey: folder.sourceKey, digest: await folder.verify(directory) });
      }
      return found;
    },
    commit: () => [],
  };
}

async function openFolder(
  claim: IdentityClaim,
  place: FolderPlace,
  linkPolicy: ClaimLinkPolicy,
): Promise<ClaimedFolder | undefined> {
  const { sourceKey, source } = place;
  try {
    const found = await lstat(source);
    if (found.isSymbolicLink()) return await openLink(claim, place, linkPolicy);
    return await (found.isFile() ? openFile(claim, place) : openTree(claim, place, linkPolicy));
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return undefined;
    if (!isOptionalResourceSourceFailure(error, source)) throw error;
    log.warn('Skipping a folder of the old data that cannot be read', { sourceKey, error });
    return undefined;
  }
}

async function openTree(
  claim: IdentityClaim,
  { sourceKey, source, target }: FolderPlace,
  linkPolicy: ClaimLinkPolicy,
): Promise<ClaimedFolder | undefined> {
  const names: string[] = [];
  const tree = await openClaimTree({
    source,
    target,
    assertCurrent: createPacedCheck(claim.assertCurrent),
    signal: claim.signal,
    linkPolicy,
    includes: (name) => names.push(name) > 0,
  });
  if (!tree) return undefined;
  await assertReadable(source, names);
  return { ...describeTree(tree), sourceKey, target };
}

function describeTree(tree: ClaimTree) {
  return {
    digest: tree.digest,
    bytes: tree.bytes,
    copy: (staged: string) => tree.copy(staged),
    verify: () => tree.verify(),
  };
}

async function openFile(
  { assertCurrent, signal }: IdentityClaim,
  { sourceKey, source, target }: FolderPlace,
): Promise<ClaimedFolder | undefined> {
  const file = await readClaimSourceFileStat(source, assertCurrent);
  await access(source, constants.R_OK);
  if (!file) return undefined;
  let content: string | undefined;
  return {
    sourceKey,
    target,
    digest: jsonDigest(file.size),
    bytes: file.size,
    async copy(staged) {
      content = await copyClaimFile(
        { source: file.path, target: staged, mode: ownerOnly, expected: file },
        signal,
      );
    },
    async verify(staged) {
      const { size } = await lstat(staged);
      const isSame = (await sha256OfFile(staged)) === content;
      if (!isSame) throw new IdentityClaimError('CLAIM_TARGET_CHANGED');
      return jsonDigest(size);
    },
  };
}

/** Once the copy has begun, a file that cannot be read would end the whole claim. */
async function assertReadable(source: string, names: readonly string[]): Promise<void> {
  for (const name of names) {
    const file = path.join(source, name);
    if (!(await lstat(file)).isSymbolicLink()) await access(file, constants.R_OK);
  }
}

/** A folder may lie elsewhere, for example in a repository of the user's. The identity gets a link to it too. */
async function openLink(
  { assertCurrent, signal }: IdentityClaim,
  { sourceKey, source, target }: FolderPlace,
  linkPolicy: ClaimLinkPolicy,
): Promise<ClaimedFolder | undefined> {
  const record = await captureClaimLinkRecord(source, target, linkPolicy, assertCurrent);
  if (record?.relocated === undefined) {
    log.warn('Skipping a link of the old data whose target does not come along', { sourceKey });
    return undefined;
  }
  return {
    sourceKey,
    target,
    digest: record.digest,
    bytes: 0,
    copy: (staged) => writeClaimLink(record, staged, signal),
    verify: (staged) => verifyClaimLinkTarget(staged, 'file-link', assertCurrent),
  };
}

export async function exists(file: string): Promise<boolean> {
  try {
    await lstat(file);
    return true;
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return false;
    throw error;
  }
}
