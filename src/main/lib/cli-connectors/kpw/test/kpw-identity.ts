import { randomUUID } from 'node:crypto';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, onTestFinished } from 'vitest';
import { getGateRegistry } from '#main/lib/config/gates/gate-registry.ts';
import { installIdentityStartupRoots } from '#main/lib/data/paths/startup-roots.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { profileDefinition } from '#shared/profile/profile-definition.ts';
import { installTestIdentity, testIdentityScope } from '#test/identity.ts';
import { KpwAccessTokenService } from '../execution/access-token-service.ts';
import {
  activateKpwManagedAuth,
  activateKpwManualAuth,
  clearKpwAuth,
} from '../execution/managed-auth.ts';

export const standInKpw = path.join(import.meta.dirname, 'stand-in-kpw.mjs');

/** The process fixes its directories once. */
const root = mkdtempSync(path.join(tmpdir(), 'nuvikwork-kpw-test-'));
afterAll(() => rmSync(root, { recursive: true, force: true }));

/** Signs a new user in, with their own account in the tool. */
export function signInKpwUser(): void {
  AppProfile.bootstrap(profileDefinition);
  const roots = { userData: path.join(root, 'data'), sdkRoot: path.join(root, 'sdk') };
  installIdentityStartupRoots(roots, roots);
  const name = randomUUID();
  onTestFinished(installTestIdentity(name));
  activateKpwManualAuth(testIdentityScope(name).identityKey, 'identity-activated');
  onTestFinished(() => clearKpwAuth('test'));
}

/** Lets the tool use the organisation's credential, whose tokens are issued in turn. */
export function useOrganizationAccount(...tokens: string[]): KpwAccessTokenService {
  openSilentAccess();
  const { identityKey } = testIdentityScope();
  const tokenService = new KpwAccessTokenService({
    fetchAccessToken: async () => ({
      access_token: tokens.length > 1 ? tokens.shift() : tokens[0],
      expires_in: 3600,
      corpId: 'acme',
    }),
  });
  activateKpwManagedAuth({ identity: { identityKey, epoch: 1 }, tokenService });
  return tokenService;
}

export function openSilentAccess(): void {
  const registry = getGateRegistry();
  onTestFinished(() => registry.unsealRegistry());
  registry.open({
    userId: 'ann',
    clientVersion: '1.0.0',
    sourceKey: 'test',
    getAuthToken: async () => 'token',
    isCurrent: () => true,
  });
  registry.seal({
    isConfirmed: () => true,
    getValue: (_namespace, key) => (key === 'kpw.silent-access' ? { enabled: true } : undefined),
    watch: () => {},
  });
}
