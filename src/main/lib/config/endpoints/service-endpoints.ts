import { loadDovriDotEnv } from '#main/lib/config/device-environment/device-environment.ts';
import {
  readExplicitEndpoint,
  ROZEDEV_SERVER_ENDPOINT_ENV_KEY,
} from '#main/lib/config/device-environment/model-gateway.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { normalizeNuvikWorkBaseUrl } from '#shared/base-url.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { AppProfile, type AppProfileFacade } from '#shared/profile/app-profile.ts';
import {
  type BrowserLoginDeployment,
  type DeploymentEnvironment,
  type DeploymentServices,
  isDeploymentEnvironment,
  type ProductEndpoint,
  resolveNonProductionEnvironmentStrategy,
  validateDeploymentServices,
} from '#shared/profile/deployments.ts';
import { createNonProductionDeployment } from '#shared/profile/manifest/nonproduction-deployment.ts';
import { customDomainSuffix, serviceOrigins } from '#shared/profile/origins.ts';
import { PRODUCT } from '#shared/profile/product-identity.ts';
import { resolveNuvikWorkBaseUrl } from './base-url.ts';
import { type CustomDomain, parseAndValidateCustomDomain } from './custom-domain.ts';

/** The variable that holds the main service origin of the "dev" environment. */
export const DEVELOPMENT_MAIN_ORIGIN_ENV = 'NUVIKWORK_DEVELOPMENT_BASE_URL';

type Variables = Readonly<Record<string, string | undefined>>;

/** Replaces the sources of the main service origin. */
export interface BaseUrlSources {
  readEnv?: () => Variables;
  getProfileEndpoint?: () => ProductEndpoint | undefined;
  getFallbackOrigin?: () => string | undefined;
}

interface ServiceEndpointsDeps {
  profile: AppProfileFacade;
  /** Returns the current content of the device's `.env` file. */
  readDeviceEnvironment: () => Variables;
  processEnvironment: Variables;
  log: CategoryLogger;
}

/**
 * Holds the state that decides where back-end traffic goes: the active deployment, the session's origin and
 * the custom domain. `domains.ts` and `service-urls.ts` resolve addresses from it.
 */
export class ServiceEndpoints {
  readonly profile: AppProfileFacade;
  readonly #deps: ServiceEndpointsDeps;
  readonly #sessionOriginChanged = new Emitter();
  readonly #loggedResolutions = new Map<string, string>();
  readonly #fixedVariables = new Map<string, string | undefined>();
  #environment: DeploymentEnvironment | undefined;
  #sessionOrigin: string | undefined;
  #isPremiumSession = false;
  #customDomain: CustomDomain | undefined;
  #regionalModelGateway: string | undefined;

  constructor(deps: ServiceEndpointsDeps) {
    this.#deps = deps;
    this.profile = deps.profile;
  }

  /** Returns the same environment until the next start, so that one deployment's tokens never reach another. */
  getDeploymentEnvironment(): DeploymentEnvironment {
    this.#environment ??= this.#readDeploymentEnvironment();
    return this.#environment;
  }

  /** Returns the main service origin. Throws if it is missing or malformed. */
  resolveBaseUrl({
    readEnv = this.#deps.readDeviceEnvironment,
    getProfileEndpoint = () => this.#profileEndpoint(),
    getFallbackOrigin = () => this.#sessionOrigin,
  }: BaseUrlSources = {}): string {
    const environment = { ...readEnv(), DOVRI_ENV: this.getDeploymentEnvironment() };
    return resolveNuvikWorkBaseUrl(environment, { getProfileEndpoint, getFallbackOrigin });
  }

  /** Returns the services of the active deployment. Throws if they do not match its sign-in. */
  getDeploymentServices(): DeploymentServices | undefined {
    if (!this.profile.isReady) return undefined;
    const { services, login } = this.#deployment();
    const strategy = resolveNonProductionEnvironmentStrategy(this.getDeploymentEnvironment());
    strategy?.requireServices(services);
    if (this.#isPremiumSession && services?.apiBaseUrl) {
      // A premium session belongs to the organisation's own API and must not use the direct origins.
      const { configServiceBaseUrl, gatewaySdkEnvironment, voiceSyncEnvironment } = services;
      return { configServiceBaseUrl, gatewaySdkEnvironment, voiceSyncEnvironment };
    }
    if (strategy) return strategy.plan(services, login).services;
    return validateDeploymentServices(services, login);
  }

  /** Returns the active deployment's services as declared, neither validated nor reduced for the session. */
  getDeclaredServices(): DeploymentServices | undefined {
    return this.#deployment().services;
  }

  getBrowserLoginDeployment(): BrowserLoginDeployment | undefined {
    return this.#deployment().login;
  }

  /** Returns the model gateway that the user names, else the one of their region, else the deployment's own. */
  getModelCatalogEndpoint(): { endpointId: string; origin: string; region: string } {
    const regional = this.#regionalModelGateway;
    const origin =
      readExplicitEndpoint(this.readVariable(ROZEDEV_SERVER_ENDPOINT_ENV_KEY)) ??
      regional ??
      this.#deploymentModelGateway();
    const { host } = new URL(origin);
    const [region = 'cn'] = (origin === regional && /\b(?:us|sg|jp)\b/.exec(host)) || [];
    return { endpointId: host, origin, region };
  }

