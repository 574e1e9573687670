import path from 'node:path';
import * as z from 'zod';
import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { ApiHttpError } from '#main/auth/api/api-http-error.ts';
import {
  createServiceClient,
  type ServiceClient,
  type ServiceRequest,
  toApiError,
} from '#main/auth/api/service-client.ts';
import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import { captureLocalIdentityScope } from '#main/auth/identity/scope.ts';
import { getServiceEndpoints } from '#main/lib/config/endpoints/service-endpoints.ts';
import {
  createNuvikWorkApiConfig,
  getNuvikWorkClientHeaders,
} from '#main/lib/config/product-api/api-config.ts';
import {
  getDeviceDataPath,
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
import { getLanguage } from '#main/lib/desktop/language.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { getNetworkRuntime } from '#main/lib/network/network-runtime.ts';
import { toPublicFetch } from '#main/lib/network/request-options.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { areCustomModelsAllowed } from '#main/lib/remote-config/gates/custom-models.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { MODEL_EXECUTION_HARNESSES } from '#shared/profile/schema/execution-modes.ts';
import { runtimeServicesExtension } from '#shared/profile/strategies.ts';
import { resolveEngineHarnessRuntimeAvailability } from './availability/harness-availability.ts';
import {
  defaultOpenCodeGate,
  isHarnessMultiCliEnabled,
  mayUserChooseEngine,
} from './availability/multi-harness.ts';
import { BackgroundTaskClient } from './custom-models/background-tasks.ts';
import { ConfiguredModels, type CustomModelDeps } from './custom-models/configured-models.ts';
import { CustomModelService } from './custom-models/custom-model-service.ts';
import { buildDovriAgentSdkRuntimeEnv } from './environment/runtime-environment.ts';
import { MainSessionRuntimes } from './main-session/main-session-runtimes.ts';
import { RegionEndpoints } from './model-connections/region-endpoints.ts';
import { MaasCredentialCache } from './model-gateway/credential-cache.ts';
import { GatewayCredentials } from './model-gateway/gateway-credentials.ts';
import { describeHostTokenShape, resolveMaasMintEndpoint } from './model-gateway/mint-endpoint.ts';
import { ModelGateway } from './model-gateway/model-gateway.ts';
import { UtilityModelClient } from './model-gateway/utility-model-client.ts';
import { InProcessLocalModelProxy } from './model-proxy/model-proxy.ts';
import { openModelUpstream } from './model-proxy/model-upstreams.ts';
import { turnTransportContextRegistry } from './model-gateway/turn-transport-context.ts';
import { broadcastModelCatalogRefreshed } from './models/catalog-notice.ts';
import type { CatalogModel } from './models/catalog-model.ts';
import { createChatModesProvider, defaultCatalogProviderId } from './models/catalog-provider.ts';
import { EngineChoices, getChosenEngine } from './models/engine-choice.ts';
import { ModelCatalogService } from './models/model-catalog-service.ts';
import type { HarnessPolicy } from './models/model-routes.ts';
import type { CatalogAccount } from './models/refresh-boundary.ts';
import { isLocalInferenceModeKey } from './models/local-model.ts';
import { findAutoReviewModel } from './models/review-model.ts';
import { createSdkCatalogProvider } from './models/sdk-catalog-provider.ts';
import { SessionModelRouteService } from './session-routes/session-model-route-service.ts';

let catalog: ModelCatalogService | undefined;
let customModels: CustomModelService | undefined;
let backgroundTasks: BackgroundTaskClient | undefined;
let routes: SessionModelRouteService | undefined;
let gateway: ModelGateway | undefined;
let modelProxy: InProcessLocalModelProxy | undefined;
let credentialCache: MaasCredentialCache | undefined;
let regionEndpoints: RegionEndpoints | undefined;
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
    providers: [
      createChatModesProvider({
        request: (request) => createGatewayClient(getGatewayOrigin()).send(request),
        getLanguage,
      }),
      createSdkCatalogProvider({
        getTransport: () => ({
          baseUrl: getGatewayOrigin(),
          fetch: getNetworkRuntime().getFetch(),
          fetchPage: toPublicFetch(getNetworkRuntime().getFetch()),
        }),
        getAccessToken: () => getAuthManagerV2().ensureFreshAccessToken(),
        getLanguage,
        buildEnvironment: () => buildDovriAgentSdkRuntimeEnv({ includeShellEnv: false }),
        log: createCategoryLogger('ModelCatalog'),
      }),
    ],
    getProviderId: getCatalogProviderId,
    getRequiredHarness: () =>
      MODEL_EXECUTION_HARNESSES.find(
        (id) => id === runtimeServicesExtension.resolve().requiredHarness,
      ),
    fileOf: (identityKey, cacheKey) =>
      path.join(pathManager.getSdkResourceDir('model-catalog', identityKey), `${cacheKey}.json`),
    isModelAllowed,
    harnesses: harnessPolicy,
    customModels: new ConfiguredModels(createCustomModelDeps()),
    mayBecomeEmpty: () => AppProfile.policy.flag('models.catalog.clearOnSuccessfulEmptyList'),
    startsWithLiveRead: () =>
      AppProfile.policy.flag('models.catalog.requireAuthenticatedLiveRefresh'),
    onRefreshed: announceModelCatalog,
    log: createCategoryLogger('ModelCatalog'),
  });
  return catalog;
}

