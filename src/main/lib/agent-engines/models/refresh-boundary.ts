import { canonicalJson } from '#shared/json.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';

/** Who is signed in, as far as the catalogue depends on it. */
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

/** For whom a catalogue holds: it is of no use any more once one of the two keys is another one. */
export interface ModelCatalogRefreshBoundary {
  identityKey: string;
  configurationKey: string;
}

export function captureModelCatalogRefreshBoundary(context: {
  identity: LocalIdentityScope;
  account: CatalogAccount;
  profileId: string;
  endpoint: CatalogEndpoint;
  /** Everything else on which the answer of the server depends. */
  configuration: unknown;
}): ModelCatalogRefreshBoundary {
  const { identity, account, profileId, endpoint, configuration } = context;
  return {
    identityKey: canonicalJson([identity, account, profileId]),
    configurationKey: canonicalJson([endpoint, configuration]),
  };
}
