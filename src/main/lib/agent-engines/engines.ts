import path from 'node:path';
import { createApiSession, getAuthManagerV2 } from '#main/auth/accounts.ts';
import type { ApiRequestOptions } from '#main/auth/api/api-session.ts';
import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import { captureLocalIdentityScope } from '#main/auth/identity/scope.ts';
import { getServiceEndpoints } from '#main/lib/config/endpoints/service-endpoints.ts';
import { createNuvikWorkApiConfig } from '#main/lib/config/product-api/api-config.ts';
import type { ApiRequest } from '#main/lib/config/product-api/send-request.ts';
import {
  getDevizovevDir,
  getDevizovevPath,
  pathManager,
} from '#main/lib/data/paths/path-manager.ts';
import { getSetting } from '#main/lib/data/settings/settings.ts';
import { desktopApiIpc } from '#main/lib/desktop/ipc/desktop-api-ipc.ts';
import { getLanguage } from '#main/lib/desktop/language.ts';
import { getNetworkRuntime } from '#main/lib/network/network-runtime.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { isRecord } from '#shared/json.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { buildNuvikWorkGatewayEnv } from './gateway-environment.ts';
import { MainSessionRuntimes } from './main-session/main-session-runtimes.ts';
import { GatewayCredentials } from './model-gateway/gateway-credentials.ts';
import { ModelGateway } from './model-gateway/model-gateway.ts';
import { UtilityModelClient } from './model-gateway/utility-model-client.ts';
import type { CatalogModel } from './models/catalog-model.ts';
import { ModelCatalogService } from './models/model-catalog-service.ts';
import type { CatalogAccount } from './models/refresh-boundary.ts';
import { SessionModelRouteService } from './session-routes/session-model-route-service.ts';

let catalog: ModelCatalogService | undefined;
let routes: SessionModelRouteService | undefined;
let gateway: ModelGateway | undefined;
let utilityModels: UtilityModelClient | undefined;
let mainSessions: MainSessionRuntimes | undefined;

export function getModelCatalogService(): ModelCatalogService {
  catalog ??= new ModelCatalogService({
    captureIdentity: captureLocalIdentityScope,
    getAccount: getCatalogAccount,
    getProfileId: () => AppProfile.id,
    getEndpoint: () => getServiceEndpoints().getModelCatalogEndpoint(),
    getConfiguration: () => AppProfile.policy.modelCatalogRefreshConfiguration(),
    async fetchCatalog(scene) {
      // Names of models come in the language of the interface.
      const headers = { 'accept-language': getLanguage() };
      const query = { scene };
      const request = { method: 'GET', path: '/models/v2/chat-modes', query, headers };
      return (await askGateway(request)).data;
    },
    fileOf: (identityKey, scopeId) =>
      path.join(pathManager.getSdkResourceDir('model-catalog', identityKey), `${scopeId}.json`),
    isModelAllowed,
    mayBecomeEmpty: () => AppProfile.policy.flag('models.catalog.clearOnSuccessfulEmptyList'),
    onRefreshed: broadcastModelCatalogRefreshed,
    log: createCategoryLogger('ModelCatalog'),
  });
  return catalog;
}

export function getSessionModelRouteService(): SessionModelRouteService {
  routes ??= new SessionModelRouteService({
    catalog: getModelCatalogService(),
    getModelLevel,
    getThinkingLevel: () => readText('thinkingLevel'),
    getContextWindow,
    log: createCategoryLogger('ModelRoutes'),
  });
  return routes;
}

function getModelGateway(): ModelGateway {
  gateway ??= new ModelGateway({
    getOrigin: getGatewayOrigin,
    credentials: new GatewayCredentials({ request: askGateway }),
    fetch: getNetworkRuntime().getFetch(),
  });
  return gateway;
}

export function getUtilityModelClient(): UtilityModelClient {
  utilityModels ??= new UtilityModelClient({
    catalog: getModelCatalogService(),
    gateway: getModelGateway(),
  });
  return utilityModels;
}

export function getMainSessionRuntimes(): MainSessionRuntimes {
  mainSessions ??= new MainSessionRuntimes({
    catalog: getModelCatalogService(),
    gateway: getModelGateway(),
    configDirectory: getDevizovevDir,
    temporaryDirectory: () => getDevizovevPath('tmp'),
    language: getLanguage,
    log: createCategoryLogger('MainSession'),
  });
  return mainSessions;
}

function broadcastModelCatalogRefreshed(modelCount: number): void {
  desktopApiIpc.broadcast('model-catalog:refreshed', { timestamp: Date.now(), modelCount });
}

/** What the programs of skills and plugins need to ask the product's services. */
export function getGatewayEnvironment(): ReturnType<typeof buildNuvikWorkGatewayEnv> {
  return buildNuvikWorkGatewayEnv({
    resolveBaseUrl: () => getServiceEndpoints().resolveBaseUrl(),
    tokens: getAuthManagerV2(),
    log: createCategoryLogger('AgentEnvironment'),
  });
}

/** The model that the signed-in user has chosen for new conversations. */
export function getModelLevel(): string | undefined {
  return readText('modelLevel');
}

function readText(setting: string): string | undefined {
  const value = getSetting(setting);
  return typeof value === 'string' && value !== '' ? value : undefined;
}

/** The settings page that offers it belongs to deployments that switch it on. */
function getContextWindow(modeKey: string): number | undefined {
  if (!AppProfile.policy.flag('models.catalog.settingsEnabled')) return undefined;
  const windows = getSetting('modelContextWindows');
  const wanted = isRecord(windows) ? windows[modeKey] : undefined;
  return typeof wanted === 'number' ? wanted : undefined;
}

function getCatalogAccount(): CatalogAccount {
  const account = getAuthManagerV2().getCommittedAuthContextSnapshot();
  if (!account) throw new LocalIdentityError('IDENTITY_REQUIRED');
  const { accountId, orgId, teamId } = account;
  return { uid: accountId, organizationId: orgId, teamId };
}

function getGatewayOrigin(): string {
  return getServiceEndpoints().getModelCatalogEndpoint().origin;
}

function askGateway(request: ApiRequest, options?: ApiRequestOptions): Promise<{ data: unknown }> {
  return createApiSession(createNuvikWorkApiConfig(getGatewayOrigin)).request(request, options);
}

function isModelAllowed({ key, presentation }: CatalogModel): boolean {
  const { policy } = AppProfile;
  const hidden = policy.modelCatalogRefreshConfiguration().models?.policy?.catalog?.hideIds;
  return (
    !hidden?.includes(key) &&
    policy.allows('models.catalog.allowIds', key) &&
    policy.allows('models.providers.allowed', presentation.modelProvider)
  );
}
