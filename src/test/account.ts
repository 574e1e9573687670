import path from 'node:path';
import { onTestFinished } from 'vitest';
import { AccountService } from '#main/auth/account-service.ts';
import { NuvikWorkApiSession } from '#main/auth/api/api-session.ts';
import { AuthManager } from '#main/auth/auth-manager.ts';
import { AuthStore } from '#main/auth/credential/auth-store.ts';
import { OAuthClient } from '#main/auth/sign-in/oauth-client.ts';
import { createNuvikWorkApiConfig } from '#main/lib/config/product-api/api-config.ts';
import { SecretBox } from '#platform/shell/native/secret-box.ts';
import { startTestBackend, type TestBackend } from '#services/local-backend/test-backend.ts';
import { silentLogger } from '#shared/logger.ts';
import { productionLogin } from '#shared/profile/deployments.ts';
import { serviceOrigins } from '#shared/profile/origins.ts';
import { profileDefinition } from '#shared/profile/profile-definition.ts';
import { temporaryDirectory } from './temporary.ts';

export interface TestAccount {
  backend: TestBackend;
  manager: AuthManager;
  /** Asks the back end as the signed-in user. */
  api: NuvikWorkApiSession;
  /** Signs in again, as this identity. */
  signInAs: (identity: string) => Promise<void>;
}

/**
 * Somebody who is signed in to a local back end, until the test ends. The identity is one of those that the
 * sign-in page offers.
 */
export async function signInTestAccount(identity = 'local'): Promise<TestAccount> {
  const backend = await startTestBackend();
  onTestFinished(() => backend.close());
  let chosen = identity;
  const manager = createTestAuthManager({
    backend,
    browser: (authUrl) => chooseIdentity(backend, chosen)(authUrl),
  });
  const signInAs = async (next: string): Promise<void> => {
    chosen = next;
    await manager.login.start();
    await manager.login.wait();
  };
  await signInAs(identity);
  const api = new NuvikWorkApiSession({
    config: createNuvikWorkApiConfig(() => serviceOrigins.api),
    fetchImpl: backend.fetch,
    resolveAuthManager: () => manager,
  });
  return { backend, manager, api, signInAs };
}

/** As after a start of the application. The browser is given the address of the sign-in page. */
export function createTestAuthManager({
  backend,
  browser = async () => {},
  directory = temporaryDirectory(),
}: {
  backend: Pick<TestBackend, 'fetch'>;
  browser?: (authUrl: string) => Promise<void>;
  directory?: string;
}): AuthManager {
  const { fetch } = backend;
  const log = silentLogger;
  const openKeyring = (): never => {
    throw new Error('Tests use no keyring');
  };
  const secrets = new SecretBox({ openKeyring, keyFile: path.join(directory, 'key'), log });
  const deployment = () => productionLogin;
  const manager = new AuthManager({
    store: new AuthStore({ file: path.join(directory, 'auth.dat'), secrets: () => secrets, log }),
    oauth: new OAuthClient({ deployment, fetch }),
    accounts: new AccountService({
      deployment,
      createConfig: (baseUrl) => createNuvikWorkApiConfig(() => baseUrl),
      fetch,
    }),
    authorities: () => profileDefinition.static.auth,
    profileDeployment: () => 'saas',
    profileGeneration: () => 0,
    bindSessionOrigin: () => {},
    openExternal: browser,
    language: () => 'en',
    track: () => {},
    log,
  });
  onTestFinished(manager.start());
  return manager;
}

/** Chooses somebody on the sign-in page, as the user's browser does: on this computer, without TLS. */
export function chooseIdentity(backend: TestBackend, identity = 'local') {
  return async (authUrl: string): Promise<void> => {
    const { hostname, pathname, search } = new URL(authUrl);
    const port = backend.addressMap.hosts[hostname];
    const body = new URLSearchParams({ identity });
    await fetch(`http://127.0.0.1:${port}${pathname}${search}`, { method: 'POST', body });
  };
}
