import { getChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { StoredServerConfig } from '#shared/mcp/server-config.ts';

/** A connector that an organisation provides to its members. */
export interface EnterpriseServer {
  id: string;
  name: string;
  /** Absent in summary listings. */
  config?: StoredServerConfig;
}

/** Holds the connectors of each organisation, separately for each identity activation. */
export class EnterpriseConnectorEntitlementRegistry {
  readonly #organizations = new Map<string, Map<string, EnterpriseServer>>();

  get(organizationId: string, serverId: string): EnterpriseServer | undefined {
    return this.#serversOf(organizationId).get(serverId);
  }

  values(organizationId: string): EnterpriseServer[] {
    return [...this.#serversOf(organizationId).values()];
  }

  /** Merges `servers` into the organisation's list. */
  register(organizationId: string, servers: readonly EnterpriseServer[]): void {
    this.#store(organizationId, [...this.values(organizationId), ...servers]);
  }

  /** Replaces the organisation's list with `servers`. */
  replace(organizationId: string, servers: readonly EnterpriseServer[]): void {
    this.#store(organizationId, servers);
  }

  remove(organizationId: string, serverId: string): void {
    this.#serversOf(organizationId).delete(serverId);
  }

  clear(): void {
    this.#organizations.clear();
  }

  #serversOf(organizationId: string): Map<string, EnterpriseServer> {
    return this.#organizations.get(organizationKey(organizationId)) ?? new Map();
  }

  #store(organizationId: string, servers: readonly EnterpriseServer[]): void {
    const known = this.#serversOf(organizationId);
    const entries = servers.map(
      (server) => [server.id, retainFullDefinition(known.get(server.id), server)] as const,
    );
    this.#organizations.set(organizationKey(organizationId), new Map(entries));
  }
}

/** Keeps the known configuration when a summary listing has none. */
function retainFullDefinition(
  known: EnterpriseServer | undefined,
  listed: EnterpriseServer,
): EnterpriseServer {
  return { ...listed, config: listed.config ?? known?.config };
}

/** The key includes the activation, so that entitlements never outlive a sign-in. */
function organizationKey(organizationId: string): string {
  const scope = getChatIdentityScope();
  if (!scope) return organizationId;
  const { identityKey, activationId, identityVersion } = scope;
  return JSON.stringify([identityKey, activationId, identityVersion, organizationId]);
}
