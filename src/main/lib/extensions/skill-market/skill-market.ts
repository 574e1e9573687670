import path from 'node:path';
import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import {
  assertLocalIdentityScope,
  captureDataOwner,
  getChatIdentityScope,
} from '#main/auth/identity/scope.ts';
import { getServiceEndpoints } from '#main/lib/config/endpoints/service-endpoints.ts';
import {
  getOrganizationApiBaseUrl,
  getSkillApiBaseUrl,
} from '#main/lib/config/endpoints/service-urls.ts';
import { getNuvikWorkClientHeaders } from '#main/lib/config/product-api/api-config.ts';
import {
  getDeviceUserDataDir,
  getManagedSkillsDir,
  getPersonalSkillsDir,
} from '#main/lib/data/paths/path-manager.ts';
import { t } from '#main/lib/desktop/language.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { getNetworkRuntime } from '#main/lib/network/network-runtime.ts';
import { trackingService } from '#main/lib/observability/tracking-service.ts';
import { getClientApprovals } from '#main/lib/permissions/hooks/hooks.ts';
import { getProfileOverrideService } from '#main/lib/remote-config/profile-override/profile-override.ts';
import { applicationDirectory } from '#main/lib/system/application-directory.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { isEnterpriseShareId } from '#shared/skills/enterprise-share-id.ts';
import { RecoveredRoots } from '../plugins/package/recovered-roots.ts';
import { createMarketplaceApiClient } from '../enterprise/market/create-api-client.ts';
import { enterpriseSkillSubmissionPackageFacade } from './submissions/skill-package.ts';
import { enterpriseJupaUploadProvider } from './submissions/upload-provider.ts';
import { getIdentityExtensionStore } from '../identity-extensions/identity-extension-store.ts';
import { withPluginRuntimeSourceWrite } from '../plugin-runtime/source-watchers/active-watchers.ts';
import {
  capturePublicConnectorMarketContext,
  resolvePublicMarketIndustry,
} from '../skill-hub/market-context.ts';
import { createNativeSkillHubReader } from '../skill-hub/skill-hub-reader.ts';
import { getBuiltinSkillsSourceDirs } from '../skills/builtin-sources.ts';
import { skillFolderPath } from '../skills/skill-directories.ts';
import { getSkillService, moveToUserTrash } from '../skill-management/skill-service.ts';
import { withSkillDirectoryWatcherPaused } from '../skill-management/skill-directory-watcher.ts';
import { ConnectorSkills } from './connector-skills/connector-skills.ts';
import { formatSkillOperationError } from './format-error.ts';
import { HubMarketReader } from '../skill-hub/hub-market-reader.ts';
import { SkillIconCache } from './icons/icon-cache.ts';
import { filterIndustryVisibleSkills } from './industry-visibility.ts';
import { createCountedInstaller } from './install/counted-installer.ts';
import { InstallServiceImpl } from './install/install-service.ts';
import { SkillPackageCache } from './install/package-cache.ts';
import { MarketSkillCards } from './market-cards.ts';
import { SkillMarketInstalls } from './market-installs.ts';
import { defaultRequestOptions } from './market-requests.ts';
import { MarketServiceImpl } from './market-service.ts';
import { SkillInstallPreviews } from './sharing/install-previews.ts';
import { SkillInstallResolver } from './sharing/resolved-install.ts';
import { ShareServiceImpl } from './sharing/share-service.ts';
import { SkillApiClientImpl } from './skill-api-client.ts';
import { resolveMarketCacheFile, SkillCacheManagerImpl } from './skill-cache.ts';
import { PublicSkillSubmissionService } from './submissions/public-skill-submissions.ts';
import { SkillUploads } from './upload/skill-uploads.ts';

export type SkillMarket = ReturnType<typeof createSkillMarket>;

/** The folders of the users' skills in which nothing is left of an interrupted installation. */
export const recoveredSkillRoots = new RecoveredRoots();

let instance: SkillMarket | undefined;

export function getSkillMarket(): SkillMarket {
  instance ??= createSkillMarket();
  return instance;
}