const harnessPolicy: HarnessPolicy = {
  isAvailable: (harness) => resolveEngineHarnessRuntimeAvailability(harness).available,
  getUserChoice: (modelKey) => (mayUserChooseEngine() ? getChosenEngine(modelKey) : undefined),
  isMultiHarnessEnabled: () => isHarnessMultiCliEnabled(),
  isOpenCodeDefault: () =>
    defaultOpenCodeGate.get() &&
    (getCatalogProviderId() ?? defaultCatalogProviderId) === defaultCatalogProviderId,
};

export function getEngineChoices(): EngineChoices {
  return new EngineChoices({
    catalog: getModelCatalogService(),
    getAvailability: (harness) => resolveEngineHarnessRuntimeAvailability(harness),
    mayChoose: () => mayUserChooseEngine(),
  });
}

/** Returns the model that reviews the conversation's tool calls. Pass its key as a utility query's `modelKey`. */
export function findReviewModel(subChatId?: string): ReturnType<typeof findAutoReviewModel> {
  const { model, contextWindow } = AppProfile.agent.autoReview();
  const selectedModelKey = getSessionModelRouteService().getSelectedModelKey(subChatId);
  return findAutoReviewModel(getModelCatalogService(), { model, contextWindow, selectedModelKey });
}

export function getCustomModelService(): CustomModelService {
  customModels ??= new CustomModelService(createCustomModelDeps());
  return customModels;
}

export function getBackgroundTasks(): BackgroundTaskClient {
  const models = new ConfiguredModels(createCustomModelDeps());
  backgroundTasks ??= new BackgroundTaskClient({
    service: createServiceClient({ baseUrl: () => createNuvikWorkApiConfig().baseUrl }),
    readModel: (key) => models.readForBackgroundTasks(key),
    log: createCategoryLogger('BackgroundTasks'),
  });
  return backgroundTasks;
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
    legacySessionsUseSdkCatalog: () =>
      AppProfile.policy.flag('models.catalog.legacyZezezIziSessionUseSdkCatalog'),
    log: createCategoryLogger('ModelRoutes'),
  });
  return routes;
}

export function getModelGateway(): ModelGateway {
  gateway ??= new ModelGateway({
    getOrigin: getGatewayOrigin,
    credentials: new GatewayCredentials({
      request: mintKey,
      cache: getCredentialCache(),
      getOrigin: getGatewayOrigin,
    }),
    fetch: getNetworkRuntime().getFetch(),
  });
  return gateway;
}

export function getCredentialCache(): MaasCredentialCache {
  credentialCache ??= new MaasCredentialCache({
    getFile: () => getDeviceDataPath('model-keys.enc'),
    getSecrets: () => getShell().secrets,
    log: createCategoryLogger('ModelKeys'),
  });
  return credentialCache;
}

export function getModelProxy(): InProcessLocalModelProxy {
  modelProxy ??= new InProcessLocalModelProxy({
    openUpstream: (route) =>
      openModelUpstream(route, { gateway: getModelGateway(), catalog: getModelCatalogService() }),
    fetch: getNetworkRuntime().getFetch(),
    turns: turnTransportContextRegistry,
    log: createCategoryLogger('ModelProxy'),
  });
  return modelProxy;
}

