import { createHash } from 'node:crypto';
import { constants, type Stats } from 'node:fs';
import {
  chmod,
  type FileHandle,
  lstat,
  mkdir,
  open,
  readlink,
  realpath,
  stat,
} from 'node:fs/promises';
import path from 'node:path';
import { errorCode, type ErrorCode } from '#shared/errors.ts';
import { IdentityClaimError } from './identity-claim-error.ts';

export interface FileCopyEntry {
  source: string;
  target: string;
  mode: number;
  /** What the source was when the claim began. */
  expected?: Pick<Stats, 'size' | 'mtimeMs'>;
}

export interface LinkCopyEntry {
  source: string;
  target: string;
  /** The text of the link. */
  linkTarget: string;
  /** Where the link really leads. */
  realTarget?: string;
  targetType?: 'dir' | 'file';
  /** Whether the link may lead to nothing. */
  allowUnresolvedTarget?: boolean;
}

const ownerOnly = 0o700;
const chunkBytes = 256 * 1024;
const noFollow = constants.O_NOFOLLOW ?? 0;
/** Without `O_NONBLOCK`, opening a named pipe would block until it has a writer. */
const readFlags = constants.O_RDONLY | noFollow | (constants.O_NONBLOCK ?? 0);

/** Creates a directory and its missing parents for the owner only, and makes them durable. */
export async function createCopyDirectory(
  { target, deferSync = false }: { target: string; deferSync?: boolean },
  signal: AbortSignal,
  platform: string = process.platform,
): Promise<void> {
  signal.throwIfAborted();
  const firstCreated = await mkdir(target, { recursive: true, mode: ownerOnly });
  signal.throwIfAborted();
  await chmod(target, ownerOnly);
  signal.throwIfAborted();
  if (deferSync || platform === 'win32') return;
  await syncDirectory(target);
  if (firstCreated === undefined) return;
  const last = path.dirname(path.resolve(firstCreated));
  for (let current = path.resolve(target); current !== last;) {
    signal.throwIfAborted();
    const parent = path.dirname(current);
    if (parent === current) {
      throw copyError('DIRECTORY_COPY_INVALID_CREATED_DIRECTORY', firstCreated);
    }
    await syncDirectory(parent);
    current = parent;
  }
}

/**
 * Copies a regular file to a new one and returns the digest of its content. The source is opened once, without following
 * links, so it cannot be swapped after the check.
 */
export async function copyClaimFile(
  { source, target, mode, expected }: FileCopyEntry,
  signal: AbortSignal,
): Promise<string> {
  if (!Number.isInteger(mode) || mode < 0 || mode > 0o777)
    throw new RangeError('Invalid file mode');
  signal.throwIfAborted();
  await using input = await openRegularFile(source);
  const before = await input.stat();
  await using output = await open(target, 'wx+', 0o600);
  const hash = createHash('sha256');
  const buffer = Buffer.allocUnsafe(chunkBytes);
  for (;;) {
    signal.throwIfAborted();
    const { bytesRead } = await input.read(buffer, 0, chunkBytes, null);
    if (bytesRead === 0) break;
    const chunk = buffer.subarray(0, bytesRead);
    hash.update(chunk);
    await output.writeFile(chunk);
  }
  const after = await input.stat();
  const states = [after, expected ?? before];
  const isSame = states.every(
    ({ size, mtimeMs }) => size === before.size && mtimeMs === before.mtimeMs,
  );
  if (!isSame) throw copyError('CLAIM_SOURCE_CHANGED', source);
  const written = await output.stat();
  if (!written.isFile() || written.nlink !== 1) {
    throw copyError('DIRECTORY_COPY_UNSAFE_TARGET', target);
  }
  signal.throwIfAborted();
  await output.chmod(mode);
  await output.sync();
  signal.throwIfAborted();
  return hash.digest('hex');
}

/** Throws `CLAIM_SOURCE_CHANGED` unless the source is still the recorded link. `resolve` also checks where it leads. */
export async function assertLinkSourceUnchanged(
  { source, linkTarget, realTarget, targetType }: LinkCopyEntry,
  signal: AbortSignal,
  resolve: boolean,
): Promise<void> {
  signal.throwIfAborted();
  const isLink = (await lstat(source)).isSymbolicLink();
  signal.throwIfAborted();
  if (!isLink || (await readlink(source)) !== linkTarget) throw changed(source);
  signal.throwIfAborted();
  if (!resolve) return;
  if ((await realpath(source)) !== realTarget) throw changed(source);
  signal.throwIfAborted();
  const found = await stat(source);
  signal.throwIfAborted();
  const isExpected = targetType === 'dir' ? found.isDirectory() : found.isFile();
  if (!isExpected) throw changed(source);
}

/** Writes a small file in place of a link that must not lead into the data of an identity. */
export async function writePreservedLinkMarker(
  entry: LinkCopyEntry,
  signal: AbortSignal,
): Promise<void> {
  const { source, target, linkTarget, allowUnresolvedTarget = false } = entry;
  await assertLinkSourceUnchanged(entry, signal, !allowUnresolvedTarget);
  await using file = await open(target, 'wx', 0o600);
  await file.chmod(0o600);
  await file.writeFile(preservedLinkMarker(source, linkTarget));
  await file.sync();
  signal.throwIfAborted();
  if (process.platform !== 'win32') await syncDirectory(path.dirname(target));
}

/** Returns the text of the marker for a link and where it led. */
export function preservedLinkMarker(source: string, target: string): string {
  const marker = {
    format: 'nuvikwork-preserved-link-v1',
    source,
    target,
    reason: 'identity-boundary',
  };
  return `${JSON.stringify(marker, null, 2)}\n`;
}

async function openRegularFile(source: string): Promise<FileHandle> {
  // Windows cannot refuse links when it opens a file.
  const isLink = noFollow === 0 && !(await lstat(source)).isFile();
  const handle = isLink
    ? undefined
    : await open(source, readFlags).catch((error: unknown) => {
        if (errorCode(error) !== 'ELOOP') throw error;
      });
  if (handle && (await handle.stat()).isFile()) return handle;
  await handle?.close();
  throw copyError('DIRECTORY_COPY_UNSUPPORTED_ENTRY', source);
}

async function syncDirectory(directory: string): Promise<void> {
  await using handle = await open(directory, constants.O_RDONLY);
  await handle.sync();
}

function changed(source: string): Error {
  return copyError('CLAIM_SOURCE_CHANGED', source);
}

/** Adds the path for the diagnosis. */
function copyError(code: ErrorCode, file: string): Error {
  return Object.assign(new IdentityClaimError(code), { path: file, syscall: 'lstat' });
}