/** Removes the uploads that wait for a decision. */
export async function closeSkillMarket(): Promise<void> {
  await instance?.uploads.close();
}

/** What the clients of all public markets have in common. */
export function createMarketRequestDeps(userAgent: string, category: string) {
  return {
    ...defaultRequestOptions,
    userAgent,
    getClientHeaders: (appModeId?: string) =>
      getNuvikWorkClientHeaders({ appModeId, projectEnv: process.env.NUVIKWORK_PROJECT_ENV }),
    log: createCategoryLogger(category),
  };
}

export function createHubMarketReader(): HubMarketReader {
  return new HubMarketReader({
    createReader: (timeoutMs, appModeId, beforeSend) =>
      createNativeSkillHubReader(timeoutMs, appModeId, beforeSend),
  });
}

/** Returns the identity to work for, or undefined where all accounts share their skills. */
export function captureMarketScope(): LocalIdentityScope | undefined {
  return captureDataOwner(getChatIdentityScope());
}

export function getMarketCacheFile(kind: 'skills' | 'plugins'): string {
  const endpoints = getServiceEndpoints();
  return resolveMarketCacheFile(path.join(getDeviceUserDataDir(), 'Cache', kind), kind, {
    environment: endpoints.getDeploymentEnvironment(),
    services: endpoints.getDeploymentServices(),
  });
}

function getIconsCacheDir(): string {
  return path.join(getDeviceUserDataDir(), 'Cache', 'skills', 'icons');
}

function getPackagesCacheDir(): string {
  return path.join(getDeviceUserDataDir(), 'Cache', 'skills', 'packages');
}

export const fetchFromMarket: typeof globalThis.fetch = (input, init) =>
  getNetworkRuntime().getFetch()(input as string, init);

