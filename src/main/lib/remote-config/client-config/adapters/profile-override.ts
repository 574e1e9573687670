import {
  type OverrideEnvelope,
  parseRemoteOverrideEnvelope,
  summarizeValidationIssues,
} from '../../profile-override/override-documents.ts';
import type { ProfileOverrideService } from '../../profile-override/profile-override-service.ts';
import { parseStandardSecurityPolicyProfileOverride } from '../../profile-override/security-policy.ts';
import type {
  ClientConfigAdapter,
  ModuleRegistration,
  PrepareContext,
  Prepared,
} from '../adapter-registry.ts';
import { ENTERPRISE_SETTINGS_SOURCE_ID, SECURITY_POLICY_MODULE_KEY } from '../module-keys.ts';
import type { ClientConfig } from '../sources/source-strategy.ts';
import {
  projectClientConfig,
  projectOrganizationProfileOverride,
  summarizeClientConfigProfileValidationIssues,
  withoutOrganizationSettings,
  withSourcePolicyDefaults,
} from './profile-projection.ts';

/** Creates the adapter that turns each document into the account's profile override. */
export function createProfileOverrideAdapter(
  service: ProfileOverrideService,
): ClientConfigAdapter<OverrideEnvelope> {
  return {
    prepare(config, context) {
      const read = readEnvelope(config, context);
      if (!read.ok) return read;
      const envelope = withSourcePolicyDefaults(
        read.value,
        context.profileProjection?.sourcePolicy,
      );
      const override = projectOrganizationProfileOverride(envelope.override, context.orgId);
      return { ok: true, value: { ...envelope, override } };
    },
    apply: (envelope, { payloadKind }) => service.applyEnvelope(envelope, payloadKind),
    activate: (identity) => service.handleLoggedIn(identity),
    reset: () => service.handleLoggedOut(),
  };
}

/** Creates the lane of the security policy that an organisation on the standard edition sets. */
export function createStandardSecurityPolicyModule(
  service: ProfileOverrideService,
): ModuleRegistration {
  return {
    sourceId: ENTERPRISE_SETTINGS_SOURCE_ID,
    moduleKey: SECURITY_POLICY_MODULE_KEY,
    syncMode: 'push-primary-with-pull-fallback',
    refreshPolicy: { requestTimeoutMs: 5000, failureRetryDelaysMs: [2000, 10_000, 60_000] },
    // The policy never expires: being offline must not lift it.
    cachePolicy: { persistence: 'module-table' },
    prepare(raw) {
      const parsed = parseStandardSecurityPolicyProfileOverride(raw ?? {});
      if (parsed.success) return { ok: true, value: raw };
      return { ok: false, reason: summarizeValidationIssues(parsed.issues) };
    },
    onState(state) {
      if (state?.value === undefined) return;
      service.applyStandardSecurityPolicy(state.scope.orgId ?? '', state.value);
    },
  };
}

function readEnvelope(config: ClientConfig, context: PrepareContext): Prepared<OverrideEnvelope> {
  if (context.payloadKind === 'profile-override') {
    const value = parseRemoteOverrideEnvelope(config);
    return value ? { ok: true, value } : { ok: false, reason: 'override envelope is invalid' };
  }
  const { profileProjection = { securityPolicyModuleEnabled: false }, edition, orgId } = context;
  const reason = summarizeClientConfigProfileValidationIssues(config, profileProjection);
  if (reason) return { ok: false, reason };
  const projected = projectClientConfig(config, profileProjection);
  const override = orgId ? projected : withoutOrganizationSettings(projected);
  const version = context.serverVersion ?? context.generation;
  return { ok: true, value: { version, edition: edition.tier, override } };
}
