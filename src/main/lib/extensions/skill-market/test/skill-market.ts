import { mkdirSync, renameSync } from 'node:fs';
import path from 'node:path';
import { onTestFinished } from 'vitest';
import { NuvikWorkApiSession } from '#main/auth/api/api-session.ts';
import { captureLocalIdentityScope } from '#main/auth/identity/scope.ts';
import type { TrackingEvent } from '#main/lib/observability/tracking-transport.ts';
import type { ClientApprovals } from '#main/lib/permissions/hooks/client-approvals.ts';
import type { NuvikWorkApiConfig } from '#main/lib/config/product-api/api-config.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { marketPrefix } from '#shared/extension-market/paths.ts';
import { serviceOrigins } from '#shared/profile/origins.ts';
import { installTestIdentity } from '#test/identity.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { EnterpriseJupaUploadProvider } from '../submissions/upload-provider.ts';
import { RecoveredRoots } from '../../plugins/package/recovered-roots.ts';
import { createNativeSkillHubReader } from '../../skill-hub/skill-hub-reader.ts';
import { scanSkillsRoot } from '../../skills/scan-skills-root.ts';
import { HubMarketReader } from '../../skill-hub/hub-market-reader.ts';
import { createCountedInstaller } from '../install/counted-installer.ts';
import { InstallServiceImpl } from '../install/install-service.ts';
import { SkillPackageCache } from '../install/package-cache.ts';
import { SkillMarketInstalls } from '../market-installs.ts';
import { MarketServiceImpl } from '../market-service.ts';
import { SkillInstallPreviews } from '../sharing/install-previews.ts';
import { SkillInstallResolver } from '../sharing/resolved-install.ts';
import { ShareServiceImpl } from '../sharing/share-service.ts';
import { SkillApiClientImpl } from '../skill-api-client.ts';
import { SkillCacheManagerImpl } from '../skill-cache.ts';

interface LocalBackend {
  fetch: typeof fetch;
  signIn: () => { accessToken: string };
}

/** Returns the text of a SKILL.md. */
export const document = (name: string, version = '1.0.0', rest = 'Do it.') =>
  `---\nname: ${name}\ndescription: Does it\nversion: ${version}\n---\n${rest}\n`;

/** Opens the skill market of a signed-in identity against the local back end. */
export function openSkillMarket(
  backend: LocalBackend,
  {
    fetchPackage = backend.fetch,
    approvePackageDirectory = async () => undefined,
  }: { fetchPackage?: typeof fetch } & Partial<
    Pick<ClientApprovals, 'approvePackageDirectory'>
  > = {},
) {
  onTestFinished(installTestIdentity());
  const home = temporaryDirectory();
  const userRoot = path.join(home, 'skills');
  const builtinRoot = path.join(home, 'builtin');
  const { accessToken } = backend.signIn();
  const { fetch } = backend;
  const tokens = {
    ensureFreshAccessToken: async () => accessToken,
    recoverAccessTokenFromUnauthorized: async () => null,
  };
  const captureScope = captureLocalIdentityScope;
  const requests = {
    userAgent: 'test',
    timeoutMs: 5000,
    retryCount: 0,
    getClientHeaders: () => ({}),
    createSession: (config: NuvikWorkApiConfig) =>
      new NuvikWorkApiSession({ config, fetchImpl: fetch, resolveAuthManager: () => tokens }),
    wait: async () => {},
    log,
  };
  const hub = new HubMarketReader({
    createReader: (timeoutMs, appModeId, beforeSend) =>
      createNativeSkillHubReader(timeoutMs, appModeId, beforeSend, {
        deploymentServices: () => ({ apiBaseUrl: serviceOrigins.api }),
        authRealm: () => 'standard',
        productBaseUrl: () => serviceOrigins.api,
        tokens: () => tokens,
        fetch,
      }),
  });
  const api = new SkillApiClientImpl({
    ...requests,
    hub,
    getBaseUrl: () => serviceOrigins.api + marketPrefix,
    readInstallScope: () => ({ isSignedIn: true, isCalibrated: true }),
  });
  const listInstalled = async () =>
    (await scanSkillsRoot(userRoot, { log, parsed: new Map() })).map((skill) => ({
      ...skill,
      source: 'user' as const,
    }));
  const cache = new SkillCacheManagerImpl({
    kind: 'skill',
    getFile: () => path.join(home, 'cache', 'skills.json'),
    getAppModeId: () => 'standard',
    idOf: ({ id }) => id,
    now: Date.now,
    log,
  });
  const market = new MarketServiceImpl({ api, cache, listInstalled, now: Date.now, log });
  const trash = path.join(home, 'trash');
  const installer = new InstallServiceImpl({
    cache: new SkillPackageCache({ getDirectory: () => path.join(home, 'packages'), log }),
    getUserRoot: () => userRoot,
    getBuiltinRoots: () => [builtinRoot],
    withRootWrite: (_root, write) => write(),
    fetch: fetchPackage,
    async moveToTrash(directory, name) {
      mkdirSync(trash, { recursive: true });
      renameSync(directory, path.join(trash, name));
    },
    approvals: { approvePackageDirectory },
    recovered: new RecoveredRoots(),
    log,
  });
  const tracked: TrackingEvent[] = [];
  const countedInstaller = createCountedInstaller(installer, (event) => void tracked.push(event));
  const captureIndustry = (code: string) => ({
    code,
    isCurrent: () => true,
    assertCurrent: () => {},
  });
  const resolver = new SkillInstallResolver({
    getSkill: (skillId, industry) => market.getDetail(skillId, industry),
    getSharedSkillDetail: (shareId) => api.getSharedSkillDetail(shareId),
    captureIndustry,
    now: Date.now,
  });
  const previews = new SkillInstallPreviews({ resolver, captureScope, now: Date.now });
  const uploads = new EnterpriseJupaUploadProvider({ fetchImpl: fetch });
  const sharing = new ShareServiceImpl({
    api,
    upload: (credentials, zip, fileName) => uploads.upload(credentials, zip, fileName),
    installer: countedInstaller,
    resolver,
    previews,
    captureScope,
    getUserRoot: () => userRoot,
    managedSkillPath: (folderName) => path.join(builtinRoot, folderName),
    isBuiltinSkill: async () => false,
    isEnterpriseShareId: () => false,
    findOrganizationSkill: async () => undefined,
    log,
  });
  const installs = new SkillMarketInstalls({
    installer: countedInstaller,
    resolver,
    previews,
    listInstalled,
    captureScope,
  });
  return {
    home,
    userRoot,
    trash,
    builtinRoot,
    requests,
    hub,
    api,
    market,
    installer,
    previews,
    sharing,
    installs,
    uploads,
    listInstalled,
    tracked,
  };
}
