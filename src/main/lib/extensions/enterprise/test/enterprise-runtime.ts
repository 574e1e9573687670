import { mkdirSync } from 'node:fs';
import path from 'node:path';
import { onTestFinished } from 'vitest';
import { NuvikWorkApiSession } from '#main/auth/api/api-session.ts';
import {
  captureLocalIdentityScope,
  getChatIdentityScope,
  runWithChatIdentityScope,
} from '#main/auth/identity/scope.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { serviceOrigins } from '#shared/profile/origins.ts';
import type {
  CapabilitySettings,
  ManagedResourcesNotice,
} from '#shared/skills/enterprise-market.ts';
import { openTestDatabase } from '#test/database.ts';
import { installTestIdentity, testIdentityScope } from '#test/identity.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { IdentityExtensionStore } from '../../identity-extensions/identity-extension-store.ts';
import { DeliveryGate } from '../delivery/delivery-gate.ts';
import { createLoadingGate } from '../../organization/loading-gate.ts';
import { ManagedRegistry } from '../delivery/managed-registry.ts';
import { createEnterpriseServices } from '../enterprise-services.ts';
import { MarketplaceApiClient } from '../market/marketplace-api-client.ts';

export const organizationId = 'org-harbour';

interface Member {
  id: string;
  userId: string;
}

interface LocalBackend {
  accounts: { identities: Member[] };
  organisationMarket: {
    states: { update: (id: string, change: () => { required: Required }) => void };
  };
  fetch: typeof fetch;
  signIn: (identity?: never) => { accessToken: string };
  close: () => Promise<void>;
}

interface Required {
  skills: string[];
  plugins: string[];
  connectors: string[];
  entries: unknown[];
}

/** Starts the organisation's services for one of its members, against the local back end, until the test ends. */
export async function startEnterpriseRuntime<Backend extends LocalBackend>(
  startBackend: (options: { folder: string }) => Promise<Backend>,
) {
  openTestDatabase();
  const backendFolder = temporaryDirectory();
  const backend = await startBackend({ folder: backendFolder });
  onTestFinished(() => backend.close());
  onTestFinished(installTestIdentity());
  const scope = testIdentityScope();
  const member = backend.accounts.identities.find(({ id }) => id === 'local-harbour')!;
  const { accessToken } = backend.signIn(member as never);
  const home = temporaryDirectory();
  const personalSkills = path.join(home, 'skills');
  mkdirSync(personalSkills);
  const store = new IdentityExtensionStore({
    root: (identityKey) => path.join(home, 'extensions', Buffer.from(identityKey).toString('hex')),
  });
  const clock = { now: Date.now() };
  const notices: ManagedResourcesNotice[] = [];
  const events: Record<string, unknown>[] = [];
  const settings = new Map<string, CapabilitySettings>();
  const tokens = {
    ensureFreshAccessToken: async () => accessToken,
    recoverAccessTokenFromUnauthorized: async () => null,
  };
  const api = new MarketplaceApiClient({
    baseUrl: () => serviceOrigins.api,
    getClientHeaders: () => ({}),
    createSession: (config) =>
      new NuvikWorkApiSession({
        config,
        fetchImpl: backend.fetch,
        resolveAuthManager: () => tokens,
      }),
  });
  const gate = createLoadingGate({ now: () => clock.now });
  const services = createEnterpriseServices({
    accounts: () => ({
      getUser: () =>
        ({ id: member.userId, name: 'Alex', isBiz: true, orgId: organizationId }) as never,
      getAuthSessionGeneration: () => 1,
      isIdentityCalibrated: () => true,
      calibrateIdentity: async () => 'success',
      ...tokens,
    }),
    forceLogout: { executeForceLogout: async () => 'completed' },
    api,
    connectorApi: api,
    premium: () => undefined,
    isLegacyMarketFallbackBlocked: () => false,
    isPremiumEdition: () => false,
    fetchMarketplaceConfig: async () => {
      throw new Error('not used');
    },
    lastSettings: {
      read: (id) => settings.get(id),
      write: (id, value) => void settings.set(id, value),
    },
    store,
    deliveryGate: new DeliveryGate({ registry: new ManagedRegistry(), gate }),
    connectorHost: () => undefined,
    personalDirectories: (type) => (type === 'skill' ? [personalSkills] : []),
    withSourceWrite: (_root, write) => write(),
    observePluginInstall: {
      run: (_operation, install) => install(),
      outcomeOf: () => 'failure',
    },
    getInstallScope: () => 'scope',
    onManagedSetChanged: (notice) => void notices.push(notice),
    fetch: backend.fetch,
    tracking: { trackImmediate: async (event) => events.push(event) > 0 },
    client: 'desktop',
    captureOwner: () => captureLocalIdentityScope(getChatIdentityScope()),
    now: () => clock.now,
    log,
  });
  onTestFinished(
    store.setActivationCheck((...target) => services.deliveryGate.isActive(...target)),
  );
  return {
    backend,
    backendFolder,
    api,
    scope,
    store,
    services,
    gate,
    clock,
    notices,
    events,
    personalSkills,
    run: <Result>(work: () => Result): Result => runWithChatIdentityScope(scope, work),
    /** Changes what the organisation requires of its members. */
    require: (required: Partial<Required>) =>
      backend.organisationMarket.states.update(organizationId, () => ({
        required: { skills: [], plugins: [], connectors: [], entries: [], ...required },
      })),
    converge: () => services.delivery.converge({ scope, organizationId, userId: member.userId }),
  };
}
