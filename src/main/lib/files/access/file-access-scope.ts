import { assertLocalIdentityScope, getChatIdentityScope } from '#main/auth/identity/scope.ts';
import { assertIdentityFileAccess } from '#main/lib/data/workspaces/identity-file-access.ts';
import { errorCode, hasErrorCode } from '#shared/errors.ts';

/** Limits file work to what one identity may use, for as long as it is signed in. */
export interface FileAccessScope {
  cacheKey: string;
  assertCurrent: () => void;
  assertPath: (file: string, kind?: 'local-artifact') => void;
  canRead: (file: string) => boolean;
}

const unreadableCodes = new Set<string | undefined>(['ENOENT', 'EACCES', 'EPERM']);

/** Returns the file access of the running operation's identity, if it has one. */
export function captureFileAccess(): FileAccessScope | undefined {
  const scope = getChatIdentityScope();
  if (!scope) return undefined;
  const assertCurrent = (): void => assertLocalIdentityScope(scope);
  const assertPath: FileAccessScope['assertPath'] = (file, kind) => {
    assertCurrent();
    assertIdentityFileAccess(file, kind);
  };
  return {
    cacheKey: scope.identityKey,
    assertCurrent,
    assertPath,
    canRead(file) {
      try {
        assertPath(file);
        return true;
      } catch (error) {
        if (hasErrorCode(error, 'IDENTITY_OWNER_MISMATCH')) return false;
        if (unreadableCodes.has(errorCode(error))) return false;
        throw error;
      }
    },
  };
}