function createSkillMarket() {
  const log = createCategoryLogger('SkillMarket');
  const skills = getSkillService();
  const listInstalled = () => skills.list();
  const captureIndustry = capturePublicConnectorMarketContext;
  const withRootWrite = <Result>(root: string, write: () => Promise<Result>): Promise<Result> =>
    withSkillDirectoryWatcherPaused(root, () => withPluginRuntimeSourceWrite(root, write));

  const api = new SkillApiClientImpl({
    ...createMarketRequestDeps('NuvikWork-SkillMarket/1.0', 'SkillMarket'),
    getBaseUrl: getSkillApiBaseUrl,
    hub: createHubMarketReader(),
    readInstallScope,
  });
  const cache = new SkillCacheManagerImpl({
    kind: 'skill',
    getFile: () => getMarketCacheFile('skills'),
    getAppModeId: () => AppProfile.appModeId,
    idOf: ({ id }) => id,
    now: Date.now,
    log,
  });
  const market = new MarketServiceImpl({ api, cache, listInstalled, now: Date.now, log });
  const icons = new SkillIconCache({
    getDirectory: getIconsCacheDir,
    fetch: fetchFromMarket,
    log,
  });
  const installer = new InstallServiceImpl({
    cache: new SkillPackageCache({ getDirectory: getPackagesCacheDir, log }),
    getUserRoot: getPersonalSkillsDir,
    getBuiltinRoots: () => [
      getManagedSkillsDir(),
      ...getBuiltinSkillsSourceDirs(applicationDirectory()),
    ],
    withRootWrite,
    fetch: fetchFromMarket,
    moveToTrash: moveToUserTrash,
    approvals: getClientApprovals(),
    recovered: recoveredSkillRoots,
    log,
  });
  const countedInstaller = createCountedInstaller(installer, (event) =>
    trackingService.track(event),
  );
  const resolver = new SkillInstallResolver({
    getSkill: (skillId, industry) => market.getDetail(skillId, industry),
    getSharedSkillDetail: (shareId) => api.getSharedSkillDetail(shareId),
    captureIndustry,
    now: Date.now,
  });
  const captureScope = captureMarketScope;
  const previews = new SkillInstallPreviews({ resolver, captureScope, now: Date.now });
  const sharing = new ShareServiceImpl({
    api,
    upload: (credentials, zip, fileName) =>
      enterpriseJupaUploadProvider.upload(credentials, zip, fileName),
    installer: countedInstaller,
    resolver,
    previews,
    captureScope,
    getUserRoot: getPersonalSkillsDir,
    managedSkillPath(folderName) {
      const scope = captureScope();
      return scope
        ? getIdentityExtensionStore().packagePath(scope, 'skills', folderName)
        : skillFolderPath(getManagedSkillsDir(), folderName);
    },
    isBuiltinSkill: async (folderName) =>
      (await skills.builtins.listFolderNames()).includes(folderName),
    isEnterpriseShareId,
    findOrganizationSkill: async (folderName) => {
      const scope = captureScope();
      return scope && getIdentityExtensionStore().find(scope, 'skills', folderName);
    },
    log,
  });
  const connectorSkills = new ConnectorSkills({
    installer,
    getUserRoot: getPersonalSkillsDir,
    withRootWrite,
    formatError: formatSkillOperationError,
    log,
  });
  const submissions = new PublicSkillSubmissionService({
    client: createMarketplaceApiClient(getExtensionOrganizationApiBaseUrl),
    packages: enterpriseSkillSubmissionPackageFacade,
    uploads: enterpriseJupaUploadProvider,
    getAccount,
    captureIdentity() {
      const scope = captureScope();
      return () => {
        if (scope) assertLocalIdentityScope(scope);
      };
    },
  });
  const filterByIndustry = <Skill extends object>(list: readonly Skill[]): Promise<Skill[]> =>
    filterIndustryVisibleSkills(list, getSelectedIndustry, {
      getIndustryMetadata: (skillId) => market.getIndustryMetadata(skillId),
      findCachedSkill: async (skillId) => (await cache.getCachedSkill(skillId))?.item,
    });
  return {
    api,
    market,
    icons,
    installer,
    previews,
    sharing,
    connectorSkills,
    submissions,
    filterByIndustry,
    cards: new MarketSkillCards({ market, captureIndustry }),
    installs: new SkillMarketInstalls({
      installer: countedInstaller,
      resolver,
      previews,
      listInstalled,
      captureScope,
    }),
    uploads: new SkillUploads({
      choose: chooseSkill,
      installer,
      skills,
      captureScope,
    }),
  };
}

/** Returns the service that takes submissions from users of the public markets. */
export function getExtensionOrganizationApiBaseUrl(): string {
  const services = getServiceEndpoints().getDeploymentServices();
  return services?.extensionMarketBaseUrl ?? getOrganizationApiBaseUrl();
}

export function getSelectedIndustry(): string | undefined {
  return resolvePublicMarketIndustry(getProfileOverrideService().getCurrentPayload().snapshot);
}

function getAccount() {
  const accounts = getAuthManagerV2();
  const { id = '', name } = accounts.getUser() ?? {};
  const userId = id.trim();
  const isPersonalVersion = accounts.getUserPlan()?.isPersonalVersion ?? false;
  return userId ? { userId, name, isPersonalVersion } : undefined;
}

function readInstallScope() {
  const accounts = getAuthManagerV2();
  const user = accounts.getUser();
  return {
    isSignedIn: accounts.isAuthenticated(),
    isCalibrated: accounts.isIdentityCalibrated(),
    openApiBase: getServiceEndpoints().getOpenApiBaseOverride(),
    premiumMarketBase: AppProfile.bizSource('marketplace', 'premiumMarketApiBaseUrl'),
    userId: user?.id,
    organizationId: user?.orgId,
    teamId: user?.teamId,
    identityTarget: accounts.getLocalIdentityStatus().scope?.identityKey,
  };
}

async function chooseSkill(kind: 'file' | 'folder'): Promise<string | undefined> {
  const { dialogs, windows } = getShell();
  const filters =
    kind === 'file' ? [{ name: t('skills.files'), extensions: ['zip', 'skill', 'md'] }] : undefined;
  const [chosen] = await dialogs.open(windows.focused() ?? null, { kind, filters });
  return chosen;
}
