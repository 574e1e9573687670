import { stat } from 'node:fs/promises';
import path from 'node:path';
import type { ForceLogout } from '#main/auth/force-logout/force-logout.ts';
import {
  assertLocalIdentityScope,
  captureLocalIdentityScope,
  getChatIdentityScope,
} from '#main/auth/identity/scope.ts';
import type { TrackingService } from '#main/lib/observability/tracking-service.ts';
import { CodedError } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type {
  CapabilitySettings,
  ManagedResourcesNotice,
} from '#shared/skills/enterprise-market.ts';
import type { IdentityExtensionStore } from '../identity-extensions/identity-extension-store.ts';
import type { MarketplaceConfig } from '../organization/organization-api-client.ts';
import { type Accounts, EnterpriseMarketAuth } from './configuration/market-auth-context.ts';
import { MarketplaceConfiguration } from './configuration/marketplace-configuration.ts';
import { ZrvReauthentication } from './configuration/zrv-reauthentication.ts';
import type { EnterpriseConnectorHost } from './connector-host.ts';
import {
  DeliveryExecutor,
  type DeliveryIdentity,
  marketIdOf,
} from './delivery/delivery-executor.ts';
import type { DeliveryGate } from './delivery/delivery-gate.ts';
import { EnterpriseDelivery } from './delivery/enterprise-delivery.ts';
import { trackItemResult } from './delivery/item-tracking.ts';
import { ManagedRegistry } from './delivery/managed-registry.ts';
import { type ManagedResourceType, parseManifest } from './delivery/manifest.ts';
import { DownloadStatsReporter } from './install/download-stats.ts';
import { EnterprisePackages } from './install/enterprise-packages.ts';
import { EnterpriseMarketplaceInstallService } from './install/install-service.ts';
import { downloadPackageZip, type PackageRequest } from './install/package-download.ts';
import { PackagePreviews } from './install/package-previews.ts';
import { enterpriseFolderName } from './install/package-records.ts';
import type { ObserveInstall } from './install/observe-plugin-install.ts';
import { EnterpriseConnectors } from './market/enterprise-connectors.ts';
import type { MarketplaceApiClient } from './market/marketplace-api-client.ts';
import { EnterpriseMarketplaceService } from './market/marketplace-service.ts';
import type { PremiumMarket } from './market/premium-market.ts';
import { installSharedSkillPackage } from './sharing/install-shared-skill.ts';
import type { ShareInstaller } from '../skill-market/sharing/share-grants.ts';

export interface EnterpriseServicesDeps {
  accounts: () => Accounts;
  forceLogout: Pick<ForceLogout, 'executeForceLogout'>;
  api: MarketplaceApiClient;
  connectorApi: MarketplaceApiClient;
  premium: () => PremiumMarket | undefined;
  isLegacyMarketFallbackBlocked: () => boolean;
  isPremiumEdition: () => boolean;
  fetchMarketplaceConfig: (organizationId: string) => Promise<MarketplaceConfig>;
  lastSettings: {
    read: (organizationId: string) => CapabilitySettings | undefined;
    write: (organizationId: string, settings: CapabilitySettings) => void;
  };
  store: IdentityExtensionStore;
  deliveryGate: DeliveryGate;
  connectorHost: () => EnterpriseConnectorHost | undefined;
  /** Returns the directories in which the user keeps skills or plugins of their own. */
  personalDirectories: (type: ManagedResourceType) => readonly string[];
  withSourceWrite: <Result>(root: string, write: () => Promise<Result>) => Promise<Result>;
  observePluginInstall: ObserveInstall;
  /** Identifies the signed-in account, its organisation and the market. */
  getInstallScope: () => string;
  onManagedSetChanged: (notice: ManagedResourcesNotice) => void;
  fetch: typeof globalThis.fetch;
  tracking: Pick<TrackingService, 'trackImmediate'>;
  client: string;
  /** Returns the identity that the caller works for, or undefined where all accounts share their extensions. */
  captureOwner: () => LocalIdentityScope | undefined;
  now: () => number;
  log: CategoryLogger;
}

export type EnterpriseServices = ReturnType<typeof createEnterpriseServices>;

const manifestPath = '/api/v1/organizations/current/auto-install-manifest';

