import { getDeviceEnvironment } from '#main/lib/config/device-environment/device-environment.ts';
import {
  readExplicitEndpoint,
  ROZEDEV_SERVER_ENDPOINT_ENV_KEY,
} from '#main/lib/config/device-environment/model-gateway.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { AppProfile, type AppProfileFacade } from '#shared/profile/app-profile.ts';
import {
  type BrowserLoginDeployment,
  createNonProductionDeployment,
  type DeploymentEnvironment,
  type DeploymentServices,
  isDeploymentEnvironment,
  type ProductEndpoint,
  validateDeploymentServices,
} from '#shared/profile/deployments.ts';
import { nonProductionOrigins, serviceOrigins } from '#shared/profile/origins.ts';
import { PUBLIC_WEBSITE_DOMAIN } from '#shared/profile/product-links.ts';
import { normalizeNuvikWorkBaseUrl, resolveNuvikWorkBaseUrl } from './base-url.ts';
import { type CustomDomain, deriveDomains, parseAndValidateCustomDomain } from './custom-domain.ts';

/** Names the development service of this device; only the environment "dev" reads it. */
export const DEVELOPMENT_MAIN_ORIGIN_ENV = 'NUVIKWORK_DEVELOPMENT_BASE_URL';

type Variables = Readonly<Record<string, string | undefined>>;
type DomainKind = 'openapi' | 'gateway' | 'website';

interface ServiceEndpointsOptions {
  profile: AppProfileFacade;
  /** The device environment file, as it is now. */
  readDeviceEnvironment: () => Variables;
  processEnvironment: Variables;
  log: CategoryLogger;
}

const labels = { openapi: 'OpenAPI', gateway: 'gateway', website: 'website' };

/**
 * Where requests to the product's services go. Ask for each request and keep nothing: what the device, the
 * profile and the session say may change in between.
 */
export class ServiceEndpoints {
  readonly #options: ServiceEndpointsOptions;
  readonly #sessionOriginChanged = new Emitter();
  readonly #logged = new Map<DomainKind, string>();
  #environment: DeploymentEnvironment | undefined;
  #sessionOrigin: string | undefined;
  #isPremiumSession = false;
  #customDomain: CustomDomain | undefined;

  constructor(options: ServiceEndpointsOptions) {
    this.#options = options;
  }

  /** Stays as it was at the first question: tokens of one deployment must not reach another. */
  getDeploymentEnvironment(): DeploymentEnvironment {
    this.#environment ??= this.#readDeploymentEnvironment();
    return this.#environment;
  }

