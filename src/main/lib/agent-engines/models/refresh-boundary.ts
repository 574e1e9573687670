import { canonicalJson } from '#shared/json.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';

/** The account fields that the catalogue depends on. */
export interface CatalogAccount {
  uid: string;
  organizationId: string | null;
  teamId: string | null;
}

export interface CatalogEndpoint {
  endpointId: string;
  origin: string;
  region: string;
}

/** The context that a catalogue result is valid for. The result is discarded if either key changes. */
export interface ModelCatalogRefreshBoundary {
  identityKey: string;
  configurationKey: string;
}

export function captureModelCatalogRefreshBoundary(context: {
  identity: LocalIdentityScope;
  account: CatalogAccount;
  profileId: string;
  endpoint: CatalogEndpoint;
  /** Every other setting that the server's response depends on. */
  configuration: unknown;
}): ModelCatalogRefreshBoundary {
  const { identity, account, profileId, endpoint, configuration } = context;
  return {
    identityKey: canonicalJson([identity, account, profileId]),
    configurationKey: canonicalJson([endpoint, configuration]),
  };
}