/** Builds the services for what an organisation offers and installs, and connects them to each other. */
export function createEnterpriseServices(deps: EnterpriseServicesDeps) {
  const { accounts, api, store, deliveryGate, connectorHost, fetch, captureOwner, now, log } = deps;
  const requireScope = (): LocalIdentityScope => captureLocalIdentityScope(getChatIdentityScope());
  const captureGuard = (): (() => void) => {
    const scope = captureOwner();
    return () => {
      if (scope) assertLocalIdentityScope(scope);
    };
  };
  const organizationId = (): string | undefined => accounts().getUser()?.orgId ?? undefined;
  const downloadZip = (request: PackageRequest) => downloadPackageZip(request, { fetch, log });

  const marketplace = new EnterpriseMarketplaceService({
    ...deps,
    account: () => ({
      organizationId: organizationId(),
      isEnterprise: accounts().getUser()?.isBiz === true,
    }),
    captureGuard,
    connectors: new EnterpriseConnectors({
      api: deps.connectorApi,
      organizationId,
      captureGuard,
      registry: () => connectorHost()?.registry,
    }),
  });
  const configuration = new MarketplaceConfiguration({
    organizationId,
    captureGuard,
    fetch: deps.fetchMarketplaceConfig,
    captureOwner,
    log,
  });

  const registry = new ManagedRegistry();
  /** Throws for a folder that the organisation manages for the current identity. */
  const assertReplaceable = (type: 'skills' | 'plugins', folderName: string): void => {
    const resourceType = type === 'skills' ? 'skill' : 'expert_kit';
    const isManaged = registry
      .list(requireScope().identityKey)
      .some((record) => record.resourceType === resourceType && record.folderName === folderName);
    if (isManaged) throw new CodedError('MANAGED_RESOURCE_LOCKED');
  };
  const packages = new EnterprisePackages(deps);
  const installs = new EnterpriseMarketplaceInstallService({
    ...deps,
    marketplace,
    packages,
    previews: new PackagePreviews({ downloadZip }),
    downloadZip,
    downloadStatsReporter: new DownloadStatsReporter(deps),
    requireScope,
    captureGuard,
    getOrgId: organizationId,
    assertReplaceable,
    getNowIso: () => new Date(now()).toISOString(),
    toMarketServers: (connector) => connectorHost()?.registry.toMarketServers(connector) ?? [],
  });
  const delivery = new EnterpriseDelivery({
    readManifest: async ({ scope }: DeliveryIdentity) =>
      parseManifest(await api.get(manifestPath, undefined, () => assertLocalIdentityScope(scope))),
    registry,
    executor: new DeliveryExecutor({
      store,
      packages,
      resolveDownload: (...request) => marketplace.resolveAuthorizeDownloadInfo(...request),
      download: downloadZip,
      connectors: () => connectorHost()?.managed,
      now,
    }),
    gate: deliveryGate,
    resolveFolderName: ({ resource_id: id }) => enterpriseFolderName(id),
    isOccupied: async (folderName, type) => {
      const directories = deps.personalDirectories(type);
      const found = await Promise.all(directories.map((root) => isDirectory(root, folderName)));
      return found.includes(true);
    },
    isInstalled: async ({ scope }, record) => {
      const { resourceType, folderName } = record;
      if (resourceType === 'connector') {
        return connectorHost()?.managed.has(scope, marketIdOf(record)) ?? true;
      }
      const kind = resourceType === 'skill' ? 'skills' : 'plugins';
      return isDirectory(store.packagePath(scope, kind, folderName));
    },
    trackItemResult: (result) => trackItemResult(result, deps),
    onManagedSetChanged: deps.onManagedSetChanged,
    now,
    log,
  });
  return {
    marketplace,
    configuration,
    packages,
    installs,
    delivery,
    deliveryGate,
    assertReplaceable,
    requireScope,
    captureGuard,
    organizationId,
    marketAuth: new EnterpriseMarketAuth({
      ...deps,
      reauthentication: new ZrvReauthentication(),
    }),
    shareInstaller: {
      getInstallScope: deps.getInstallScope,
      performEnterpriseSkillShareInstall: (request, grant, bytes) =>
        installSharedSkillPackage(request, grant, bytes, {
          store,
          packages,
          requireScope,
          organizationId,
          assertReplaceable,
        }),
    } satisfies ShareInstaller,
  };
}

async function isDirectory(root: string, name = ''): Promise<boolean> {
  const found = await stat(path.join(root, name)).catch(() => undefined);
  return found?.isDirectory() ?? false;
}
