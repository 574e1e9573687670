import type { ProfileState } from '../profile-state.ts';

const noServers = Object.freeze([]);
const noOrigins: readonly string[] = Object.freeze([]);
const noChannels: Readonly<Record<string, string>> = Object.freeze({});

export function connectorAccessors(profile: ProfileState) {
  const policy = () => profile.effective?.connectors?.policy;

  return {
    allowLocalImportedCliIdentityTicket: (): boolean =>
      policy()?.allowLocalImportedCliIdentityTicket ?? true,
    /** In the order of the mode that a listing was asked for, so that its pages fit together. */
    marketSortBy(modeId = profile.appModeId): 'comprehensive' | 'serverDefault' {
      const runtime =
        modeId === profile.appModeId
          ? profile.effective
          : profile.prepareRuntimeMode(modeId)?.runtime;
      return runtime?.connectors?.policy?.marketSortBy ?? 'comprehensive';
    },
    /** Whose managed servers may be taken over with a ticket of the user; nobody's unless the profile says so. */
    tambloMcpAllowedOrigins: (environment: 'prod' | 'test' = 'prod'): readonly string[] =>
      (environment === 'test' ? policy()?.testTambloMcpAllowedOrigins : undefined) ??
      policy()?.tambloMcpAllowedOrigins ??
      noOrigins,
    tambloMcpChannels: () => policy()?.tambloMcpChannels ?? noChannels,
    presetServers: () => policy()?.presetServers ?? noServers,
  };
}
