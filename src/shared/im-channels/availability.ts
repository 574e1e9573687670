/** "unavailable" means that the organisation's policy could not be determined. */
export type PolicyStatus = 'allowed' | 'denied' | 'unavailable';

/** Which chat platforms the user's organisation allows, as pages show it. */
export interface ChannelAvailability {
  ready: boolean;
  status: PolicyStatus;
  deniedChannels: string[];
  /** The policy of the remote configuration service. */
  mirtPolicyReady: boolean;
  mirtPolicyStatus: PolicyStatus;
  mirtDeniedChannels: string[];
  /** The policy in the organisation's own settings. */
  enterprisePolicyStatus: PolicyStatus;
  enterpriseDeniedChannels: string[];
  enterpriseUnavailableChannels?: string[];
}

/** Why an organisation keeps a channel from running. */
export type UnavailableReason =
  | 'organization-disabled'
  | 'enterprise-disabled'
  | 'enterprise-policy-unavailable';
