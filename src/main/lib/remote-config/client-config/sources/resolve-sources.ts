import { clientConfigPaths } from '#shared/client-config.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { IS_CN } from '#shared/profile/product-identity.ts';
import type { RuntimeMode } from '#shared/profile/runtime-modes.ts';
import {
  AVAILABLE_INDUSTRY_EDITIONS_SOURCE_ID,
  CLIENT_CONFIG_MODULES,
  ENTERPRISE_IM_CHANNEL_MODULE_KEY,
  ENTERPRISE_SETTINGS_SOURCE_ID,
  ENTERPRISE_INDUSTRY_ACCESS_SOURCE_ID,
  SECURITY_POLICY_MODULE_KEY,
  STANDARD_AUDIT_SOURCE_ID,
} from '../module-keys.ts';
import {
  createModuleConfigStrategy,
  createPremiumModuleConfigStrategy,
} from './module-config-source.ts';
import { createProfileOverrideClientConfigStrategy } from './profile-override-source.ts';
import type { IdentityContext, SourceStrategy } from './source-strategy.ts';

const standardSaas = 'enterpriseStandard:saas';

const ENTERPRISE_SETTINGS_EDITION_KEYS: ReadonlySet<string> = new Set([
  standardSaas,
  'enterprisePremium:saas',
  'enterprisePremium:dedicated',
]);

const PREMIUM_FULL_SOURCE_COVERED_ENTERPRISE_SETTINGS_MODULES = [ENTERPRISE_IM_CHANNEL_MODULE_KEY];

interface SourceChoice extends Pick<IdentityContext, 'edition' | 'apiOrigin'> {
  runtimeModes?: readonly RuntimeMode[];
  /** Where a package made for one customer reads its override, instead of the product API. */
  policyEndpoint?: string | null;
  isChineseMarketBuild?: boolean;
}

/** Returns the sources of an account's configuration, the primary one first. */
export function resolveClientConfigSourceStrategies(choice: SourceChoice): SourceStrategy[] {
  const { runtimeModes = AppProfile.runtimeModes, isChineseMarketBuild = IS_CN } = choice;
  const { tier, deployment } = choice.edition;
  const editionKey = `${tier}:${deployment}`;
  const primary = resolveClientConfigSourceStrategy(choice);
  const hasModules = primary.payloadKind === 'module-config';
  const resolveBaseUrl = (): string => choice.apiOrigin;
  const ofOrganization = {
    resolveBaseUrl,
    path: clientConfigPaths.enterpriseSettings,
    requiresOrg: true,
  };
  const sources = [primary];

  if (hasModules && ENTERPRISE_SETTINGS_EDITION_KEYS.has(editionKey)) {
    const securityPolicyViaBiz = editionKey === standardSaas;
    const excludedModules = [
      ...(tier === 'enterprisePremium'
        ? PREMIUM_FULL_SOURCE_COVERED_ENTERPRISE_SETTINGS_MODULES
        : []),
      ...(securityPolicyViaBiz ? [] : [SECURITY_POLICY_MODULE_KEY]),
    ];
    const id = ENTERPRISE_SETTINGS_SOURCE_ID;
    sources.push(
      createModuleConfigStrategy({ ...ofOrganization, id, excludedModules, canPush: true }),
    );
    if (tier === 'enterpriseStandard' && runtimeModes.some((mode) => mode.industryAccessField)) {
      sources.push(
        createModuleConfigStrategy({ ...ofOrganization, id: ENTERPRISE_INDUSTRY_ACCESS_SOURCE_ID }),
      );
    }
  }
  if (hasModules && deployment === 'saas' && tier !== 'enterprisePremium') {
    const path = clientConfigPaths.industryEditions;
    const id = AVAILABLE_INDUSTRY_EDITIONS_SOURCE_ID;
    sources.push(createModuleConfigStrategy({ id, resolveBaseUrl, path }));
  }
  if (editionKey === standardSaas && isChineseMarketBuild) {
    sources.push(createModuleConfigStrategy({ ...ofOrganization, id: STANDARD_AUDIT_SOURCE_ID }));
  }
  return sources;
}

function resolveClientConfigSourceStrategy(choice: SourceChoice): SourceStrategy {
  const { edition, apiOrigin, policyEndpoint = AppProfile.packaging.policyEndpoint } = choice;
  if (policyEndpoint) return createProfileOverrideClientConfigStrategy(policyEndpoint);
  const resolveBaseUrl = (): string => apiOrigin;
  if (edition.tier === 'enterprisePremium') {
    return createPremiumModuleConfigStrategy({
      id: 'premium-config',
      additionalModules: [SECURITY_POLICY_MODULE_KEY],
      resolveBaseUrl,
      profileProjection: {
        securityPolicyModuleEnabled: true,
        // The organisation decides which models exist, so the model list waits for the confirmed identity.
        sourcePolicy: { modelCatalogIdentityCalibrationWaitMs: 3000 },
      },
    });
  }
  return createModuleConfigStrategy({
    id: 'standard-config',
    resolveBaseUrl,
    path: clientConfigPaths.standard,
    selectiveRefreshModules: CLIENT_CONFIG_MODULES,
    profileProjection: { securityPolicyModuleEnabled: false },
  });
}
