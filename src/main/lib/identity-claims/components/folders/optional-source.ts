import { isClaimPathWithin } from '#main/lib/system/claim-files/path-key.ts';
import { errorCode } from '#shared/errors.ts';
import { isClaimCancellation } from '#main/lib/selective-migration/claim-cancellation.ts';

/** These concern the disk or the process, and not one folder. */
const fatalCodes = new Set([
  'CLAIM_SOURCE_LINK_CYCLE',
  'EDQUOT',
  'EIO',
  'EMFILE',
  'ENFILE',
  'ENOSPC',
  'EROFS',
]);

const sourceCodes = new Set([
  'CLAIM_SOURCE_LINK_BROKEN',
  'CLAIM_SOURCE_ROOT_UNSAFE',
  'EACCES',
  'ELOOP',
  'ENOENT',
  'ENOTDIR',
  'EPERM',
]);

const sourceMessages = new Set([
  'CLAIM_PLUGIN_UNSAFE_SOURCE',
  'CLAIM_SOURCE_UNSAFE',
  'DIRECTORY_COPY_UNSUPPORTED_ENTRY',
  'SELECTIVE_SOURCE_UNSAFE',
]);

const readingCalls = new Set([
  'access',
  'lstat',
  'open',
  'opendir',
  'read',
  'readlink',
  'realpath',
  'scandir',
  'stat',
]);

/** Returns whether an error only says that something below `root` cannot be read, so that a claim can go on without it. */
export function isOptionalResourceSourceFailure(error: unknown, root: string): boolean {
  if (!(error instanceof Error) || isClaimCancellation(error)) return false;
  if (error instanceof AggregateError) {
    const errors: unknown[] = error.errors;
    return errors.length > 0 && errors.every((each) => isOptionalResourceSourceFailure(each, root));
  }
  const code = errorCode(error) ?? '';
  const { path: file, syscall = '' } = error as NodeJS.ErrnoException;
  if (fatalCodes.has(code) || !readingCalls.has(syscall)) return false;
  if (file === undefined || !isClaimPathWithin(root, file)) return false;
  return sourceCodes.has(code) || sourceMessages.has(error.message);
}