  /** Names the model gateway of the signed-in user's region, if there is one. */
  setRegionalModelGateway(origin: string | undefined): void {
    this.#regionalModelGateway = origin;
  }

  /** Binds requests to the origin of the signed-in session. Pass undefined when the session ends. */
  setSessionOriginOverride(url: string | undefined, options: { isPremium?: boolean } = {}): void {
    const origin = url === undefined ? undefined : new URL(url).origin;
    const hasChanged = origin !== this.#sessionOrigin;
    this.#sessionOrigin = origin;
    this.#isPremiumSession = origin !== undefined && (options.isPremium ?? false);
    this.#loggedResolutions.clear();
    this.#deps.log.info('Session origin override updated', { origin });
    if (hasChanged) this.#sessionOriginChanged.emit();
  }

  getSessionOriginOverride(): string | undefined {
    return this.#sessionOrigin;
  }

  onSessionOriginChange(listener: () => void): Dispose {
    return this.#sessionOriginChanged.on(listener);
  }

  /** Returns the API origin that the session or the device file sets, if either does. */
  getOpenApiBaseOverride(): string | undefined {
    const configured = this.readDeviceVariable('NUVIKWORK_BASE_URL')?.trim();
    return this.#sessionOrigin ?? (configured ? normalizeNuvikWorkBaseUrl(configured) : undefined);
  }

  /** Returns true while a user of the premium edition is signed in. */
  isPremiumEdition(): boolean {
    return this.#isPremiumSession;
  }

  /** Applies the stored custom domain. An invalid setting is logged and never fails the start. */
  initializeCustomDomain(setting: unknown): void {
    const { log } = this.#deps;
    this.#customDomain = undefined;
    if (typeof setting !== 'string' || !setting.trim()) {
      log.info('No custom domain configured, using default domains');
      return;
    }
    try {
      this.#customDomain = parseAndValidateCustomDomain(setting);
      log.info('Custom domain initialized', {
        ...this.#customDomain,
        product: PRODUCT,
        suffix: customDomainSuffix,
      });
    } catch (error) {
      log.warn('Invalid custom domain in settings, falling back to defaults', {
        setting,
        error: errorMessage(error),
      });
    }
  }

  getCustomDomainConfig(): CustomDomain | undefined {
    return this.#customDomain;
  }

  /** Returns a variable of the device file as it is written there. */
  readDeviceVariable(name: string): string | undefined {
    return this.#deps.readDeviceEnvironment()[name];
  }

  /** Returns a variable of the device file, else of the process. Blank values count as unset. */
  readVariable(name: string): string | undefined {
    const { processEnvironment } = this.#deps;
    return this.readDeviceVariable(name)?.trim() || processEnvironment[name]?.trim() || undefined;
  }

  /** Like `readVariable`, but keeps the first result until the next start. */
  readVariableOnce(name: string): string | undefined {
    if (!this.#fixedVariables.has(name)) this.#fixedVariables.set(name, this.readVariable(name));
    return this.#fixedVariables.get(name);
  }

  /** Logs how an address was resolved. Resolvers run for every request, so only a changed result is logged. */
  logResolution(message: string, result: object, level: 'info' | 'warn' = 'info'): void {
    const text = JSON.stringify(result);
    if (this.#loggedResolutions.get(message) === text) return;
    this.#loggedResolutions.set(message, text);
    this.#deps.log[level](message, result);
  }

  #profileEndpoint(): ProductEndpoint {
    const packaged = this.profile.endpoints.nuvikwork;
    const devBaseUrl = this.readVariable(DEVELOPMENT_MAIN_ORIGIN_ENV) ?? packaged?.devBaseUrl;
    return { ...packaged, devBaseUrl };
  }

  #deploymentModelGateway(): string {
    const declared = this.getDeclaredServices()?.modelGatewayBaseUrl;
    if (declared) return declared;
    const environment = this.getDeploymentEnvironment();
    if (environment === 'production') return serviceOrigins.models;
    throw new Error(`The model gateway of "${environment}" is not configured`);
  }

  #deployment(): { services?: DeploymentServices; login?: BrowserLoginDeployment } {
    const environment = this.getDeploymentEnvironment();
    const { endpoints, auth } = this.profile;
    if (environment === 'dev' && endpoints.developmentTemplate) {
      const { services, login } = createNonProductionDeployment('dev', this.resolveBaseUrl());
      return { services, login: { ...login, ...auth.developmentBrowserLoginOverrides() } };
    }
    return {
      services: endpoints.deploymentServices?.[environment],
      login: auth.browserLoginDeployments()[environment],
    };
  }

  #readDeploymentEnvironment(): DeploymentEnvironment {
    const name = this.readVariable('DOVRI_ENV');
    if (isDeploymentEnvironment(name)) return name;
    if (name) this.#deps.log.warn('Unknown deployment environment, using production', { name });
    return 'production';
  }
}

let endpoints: ServiceEndpoints | undefined;

export function getServiceEndpoints(): ServiceEndpoints {
  endpoints ??= new ServiceEndpoints({
    profile: AppProfile,
    readDeviceEnvironment: loadDovriDotEnv,
    processEnvironment: process.env,
    log: createCategoryLogger('ServiceEndpoints'),
  });
  return endpoints;
}
