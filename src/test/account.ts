import path from 'node:path';
import { AccountService } from '#main/auth/account-service.ts';
import { NuvikWorkApiSession } from '#main/auth/api/api-session.ts';
import { AuthManager } from '#main/auth/auth-manager.ts';
import { AuthStore, type AuthStoreDeps } from '#main/auth/credential/auth-store.ts';
import { createIdentityEncryptionProvider } from '#main/auth/credential/identity-safe-storage.ts';
import { createApiConfigFor } from '#main/lib/config/product-api/api-config.ts';
import type { Secrets } from '#platform/shell/api.ts';
import { SecretBox } from '#platform/shell/native/secret-box.ts';
import { startTestBackend, type TestBackend } from '#services/local-backend/test-backend.ts';
import { silentLogger } from '#shared/logger.ts';
import { productionLogin } from '#shared/profile/manifest/browser-login-deployments.ts';
import type { BrowserLoginDeployment } from '#shared/profile/deployments.ts';
import { premiumOrigins, serviceOrigins } from '#shared/profile/origins.ts';
import { profileDefinition } from '#shared/profile/profile-definition.ts';
import { whenFinished } from './finish.ts';
import { temporaryDirectory } from './temporary.ts';

export interface TestAccount {
  backend: TestBackend;
  manager: AuthManager;
  /** Calls the back end as the signed-in user. */
  api: NuvikWorkApiSession;
  /** Signs in again, as this identity. */
  signInAs: (identity: string) => Promise<void>;
}

/** Starts a local back end and signs in to it until the test ends. `identity` is a choice on the sign-in page. */
export async function signInTestAccount(
  identity = 'local',
  options: Parameters<typeof startTestBackend>[0] = {},
): Promise<TestAccount> {
  const backend = await startTestBackend(options);
  whenFinished(() => backend.close());
  let chosen = identity;
  const manager = createTestAuthManager({
    backend,
    browser: (authUrl) => chooseIdentity(backend, chosen)(authUrl),
  });
  const signInAs = async (next: string): Promise<void> => {
    chosen = next;
    await manager.startBrowserLogin();
    await manager.waitForLogin();
  };
  await signInAs(identity);
  const api = new NuvikWorkApiSession({
    config: createApiConfigFor(serviceOrigins.api),
    fetchImpl: backend.fetch,
    resolveAuthManager: () => manager,
  });
  return { backend, manager, api, signInAs };
}

interface TestAuthManagerOptions {
  backend: Pick<TestBackend, 'fetch'>;
  /** Receives the address of the sign-in page. */
  browser?: (authUrl: string) => Promise<void>;
  directory?: string;
  login?: BrowserLoginDeployment;
  secrets?: Secrets;
  track?: (event: Record<string, unknown>) => void;
}

/** Creates and starts an account manager, as a start of the application does. */
export function createTestAuthManager({
  backend: { fetch },
  browser = async () => {},
  directory = temporaryDirectory(),
  login = productionLogin,
  secrets = createTestSecrets(directory),
  track = () => {},
}: TestAuthManagerOptions): AuthManager {
  const deployment = () => login;
  const premium = premiumOrigins.production;
  let sessionOrigin: string | undefined;
  const manager = new AuthManager({
    store: createTestAuthStore(directory, {
      deployment,
      encryption: createIdentityEncryptionProvider(() => secrets),
    }),
    keyringCheckMs: 20,
    services: {
      deployment,
      premiumDeployment: () => ({
        accountOrigin: premium,
        apiOrigin: premium,
        clientId: 'premium',
      }),
      fetch,
    },
    accounts: new AccountService({
      deployment,
      createConfig: createApiConfigFor,
      fetch,
    }),
    authorities: () => profileDefinition.static.auth,
    profileDeployment: () => 'saas',
    profileGeneration: () => 0,
    bindSessionOrigin: (origin) => (sessionOrigin = origin),
    openApiBaseOverride: () => sessionOrigin,
    openSignInPage: browser,
    language: () => 'en',
    track,
    log: silentLogger,
  });
  whenFinished(manager.start());
  return manager;
}

export function createTestAuthStore(directory: string, deps?: Partial<AuthStoreDeps>): AuthStore {
  const secrets = createTestSecrets(directory);
  return new AuthStore({
    file: path.join(directory, 'auth.dat'),
    encryption: createIdentityEncryptionProvider(() => secrets),
    deployment: () => productionLogin,
    authorities: () => profileDefinition.static.auth,
    defaultAuthority: () => serviceOrigins.api,
    log: silentLogger,
    ...deps,
  });
}

export function createTestSecrets(directory: string): SecretBox {
  const openKeyring = (): never => {
    throw new Error('Tests use no keyring');
  };
  return new SecretBox({ openKeyring, keyFile: path.join(directory, 'key'), log: silentLogger });
}

/** Returns a browser that picks the identity on the sign-in page, over plain HTTP on the loopback address. */
export function chooseIdentity(backend: TestBackend, identity = 'local') {
  return async (authUrl = ''): Promise<void> => {
    const { hostname, pathname, search } = new URL(authUrl);
    const port = backend.addressMap.hosts[hostname];
    const body = new URLSearchParams({ identity });
    await fetch(`http://127.0.0.1:${port}${pathname}${search}`, { method: 'POST', body });
  };
}
