import * as z from 'zod';
import { isTorvaneOrganization } from '#main/auth/staff-organization.ts';
import { mergeRuntime } from '#shared/profile/merge.ts';
import { siteOrigins } from '#shared/profile/origins.ts';
import { type ProfileRuntime, runtimeOverrideSchema } from '#shared/profile/runtime-schema.ts';
import {
  type OverrideEnvelope,
  parseMediaGenerationProfileOverride,
  parseNavigationOverride,
  parsePersonalizationOverride,
  summarizeValidationIssues,
} from '../../profile-override/override-documents.ts';
import { parseSecurityPolicyProfileOverride } from '../../profile-override/security-policy.ts';
import { SECURITY_POLICY_MODULE_KEY } from '../module-keys.ts';
import type { ClientConfig } from '../sources/source-strategy.ts';

/** The settings that follow from the kind of source rather than from its document. */
interface SourcePolicy {
  modelCatalogIdentityCalibrationWaitMs?: number;
  authRuntimeInvalidationStrategyId?: string;
  presentFilesToChannel?: boolean;
  queueOriginalFileNames?: boolean;
  harnessMultiCliUseProfile?: boolean;
}

/** Says how a source's document becomes a profile override. */
export interface ProfileProjection {
  securityPolicyModuleEnabled: boolean;
  sourcePolicy?: SourcePolicy;
}

const TORVANE_REMOTE_GUIDE = {
  sources: { remoteGuideUrl: `${siteOrigins.help}/nuvikwork/remote-guide` },
  text: { remoteGuideNotice: 'Read the staff guide before you connect a phone.' },
};

/** The module "profile" holds a runtime override as it is. Every other module has a parser of its own. */
const clientConfigSchema = z.looseObject({ profile: runtimeOverrideSchema.optional() });

type ValidationOptions = Pick<ProfileProjection, 'securityPolicyModuleEnabled'>;

/** Returns a summary of the fields that keep a document from becoming an override, or undefined if it is valid. */
export function summarizeClientConfigProfileValidationIssues(
  config: ClientConfig,
  options: ValidationOptions,
): string | undefined {
  const document = clientConfigSchema.safeParse(config);
  if (!document.success) return summarizeValidationIssues(document.error.issues);
  for (const [moduleKey, result] of Object.entries(parseStrictModules(config, options))) {
    if (!result.success)
      return summarizeValidationIssues(result.issues, (path) => [moduleKey, ...path]);
  }
  return undefined;
}

/** Builds the override that a valid document of modules stands for. */
export function projectClientConfig(
  config: ClientConfig,
  options: ValidationOptions,
): ProfileRuntime {
  const { 'media-generation': media, [SECURITY_POLICY_MODULE_KEY]: security } = parseStrictModules(
    config,
    options,
  );
  const layers = [
    parseNavigationOverride(config.navigation),
    parsePersonalizationOverride(config.personalization),
    media.success ? { mediaGeneration: media.value } : {},
    security.success ? { agent: security.value } : {},
  ];
  const { profile = {} } = clientConfigSchema.parse(config);
  const base = options.securityPolicyModuleEnabled ? profile : withoutApprovalRules(profile);
  return layers.reduce<ProfileRuntime>(mergeRuntime, base);
}

/** Removes the rules that say what the agent may do without asking, which most sources must not set. */
function withoutApprovalRules(override: ProfileRuntime): ProfileRuntime {
  const { agent } = override;
  if (!agent?.policy) return override;
  return {
    ...override,
    agent: { ...agent, policy: { ...agent.policy, securityPolicy: undefined } },
  };
}

/**
 * Removes what only an organisation may set for its members: who receives their data, what protects it, and where their
 * agents get programs.
 */
export function withoutOrganizationSettings(override: ProfileRuntime): ProfileRuntime {
  const { agent, connectors, environmentPackages, imChannels, memory, rum, tracking } = override;
  const policy = agent?.policy && {
    ...agent.policy,
    globalProtection: undefined,
    sandboxExecutionEnvironment: undefined,
  };
  return {
    ...override,
    agent: agent && { ...agent, policy, hooks: undefined, modelGateway: undefined },
    connectors: connectors && { ...connectors, sources: undefined },
    environmentPackages: environmentPackages && { ...environmentPackages, sources: undefined },
    imChannels: imChannels && { ...imChannels, sources: undefined },
    memory: memory && { ...memory, sources: undefined },
    rum: rum && { ...rum, sources: undefined },
    tracking: tracking && { ...tracking, sources: undefined },
  };
}

/** Parses the modules that reject the whole document if they are invalid. */
function parseStrictModules(config: ClientConfig, options: ValidationOptions) {
  const policy = options.securityPolicyModuleEnabled
    ? config[SECURITY_POLICY_MODULE_KEY]
    : undefined;
  return {
    'media-generation': parseMediaGenerationProfileOverride(config['media-generation']),
    [SECURITY_POLICY_MODULE_KEY]: parseSecurityPolicyProfileOverride(policy ?? {}),
  };
}

/** Adds what depends on whether the organisation is the vendor's own. */
export function projectOrganizationProfileOverride(
  override: ProfileRuntime,
  orgId: string | undefined,
): ProfileRuntime {
  const isStaff = isTorvaneOrganization(orgId);
  const guideNotice = override.mobile?.visibility?.remoteGuideNotice;
  const liteFallback = override.models?.policy?.catalog?.torvaneLiteSubtaskFallback;
  const layers: ProfileRuntime[] = [{ skills: { policy: { removeBuiltinFindSkills: isStaff } } }];
  if (isStaff) layers.push({ mobile: TORVANE_REMOTE_GUIDE });
  if (isStaff || liteFallback !== undefined) {
    const torvaneLiteSubtaskFallback = isStaff && liteFallback !== false;
    layers.push({ models: { policy: { catalog: { torvaneLiteSubtaskFallback } } } });
  }
  const projected = layers.reduce<ProfileRuntime>(mergeRuntime, override);
  if (!isStaff && !guideNotice) return projected;
  const visibility = { ...projected.mobile?.visibility, remoteGuideNotice: { visible: isStaff } };
  return { ...projected, mobile: { ...projected.mobile, visibility } };
}

/** Puts the source's defaults under the envelope's override, and its forced values over it. */
export function withSourcePolicyDefaults(
  envelope: OverrideEnvelope,
  sourcePolicy: SourcePolicy = {},
): OverrideEnvelope {
  const { presentFilesToChannel, queueOriginalFileNames, harnessMultiCliUseProfile } = sourcePolicy;
  const identityCalibrationWaitMs = sourcePolicy.modelCatalogIdentityCalibrationWaitMs;
  const runtimeInvalidation = sourcePolicy.authRuntimeInvalidationStrategyId;
  const ifSet = (value: unknown, layer: ProfileRuntime) => (value === undefined ? {} : layer);
  const layers = [
    ifSet(identityCalibrationWaitMs, {
      models: { policy: { catalog: { identityCalibrationWaitMs } } },
    }),
    ifSet(presentFilesToChannel, { imChannels: { policy: { presentFilesToChannel } } }),
    ifSet(queueOriginalFileNames, { agent: { policy: { queueOriginalFileNames } } }),
    envelope.override,
    ifSet(runtimeInvalidation, { auth: { policy: { runtimeInvalidation } } }),
    ifSet(harnessMultiCliUseProfile, { agent: { policy: { harnessMultiCliUseProfile } } }),
  ];
  return { ...envelope, override: layers.reduce<ProfileRuntime>(mergeRuntime, {}) };
}