  resolveBaseUrl(): string {
    return resolveNuvikWorkBaseUrl(
      { ...this.#options.readDeviceEnvironment(), DOVRI_ENV: this.getDeploymentEnvironment() },
      {
        getProfileEndpoint: () => this.#productEndpoint(),
        getFallbackOrigin: () => this.#sessionOrigin,
      },
    );
  }

  /** The services of the active deployment, if they fit the way people sign in to it; else it throws. */
  getDeploymentServices(): DeploymentServices | undefined {
    if (!this.#options.profile.isReady) return undefined;
    const { services, login } = this.#deployment();
    const environment = this.getDeploymentEnvironment();
    if (!services && environment !== 'production') {
      throw new Error(`The services of "${environment}" are not configured`);
    }
    if (this.#isPremiumSession && services?.apiBaseUrl) {
      // The session belongs to an organisation's own API; it must not learn of this one.
      const { configServiceBaseUrl, gatewaySdkEnvironment, voiceSyncEnvironment } = services;
      return { configServiceBaseUrl, gatewaySdkEnvironment, voiceSyncEnvironment };
    }
    return validateDeploymentServices(services, login);
  }

  getBrowserLoginDeployment(): BrowserLoginDeployment | undefined {
    return this.#deployment().login;
  }

  getModelCatalogEndpoint(): { endpointId: string; origin: string; region: string } {
    const explicit = readExplicitEndpoint(this.#variable(ROZEDEV_SERVER_ENDPOINT_ENV_KEY));
    const origin = explicit ?? serviceOrigins.models;
    return { endpointId: new URL(origin).host, origin, region: 'cn' };
  }

  /** Binds the requests to the origin that the signed-in session came from; undefined when it ends. */
  setSessionOriginOverride(url: string | undefined, options: { isPremium?: boolean } = {}): void {
    const origin = url === undefined ? undefined : new URL(url).origin;
    const hasChanged = origin !== this.#sessionOrigin;
    this.#sessionOrigin = origin;
    this.#isPremiumSession = origin !== undefined && (options.isPremium ?? false);
    this.#logged.clear();
    this.#options.log.info('Session origin override updated', { origin });
    if (hasChanged) this.#sessionOriginChanged.emit();
  }

  getSessionOriginOverride(): string | undefined {
    return this.#sessionOrigin;
  }

  onSessionOriginChange(listener: () => void): Dispose {
    return this.#sessionOriginChanged.on(listener);
  }

  /** The API origin that the session or the device sets, if one of them does. */
  getOpenApiBaseOverride(): string | undefined {
    const configured = this.#options.readDeviceEnvironment().NUVIKWORK_BASE_URL?.trim();
    return this.#sessionOrigin ?? (configured ? normalizeNuvikWorkBaseUrl(configured) : undefined);
  }

  /** Whether an organisation's own edition is signed in. */
  isPremiumEdition(): boolean {
    return this.#isPremiumSession;
  }

  /** Takes the stored setting. One that is no good never keeps the application from starting. */
  initializeCustomDomain(setting: unknown): void {
    const { log } = this.#options;
    this.#customDomain = undefined;
    if (typeof setting !== 'string' || !setting.trim()) return;
    try {
      this.#customDomain = parseAndValidateCustomDomain(setting);
      log.info('Custom domain initialized', this.#customDomain);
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

  resolveOpenApiDomain(): string {
    return this.#resolveDomain('openapi');
  }

  resolveGatewayDomain(): string {
    return this.#resolveDomain('gateway');
  }

  /** Pages for people; they don't follow the session. */
  resolveWebsiteDomain(): string {
    return this.#resolveDomain('website');
  }

  getSkillApiBaseUrl(): string {
    const { profile, readDeviceEnvironment } = this.#options;
    return (
      readDeviceEnvironment().SKILL_API_BASE_URL ||
      (profile.isCustomerProfile && profile.bizSource('skills', 'apiBaseUrl')) ||
      `${this.#serviceOrigin()}/mind`
    );
  }

  getPluginApiBaseUrl(): string {
    const { profile } = this.#options;
    return (
      this.#variable('PLUGIN_API_BASE_URL') ||
      (profile.isCustomerProfile && profile.bizSource('plugins', 'apiBaseUrl')) ||
      this.getSkillApiBaseUrl()
    );
  }

  getOrganizationApiBaseUrl(): string {
    return this.#options.readDeviceEnvironment().ORG_API_BASE_URL || this.#serviceOrigin();
  }

  getTovuApiBaseUrl(): string {
    return this.#options.readDeviceEnvironment().TOVU_API_BASE_URL || this.#serviceOrigin();
  }

  #serviceOrigin(): string {
    const direct = this.getDeploymentServices()?.apiBaseUrl;
    return direct ? (this.#sessionOrigin ?? direct) : toApiBaseUrl(this.resolveOpenApiDomain());
  }

  #resolveDomain(kind: DomainKind): string {
    const label = labels[kind];
    const session = kind === 'website' ? undefined : this.#sessionOrigin;
    if (session) {
      return this.#report(
        kind,
        new URL(session).hostname,
        `Resolved session override ${label} domain`,
      );
    }
    const services = this.getDeploymentServices();
    const direct = (kind === 'website' && services?.webBaseUrl) || services?.apiBaseUrl;
    if (direct) return new URL(direct).hostname;

    const stack = this.#variable('DOVRI_DEV_STACK');
    if (stack) return this.#report(kind, stack, `Resolved ${label} domain from DOVRI_DEV_STACK`);
    if (this.#customDomain) {
      const domain = deriveDomains(this.#customDomain.prefix)[kind];
      return this.#report(kind, domain, `Resolved custom ${label} domain`);
    }
    return kind === 'website' ? PUBLIC_WEBSITE_DOMAIN : this.#defaultApiDomain();
  }

  #defaultApiDomain(): string {
    const environment = this.getDeploymentEnvironment();
    const isPackaged = environment === 'test' || environment === 'staging';
    const origin = isPackaged ? nonProductionOrigins[environment].gateway : serviceOrigins.api;
    return new URL(origin).host;
  }

  /** Requests ask all the time, so a domain is written down only when it is another one. */
  #report(kind: DomainKind, domain: string, message: string): string {
    if (this.#logged.get(kind) !== domain) this.#options.log.info(message, { domain });
    this.#logged.set(kind, domain);
    return domain;
  }

  #deployment(): { services?: DeploymentServices; login?: BrowserLoginDeployment } {
    const environment = this.getDeploymentEnvironment();
    const { profile } = this.#options;
    if (environment === 'dev') {
      const origin = normalizeNuvikWorkBaseUrl(this.#productEndpoint().devBaseUrl ?? '');
      return createNonProductionDeployment(environment, origin);
    }
    return {
      services: profile.endpoints.deploymentServices?.[environment],
      login: profile.auth.browserLoginDeployments()[environment],
    };
  }

  #productEndpoint(): ProductEndpoint {
    const devBaseUrl = this.#variable(DEVELOPMENT_MAIN_ORIGIN_ENV);
    return { ...this.#options.profile.endpoints.nuvikwork, devBaseUrl };
  }

  #variable(name: string): string | undefined {
    const { readDeviceEnvironment, processEnvironment } = this.#options;
    return readDeviceEnvironment()[name]?.trim() || processEnvironment[name]?.trim() || undefined;
  }

  #readDeploymentEnvironment(): DeploymentEnvironment {
    const name = this.#variable('DOVRI_ENV');
    if (isDeploymentEnvironment(name)) return name;
    if (name) {
      this.#options.log.warn('Unknown deployment environment, working with production', { name });
    }
    return 'production';
  }
}

export function toApiBaseUrl(domain: string): string {
  return `https://${domain}`;
}

let endpoints: ServiceEndpoints | undefined;

export function getServiceEndpoints(): ServiceEndpoints {
  endpoints ??= new ServiceEndpoints({
    profile: AppProfile,
    readDeviceEnvironment: () => getDeviceEnvironment().read(),
    processEnvironment: process.env,
    log: createCategoryLogger('ServiceEndpoints'),
  });
  return endpoints;
}
