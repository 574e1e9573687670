import path from 'node:path';
import * as z from 'zod';
import { createApiSession, getAuthManagerV2 } from '#main/auth/accounts.ts';
import type { ApiRequestOptions } from '#main/auth/api/api-session.ts';
import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import { captureLocalIdentityScope } from '#main/auth/identity/scope.ts';
import { getServiceEndpoints } from '#main/lib/config/endpoints/service-endpoints.ts';
import { createApiConfigFor } from '#main/lib/config/product-api/api-config.ts';
import type { ApiRequest } from '#main/lib/config/product-api/send-request.ts';
import {
  getDevizovevDir,
  getDevizovevPath,
  pathManager,
} from '#main/lib/data/paths/path-manager.ts';
import { defineSetting } from '#main/lib/data/settings/define-setting.ts';
import {
  modelLevelSetting,
  thinkingLevelSetting,
} from '#main/lib/data/settings/model-preferences.ts';
import { getSetting } from '#main/lib/data/settings/settings.ts';
import { desktopApiIpc } from '#main/lib/desktop/ipc/desktop-api-ipc.ts';
import { getLanguage } from '#main/lib/desktop/language.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { getNetworkRuntime } from '#main/lib/network/network-runtime.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { trackingService } from '#main/lib/observability/tracking-service.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { MODEL_EXECUTION_HARNESSES } from '#shared/profile/schema/execution-modes.ts';
import { runtimeServicesExtension } from '#shared/profile/strategies.ts';
import { ConfiguredModels, type CustomModelDeps } from './custom-models/configured-models.ts';
import { CustomModelService } from './custom-models/custom-model-service.ts';
import { buildNuvikWorkGatewayEnv } from './gateway-environment.ts';
import { MainSessionRuntimes } from './main-session/main-session-runtimes.ts';
import { GatewayCredentials } from './model-gateway/gateway-credentials.ts';
import { ModelGateway } from './model-gateway/model-gateway.ts';
import { UtilityModelClient } from './model-gateway/utility-model-client.ts';
import type { CatalogModel } from './models/catalog-model.ts';
import { createChatModesProvider } from './models/catalog-provider.ts';
import { ModelCatalogService } from './models/model-catalog-service.ts';
import type { CatalogAccount } from './models/refresh-boundary.ts';
import { SessionModelRouteService } from './session-routes/session-model-route-service.ts';

let catalog: ModelCatalogService | undefined;
let customModels: CustomModelService | undefined;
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
    onIdentityChanged: (listener) => getAuthManagerV2().onLocalIdentityStatusChanged(listener),
    // Without a signed-in user there is no calibration to wait for.
    getCalibrationWaitMs: () =>
      getAuthManagerV2().isAuthenticated()
        ? AppProfile.policy.modelCatalogIdentityCalibrationWaitMs()
        : 0,
    providers: [createChatModesProvider({ request: askGateway, getLanguage })],
    getProviderId: () =>
      AppProfile.policy.modelCatalogRefreshConfiguration().models?.policy?.catalogSource,
    getRequiredHarness: () =>
      MODEL_EXECUTION_HARNESSES.find(
        (id) => id === runtimeServicesExtension.resolve().requiredHarness,
      ),
    fileOf: (identityKey, cacheKey) =>
      path.join(pathManager.getSdkResourceDir('model-catalog', identityKey), `${cacheKey}.json`),
    isModelAllowed,
    customModels: new ConfiguredModels(createCustomModelDeps()),
    mayBecomeEmpty: () => AppProfile.policy.flag('models.catalog.clearOnSuccessfulEmptyList'),
    onRefreshed: broadcastModelCatalogRefreshed,
    log: createCategoryLogger('ModelCatalog'),
  });
  return catalog;
}

export function getCustomModelService(): CustomModelService {
  customModels ??= new CustomModelService(createCustomModelDeps());
  return customModels;
}

function createCustomModelDeps(): CustomModelDeps {
  return {
    getSecrets: () => getShell().secrets,
    fetch: (input, init) => getNetworkRuntime().getFetch()(input, init),
    isEndpointAllowed,
    log: createCategoryLogger('CustomModels'),
  };
}

export function getSessionModelRouteService(): SessionModelRouteService {
  routes ??= new SessionModelRouteService({
    catalog: getModelCatalogService(),
    getModelLevel,
    getThinkingLevel: () => getSetting(thinkingLevelSetting) ?? undefined,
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
    routes: getSessionModelRouteService(),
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
    recordStream: ({ event, ...record }) => trackingService.track({ event_type: event, ...record }),
    log: createCategoryLogger('MainSession'),
  });
  return mainSessions;
}

function broadcastModelCatalogRefreshed(modelCount: number): void {
  desktopApiIpc.broadcast('model-catalog:refreshed', { timestamp: Date.now(), modelCount });
}

/** Returns the environment variables with which skill and plugin programs reach the product's services. */
export function getGatewayEnvironment(): ReturnType<typeof buildNuvikWorkGatewayEnv> {
  return buildNuvikWorkGatewayEnv({
    resolveBaseUrl: () => getServiceEndpoints().resolveBaseUrl(),
    tokens: getAuthManagerV2(),
    log: createCategoryLogger('AgentEnvironment'),
  });
}

/** Returns the model that the signed-in user has chosen for new conversations. */
export function getModelLevel(): string | undefined {
  return getSetting(modelLevelSetting) ?? undefined;
}

/** The context window that the user has chosen for each model, in tokens. */
const contextWindowsSetting = defineSetting({
  key: 'modelContextWindows',
  schema: z.record(z.string(), z.number().optional().catch(undefined)),
  default: {},
  scope: 'device',
});

/** Returns the chosen context window. The choice applies only where the deployment enables its settings page. */
function getContextWindow(modeKey: string): number | undefined {
  if (!AppProfile.policy.flag('models.catalog.settingsEnabled')) return undefined;
  return getSetting(contextWindowsSetting)[modeKey];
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
  return createApiSession(createApiConfigFor(getGatewayOrigin())).request(request, options);
}

/** The organisation's list may name a server by its full address, its origin or its host. */
function isEndpointAllowed(address: string): boolean {
  const { origin, host } = new URL(address);
  return [address, origin, host].some((id) =>
    AppProfile.policy.allows('models.byok.allowedEndpoints', id),
  );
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
