import { getServiceEndpoints } from '#main/lib/config/endpoints/service-endpoints.ts';
import { parseBaseUrl } from '#main/lib/config/product-api/send-request.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import type { ByEnvironment, DeploymentEnvironment } from '#shared/profile/deployments.ts';

type Location =
  | { kind: 'ready'; baseUrl: string }
  /** The deployment has no slot service. */
  | { kind: 'local' }
  | { kind: 'unavailable'; reason: 'endpoint_unconfigured' | 'endpoint_invalid' };

interface StrategyTraits {
  strategyId: string;
  /** With "sameIdentityDeviceRefresh", a run first verifies the account if its context is missing. */
  authContextMode: 'committed' | 'sameIdentityDeviceRefresh';
  /** Says whether a 404 to a registration misses the occurrence or means that the service is not deployed. */
  registerNotFoundMode: 'terminal' | 'local';
}

export type AdmissionEndpoint = Location & StrategyTraits;

/** The configuration that strategies read. */
export interface AdmissionSources {
  strategyId: string | undefined;
  bizSource: (key: string) => string | undefined;
  getOpenApiBaseOverride: () => string | undefined;
  getMainServiceUrl: () => string;
}

interface AdmissionSourceStrategy extends StrategyTraits {
  locate(environment: DeploymentEnvironment, sources: AdmissionSources): Location;
}

const PREMIUM_SOURCE_KEYS: ByEnvironment<string> = {
  production: 'premiumAdmissionProdBaseUrl',
  test: 'premiumAdmissionTestBaseUrl',
};

const baselineStrategy: AdmissionSourceStrategy = {
  strategyId: 'baseline',
  authContextMode: 'committed',
  registerNotFoundMode: 'terminal',
  locate(environment, { bizSource }) {
    const key = environment === 'production' ? 'admissionProdBaseUrl' : 'admissionTestBaseUrl';
    const address = bizSource(key)?.trim();
    return address ? toLocation(address) : { kind: 'local' };
  },
};

const enterprisePremiumCronAdmissionSourceStrategy: AdmissionSourceStrategy = {
  strategyId: 'enterprisePremium',
  authContextMode: 'sameIdentityDeviceRefresh',
  registerNotFoundMode: 'local',
  locate(environment, { bizSource, getOpenApiBaseOverride }) {
    const key = PREMIUM_SOURCE_KEYS[environment];
    return toLocation(key && (bizSource(key)?.trim() || getOpenApiBaseOverride()));
  },
};

const mainServiceStrategy: AdmissionSourceStrategy = {
  ...baselineStrategy,
  strategyId: 'native-main-service',
  // Not every main service has slots, and that must not cost the user a run.
  registerNotFoundMode: 'local',
  locate: (_, { getMainServiceUrl }) => toLocation(getMainServiceUrl()),
};

const strategies = [
  baselineStrategy,
  enterprisePremiumCronAdmissionSourceStrategy,
  mainServiceStrategy,
];

/** Finds the slot service. An unknown strategy never falls back to another deployment's service. */
export function resolveScheduledTaskAdmissionEndpoint(
  environment = getServiceEndpoints().getDeploymentEnvironment(),
  profile = readSources(),
): AdmissionEndpoint {
  const { strategyId = 'baseline' } = profile;
  const strategy = strategies.find((candidate) => candidate.strategyId === strategyId);
  const { authContextMode, registerNotFoundMode } = strategy ?? baselineStrategy;
  const location = strategy?.locate(environment, profile) ?? toLocation(undefined);
  return { ...location, strategyId, authContextMode, registerNotFoundMode };
}

function readSources(): AdmissionSources {
  const endpoints = getServiceEndpoints();
  return {
    strategyId:
      endpoints.getDeclaredServices()?.cronAdmissionSourceStrategyId ??
      AppProfile.policy.cronAdmissionSourceStrategyId(),
    bizSource: (key) => AppProfile.bizSource('cron', key),
    getOpenApiBaseOverride: () => endpoints.getOpenApiBaseOverride(),
    getMainServiceUrl: () => endpoints.resolveBaseUrl(),
  };
}

function toLocation(address: string | undefined): Location {
  if (!address) return { kind: 'unavailable', reason: 'endpoint_unconfigured' };
  try {
    return { kind: 'ready', baseUrl: parseBaseUrl(address).href };
  } catch {
    return { kind: 'unavailable', reason: 'endpoint_invalid' };
  }
}
