/** Pins an identity as the account manager had confirmed it at one moment. */
export interface TrustedIdentity {
  identityVersion: number;
  authSessionGeneration: number;
  isCurrent: () => boolean;
}

/** Names the account, client and service that remote values were fetched for. */
export interface FeatureScope {
  userId: string;
  orgId?: string;
  teamId?: string;
  clientVersion: string;
  /** Identifies the service, so that a value cached for one origin is never read for another. */
  sourceKey: string;
  getAuthToken: () => Promise<string>;
  captureTrustedIdentity?: () => TrustedIdentity;
  isCurrent: () => boolean;
}
