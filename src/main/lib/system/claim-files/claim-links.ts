import { lstatSync, readlinkSync, type Stats } from 'node:fs';
import { realpath, stat, symlink } from 'node:fs/promises';
import path from 'node:path';
import { errorCode } from '#shared/errors.ts';
import { sha256Hex } from '../digest.ts';
import { digestClaimTargetFile, readLinkText } from './claim-target.ts';
import { type LinkCopyEntry, preservedLinkMarker, writePreservedLinkMarker } from './copy-steps.ts';
import { IdentityClaimError } from './identity-claim-error.ts';
import { isClaimPathWithin } from './path-key.ts';
import { assertClaimPhysicalDirectoryAsync, readClaimPhysicalStat } from './regular-file.ts';
import {
  type AssertCurrent,
  assertClaimPhysicalDirectory,
  resolveClaimSourcePath,
} from './source-root.ts';
import { detectWindowsLinkKind } from './windows-link-kind.ts';

/** Says where the links of a claimed tree may lead. */
export interface ClaimLinkPolicy {
  /** The directories with the data that all accounts shared. */
  sourceSdkRoot: string;
  sourceUserData: string;
  /** The trees that come along, and where they go. Links into them follow. */
  referenceRoots?: readonly Readonly<{ source: string; target: string }>[];
  /** Whether links may go on leading to data that stays with all accounts. */
  retainSharedReferences?: boolean;
}

/** A link of the source, and what becomes of it. */
export interface ClaimLinkRecord {
  readonly source: string;
  /** The root that the link belongs to, or its directory. */
  readonly sourceRoot: string;
  readonly sourceEntry: Readonly<{ path: string; target: string }>;
  readonly destination: string;
  /** The digest of what is written at the destination. */
  readonly digest: string;
  /** The text of the new link. Undefined if it would lead to data of others: a marker then takes its place. */
  readonly relocated?: string;
}

type LinkKind = 'preserved' | 'directory-link' | 'file-link';

/** Returns undefined if the source is no link, or if there is no policy for links. */
export async function captureClaimLinkRecord(
  source: string,
  destination: string,
  policy: ClaimLinkPolicy | undefined,
  assertCurrent: AssertCurrent,
): Promise<ClaimLinkRecord | undefined> {
  if (!policy) return undefined;
  const roots = [policy.sourceSdkRoot, policy.sourceUserData];
  const sourceRoot = roots.find((root) => isClaimPathWithin(root, source)) ?? path.dirname(source);
  if (!(await readClaimPhysicalStat(source, assertCurrent)).isSymbolicLink()) return undefined;
  const target = await readLinkText(source, assertCurrent);
  if (target === '') throw new IdentityClaimError('CLAIM_LINK_SOURCE_INVALID');
  const relocated = relocateLink({ source, target, destination }, policy);
  assertCurrent();
  return Object.freeze({
    source,
    sourceRoot,
    sourceEntry: Object.freeze({ path: source, target }),
    destination,
    digest: sha256Hex(relocated ?? preservedLinkMarker(source, target)),
    ...(relocated !== undefined && { relocated }),
  });
}

/** Returns the text of the link at its new place, or undefined if it must not become one. */
function relocateLink(
  { source, target, destination }: { source: string; target: string; destination: string },
  policy: ClaimLinkPolicy,
): string | undefined {
  const { sourceSdkRoot, sourceUserData, referenceRoots = [], retainSharedReferences } = policy;
  const absolute = path.resolve(path.dirname(source), target);
  const [claimed] = referenceRoots
    .filter((root) => isClaimPathWithin(root.source, absolute))
    .toSorted((one, other) => other.source.length - one.source.length);
  if (claimed) {
    const moved = path.join(claimed.target, path.relative(claimed.source, absolute));
    return path.isAbsolute(target) ? moved : path.relative(path.dirname(destination), moved);
  }
  const isShared = [sourceSdkRoot, sourceUserData].some((root) =>
    isClaimPathWithin(root, absolute),
  );
  return isShared && !retainSharedReferences ? undefined : absolute;
}

/** Throws `CLAIM_SOURCE_CHANGED` unless the link still leads to where it led when it was recorded. */
export function assertClaimLinkSourceUnchanged({ sourceEntry }: ClaimLinkRecord): void {
  assertClaimPhysicalDirectory(path.dirname(sourceEntry.path));
  const file = resolveClaimSourcePath(sourceEntry.path);
  const read = (): Stats | undefined => lstatSync(file, { throwIfNoEntry: false });
  const before = read();
  const text = before?.isSymbolicLink() ? readlinkSync(file) : undefined;
  const after = read();
  const isSame = (['ino', 'dev', 'mtimeMs'] as const).every(
    (field) => before?.[field] === after?.[field],
  );
  if (text !== sourceEntry.target || !isSame) throw new IdentityClaimError('CLAIM_SOURCE_CHANGED');
}

/** Writes what the record says to `file`, where its tree is being copied. */
export async function writeClaimLink(
  record: ClaimLinkRecord,
  file: string,
  signal: AbortSignal,
): Promise<void> {
  const { source, sourceEntry, relocated } = record;
  if (relocated === undefined) {
    const entry = await describeLink(source, file, sourceEntry.target);
    return writePreservedLinkMarker(entry, signal);
  }
  assertClaimLinkSourceUnchanged(record);
  const kind = await detectWindowsLinkKind(source, () => signal.throwIfAborted());
  await symlink(relocated, file, kind);
}

async function describeLink(
  source: string,
  target: string,
  linkTarget: string,
): Promise<LinkCopyEntry> {
  const entry = { source, target, linkTarget };
  try {
    const targetType = (await stat(source)).isDirectory() ? 'dir' : 'file';
    return { ...entry, realTarget: await realpath(source), targetType };
  } catch (error) {
    if (!['ENOENT', 'ENOTDIR', 'ELOOP'].includes(errorCode(error) ?? '')) throw error;
    return { ...entry, allowUnresolvedTarget: true };
  }
}

/** Returns the digest of what was written. Throws `CLAIM_LINK_TARGET_CHANGED` if it is of another kind. */
export async function verifyClaimLinkTarget(
  file: string,
  kind: LinkKind,
  assertCurrent: AssertCurrent,
): Promise<string> {
  const digest = await digestClaimTargetFile(file, assertCurrent);
  const found = await readClaimPhysicalStat(file, assertCurrent);
  const isExpected =
    kind === 'preserved' ? found.isFile() && found.nlink === 1 : found.isSymbolicLink();
  if (!isExpected) throw new IdentityClaimError('CLAIM_LINK_TARGET_CHANGED');
  if (kind !== 'directory-link') return digest;
  const target = path.resolve(path.dirname(file), await readLinkText(file, assertCurrent));
  await assertClaimPhysicalDirectoryAsync(target, assertCurrent);
  const isDirectory = await readClaimPhysicalStat(target, assertCurrent).then(
    (stat) => stat.isDirectory(),
    () => false,
  );
  if (!isDirectory) throw new IdentityClaimError('CLAIM_LINK_TARGET_CHANGED');
  return digest;
}
