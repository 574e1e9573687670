import path from 'node:path';
import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { getDeviceUserDataDir } from '#main/lib/data/paths/path-manager.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { SensitiveCredentialVault } from './credential-vault.ts';
import { createVaultRepository } from './vault-repository.ts';

export const sensitiveCredentialVault = new SensitiveCredentialVault({
  repository: createVaultRepository({
    directory: () => path.join(getDeviceUserDataDir(), 'data', 'vault'),
    secrets: () => getShell().secrets,
  }),
});

export function getSensitiveIdentity(): string {
  return requireChatIdentityScope().identityKey;
}

/** Replaces every protected secret by its token, for text that leaves a conversation. */
export function redactProtectedSecrets<Value>(value: Value): Value {
  return sensitiveCredentialVault.redact(value);
}
