import { AuthError } from '#main/auth/auth-error.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import type { Secrets } from '#platform/shell/api.ts';
import { errorMessage } from '#shared/errors.ts';

/** Encrypts identity-bound credentials. Throws `IDENTITY_CREDENTIAL_ENCRYPTION_UNAVAILABLE` if it cannot. */
export interface IdentityEncryptionProvider {
  isEncryptionAvailable(): boolean;
  encryptString(text: string): Uint8Array;
  /** Also throws if the bytes were modified or encrypted with another key. */
  decryptString(bytes: Uint8Array): string;
}

export function createIdentityEncryptionProvider(
  getSecrets: () => Pick<Secrets, 'encrypt' | 'decrypt'>,
): IdentityEncryptionProvider {
  function encryptString(text: string): Uint8Array {
    try {
      return getSecrets().encrypt(text);
    } catch (cause) {
      const code = 'IDENTITY_CREDENTIAL_ENCRYPTION_UNAVAILABLE';
      throw new AuthError(code, errorMessage(cause), { cause });
    }
  }

  // A keyring can be locked at any time, so the only reliable test is to use it.
  const assertAvailable = (): void => void encryptString('probe');

  return {
    encryptString,
    decryptString(bytes) {
      assertAvailable();
      return getSecrets().decrypt(bytes);
    },
    isEncryptionAvailable() {
      try {
        assertAvailable();
        return true;
      } catch {
        return false;
      }
    },
  };
}

export const identitySafeStorage = createIdentityEncryptionProvider(() => getShell().secrets);
