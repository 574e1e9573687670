import { isDeepStrictEqual } from 'node:util';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { connectorNameKey, type ConnectorRecord } from '#shared/mcp/connector.ts';
import type { StoredServerConfig } from '#shared/mcp/server-config.ts';
import { isEnterpriseMarketEntry } from '../connector-service/provenance.ts';
import type { IdentityConnectorConfigStore } from '../connectors/connector-store.ts';
import { createConnectorRecord } from '../connectors/custom-config.ts';
import type { EnterpriseServers } from './enterprise-config.ts';

export type EnterpriseApply =
  | { intent: 'preserve' }
  | {
      intent: 'replaceSnapshot';
      scope: LocalIdentityScope;
      generation: number;
      servers: EnterpriseServers;
    };

interface Deps {
  store: Pick<IdentityConnectorConfigStore, 'mutate'>;
  log: CategoryLogger;
}

/** Keeps the connectors that an organisation configures for all members, separately for each identity. */
export class EnterpriseConnectorState {
  readonly #deps: Deps;
  readonly #generations = new Map<string, number>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Begins a change. An earlier one that is still under way will have no effect. */
  beginGeneration({ identityKey }: LocalIdentityScope): number {
    const generation = (this.#generations.get(identityKey) ?? 0) + 1;
    this.#generations.set(identityKey, generation);
    return generation;
  }

  /** Replaces the identity's organisation connectors, or keeps them. Users keep their switches and values. */
  async apply(request: EnterpriseApply): Promise<void> {
    if (request.intent === 'preserve') return;
    const { scope, generation, servers } = request;
    await this.#deps.store.mutate(scope, async (document) => {
      if (this.#generations.get(scope.identityKey) !== generation) return;
      document.connectors = this.#merge(document.connectors, servers);
    });
  }

  #merge(connectors: readonly ConnectorRecord[], servers: EnterpriseServers): ConnectorRecord[] {
    const wanted = new Map(
      Object.entries(servers).map(([name, config]) => [connectorNameKey(name), { name, config }]),
    );
    const kept = connectors.flatMap((record) => {
      const key = connectorNameKey(record.name);
      const next = wanted.get(key);
      if (!isOrganizationConnector(record)) {
        if (next) {
          this.#deps.log.warn('An enterprise connector has the name of another connector', {
            name: record.name,
          });
        }
        wanted.delete(key);
        return [record];
      }
      wanted.delete(key);
      return next ? [withConfig(record, next.config)] : [];
    });
    const added = Array.from(wanted.values(), ({ name, config }) =>
      createConnectorRecord(name, config),
    );
    return [...kept, ...added];
  }
}

/** Returns whether the organisation's configuration, and not its market, has supplied the connector. */
export function isOrganizationConnector({ source, config }: ConnectorRecord): boolean {
  return (
    source === 'enterprise' && config._source === 'enterprise' && !isEnterpriseMarketEntry(config)
  );
}

function withConfig(record: ConnectorRecord, next: StoredServerConfig): ConnectorRecord {
  const { _parameters, _authResetByUser, enabled } = record.config;
  const config = {
    ...next,
    ...(enabled !== undefined && { enabled }),
    ...(_parameters && { _parameters }),
    ...(_authResetByUser && { _authResetByUser }),
  } as StoredServerConfig;
  if (isDeepStrictEqual(config, record.config)) return record;
  return { ...record, displayName: config._displayName ?? record.name, config };
}
