import { getChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { StoredServerConfig } from '#shared/mcp/server-config.ts';

/** A connector that an organisation gives its members. */
export interface EnterpriseServer {
  id: string;
  name: string;
  /** Missing in short lists. */
  config?: StoredServerConfig;
}

/** Knows which connectors each organisation gives to the identity for which the caller works. */
export class EnterpriseConnectorEntitlementRegistry {
  readonly #organizations = new Map<string, Map<string, EnterpriseServer>>();

  get(organizationId: string, serverId: string): EnterpriseServer | undefined {
    return this.#serversOf(organizationId).get(serverId);
  }

  values(organizationId: string): EnterpriseServer[] {
    return [...this.#serversOf(organizationId).values()];
  }

  /** Adds to what is known. */
  register(organizationId: string, servers: readonly EnterpriseServer[]): void {
    this.#store(organizationId, [...this.values(organizationId), ...servers]);
  }

  /** From now on it is these and no others. */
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

/** A short list does not take away what a full one has told. */
function retainFullDefinition(
  known: EnterpriseServer | undefined,
  listed: EnterpriseServer,
): EnterpriseServer {
  return { ...listed, config: listed.config ?? known?.config };
}

/** Whoever signs in next, and the same person after the next sign-in, begins with nothing. */
function organizationKey(organizationId: string): string {
  const scope = getChatIdentityScope();
  if (!scope) return organizationId;
  const { identityKey, activationId, identityVersion } = scope;
  return JSON.stringify([identityKey, activationId, identityVersion, organizationId]);
}
