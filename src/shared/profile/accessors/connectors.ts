import { POLICY_ENTRIES, policyDefault } from '../manifest/policy-entries.ts';
import type { ProfileState } from '../profile-state.ts';

export function connectorAccessors(profile: ProfileState) {
  const policy = () => profile.effective?.connectors?.policy;

  return {
    allowLocalImportedCliIdentityTicket: (): boolean =>
      policy()?.allowLocalImportedCliIdentityTicket ??
      policyDefault('connectors.allowLocalImportedCliIdentityTicket'),
    /**
     * Returns the market's sort order. A listing passes the mode it started in, so that all its pages use the
     * same order.
     */
    marketSortBy(modeId = profile.appModeId): 'comprehensive' | 'serverDefault' {
      const runtime =
        modeId === profile.appModeId
          ? profile.effective
          : profile.prepareRuntimeMode(modeId)?.runtime;
      return runtime?.connectors?.policy?.marketSortBy ?? policyDefault('connectors.marketSortBy');
    },
    /** Returns the MCP origins that may receive the user's ticket for the messaging product. */
    tambloMcpAllowedOrigins(environment: 'prod' | 'test' = 'prod'): readonly string[] {
      const entry = POLICY_ENTRIES['connectors.tambloMcpAllowedOrigins'];
      const configured = policy()?.tambloMcpAllowedOrigins;
      if (environment !== 'test') return configured ?? entry.defaultValue;
      return policy()?.testTambloMcpAllowedOrigins ?? configured ?? entry.testDefaultValue;
    },
    tambloMcpChannels: (): Readonly<Record<string, string>> =>
      policy()?.tambloMcpChannels ?? policyDefault('connectors.tambloMcpChannels'),
    /** Says what happens after commands of command-line tools. Without it, the built-in rules apply. */
    commandHooks: () => policy()?.commandHooks,
    /** Names the source from which the market is read first. By default that is the static catalogue. */
    marketSourceStrategy: (): string | undefined => policy()?.marketSourceStrategy,
    presetServers: () => policy()?.presetServers ?? policyDefault('connectors.presetServers'),
  };
}