export function getRegionCachePath(): string {
  return getDeviceDataPath('network', 'region.json');
}

export function getRegionEndpoints(): RegionEndpoints {
  regionEndpoints ??= new RegionEndpoints({
    endpoints: getServiceEndpoints(),
    network: getNetworkRuntime(),
    getCacheFile: getRegionCachePath,
    onEndpointChanged: () => {
      if (!getAuthManagerV2().isAuthenticated()) return;
      getModelCatalogService().refreshDevizOvevModelsInBackground({ reason: 'region-changed' });
    },
    log: createCategoryLogger('RegionEndpoints'),
  });
  return regionEndpoints;
}

export function getUtilityModelClient(): UtilityModelClient {
  utilityModels ??= new UtilityModelClient({
    catalog: getModelCatalogService(),
    gateway: getModelGateway(),
    routes: getSessionModelRouteService(),
    fetch: getNetworkRuntime().getFetch(),
    getOriginHeaders: getNuvikWorkClientHeaders,
    log: createCategoryLogger('UtilityModel'),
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
    recordStream: (record) => getNetworkRuntime().recordNetworkStreamLifecycleEvent(record),
    log: createCategoryLogger('MainSession'),
  });
  return mainSessions;
}

function announceModelCatalog(modelCount: number): void {
  broadcastModelCatalogRefreshed(modelCount, {
    listWindows: () => getShell().windows.all(),
    log: createCategoryLogger('ModelCatalog'),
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

function getCatalogProviderId(): string | undefined {
  return AppProfile.policy.modelCatalogRefreshConfiguration().models?.policy?.catalogSource;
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

/** Creates a client that passes on network errors as they are, because the agent explains them to the user. */
function createGatewayClient(baseUrl: string): ServiceClient {
  return createServiceClient({
    baseUrl,
    errorCodes: (failure) => (failure.cause instanceof Error ? failure.cause : toApiError(failure)),
  });
}

async function mintKey(request: ServiceRequest): Promise<{ data: unknown }> {
  // These variables decide where the account's token goes, so they are read only once per start.
  const read = (name: string) => getServiceEndpoints().readVariableOnce(name);
  const { url, source } = resolveMaasMintEndpoint({
    explicitUrl: read('ENGINE_MAAS_MINT_URL'),
    devStackDomain: read('DOVRI_DEV_STACK'),
    mintStackOrDomain: read('ENGINE_MAAS_MINT_STACK'),
    gatewayBaseUrl: getGatewayOrigin(),
  });
  const { protocol, origin, pathname } = new URL(url);
  if (protocol !== 'https:') throw new Error(`The address of ${source} must use HTTPS`);
  try {
    return await createGatewayClient(origin).send({ ...request, path: pathname });
  } catch (error) {
    if (error instanceof ApiHttpError && error.status === 403) await logRefusedToken(source);
    throw error;
  }
}

/** A refusal usually means that the token is for another issuer or audience, which its shape shows. */
async function logRefusedToken(source: string): Promise<void> {
  const token = await getAuthManagerV2()
    .ensureFreshAccessToken()
    .catch(() => undefined);
  const shape = token ? describeHostTokenShape(token) : undefined;
  createCategoryLogger('ModelKeys').warn('Failed to obtain a model key', { source, shape });
}

/** The organisation's list may name a server by its full address, its origin or its host. */
function isEndpointAllowed(address: string): boolean {
  if (!areCustomModelsAllowed()) return false;
  const { origin, host } = new URL(address);
  return [address, origin, host].some((id) =>
    AppProfile.policy.allows('models.byok.allowedEndpoints', id),
  );
}

function isModelAllowed({ key, presentation }: CatalogModel): boolean {
  const { policy } = AppProfile;
  // The users' own models and the one on this device are not built in.
  if (policy.flag('models.catalog.hideBuiltin') && !isLocalInferenceModeKey(key)) return false;
  const hidden = policy.modelCatalogRefreshConfiguration().models?.policy?.catalog?.hideIds;
  return (
    !hidden?.includes(key) &&
    policy.allows('models.catalog.allowIds', key) &&
    policy.allows('models.providers.allowed', presentation.modelProvider)
  );
}
