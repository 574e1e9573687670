import { randomUUID } from 'node:crypto';
import { isDeepStrictEqual } from 'node:util';
import { assertLocalIdentityScope } from '#main/auth/identity/scope.ts';
import { readTransaction, writeTransaction } from '#main/lib/data/db/database.ts';
import { Emitter } from '#shared/async/emitter.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { ConnectorRecord } from '#shared/mcp/connector.ts';
import type { McpServerConfig } from '#shared/mcp/server-config.ts';
import { ConnectorError } from './connector-error.ts';
import { type ConnectorDocument, connectorNameKey, type ConnectorRows } from './connector-rows.ts';

/** The connectors of every identity. Nobody reads or changes those of an identity that is not active. */
export class IdentityConnectorConfigStore {
  readonly #rows: ConnectorRows;
  readonly #changed = new Emitter<LocalIdentityScope>();
  /** The last document that was read, since decrypting is slow. */
  #latest: { identityKey: string; document: ConnectorDocument } | undefined;

  /** Hears whose connectors have changed. */
  readonly onChanged = this.#changed.on;

  constructor(parts: { rows: ConnectorRows }) {
    this.#rows = parts.rows;
  }

  snapshot(scope: LocalIdentityScope): Readonly<ConnectorDocument> {
    assertLocalIdentityScope(scope);
    return readTransaction(() => this.#read(scope.identityKey));
  }

  byName(scope: LocalIdentityScope, name: string): ConnectorRecord | undefined {
    return findByName(this.snapshot(scope), name);
  }

  /** Stores what `change` makes of the document, or nothing when it throws. It must not wait. */
  mutate<Result>(
    scope: LocalIdentityScope,
    change: (document: ConnectorDocument) => Result,
  ): Result {
    assertLocalIdentityScope(scope);
    const { identityKey } = scope;
    const result = writeTransaction(() => {
      const before = this.#read(identityKey);
      const after = structuredClone(before);
      const answer = change(after);
      after.revision++;
      for (const record of after.connectors) raiseRevision(record, before);
      assertUnique(after);
      this.#rows.write(identityKey, before, after);
      return answer;
    });
    this.#changed.emit(scope);
    return result;
  }

  createCustom(scope: LocalIdentityScope, name: string, config: McpServerConfig): ConnectorRecord {
    const record: ConnectorRecord = {
      schemaVersion: 1,
      connectorId: randomUUID(),
      name,
      displayName: name,
      source: 'custom',
      enabled: true,
      configRevision: 1,
      config,
    };
    this.mutate(scope, ({ connectors }) => void connectors.push(record));
    return record;
  }

  #read(identityKey: string): ConnectorDocument {
    const latest = this.#latest;
    const isCurrent =
      latest?.identityKey === identityKey &&
      latest.document.revision === this.#rows.revision(identityKey);
    if (isCurrent) return latest.document;
    const document = this.#rows.read(identityKey);
    this.#latest = { identityKey, document };
    return document;
  }
}

export function findByName(
  { connectors }: Pick<ConnectorDocument, 'connectors'>,
  name: string,
): ConnectorRecord | undefined {
  const nameKey = connectorNameKey(name);
  return connectors.find((record) => connectorNameKey(record.name) === nameKey);
}

function raiseRevision(record: ConnectorRecord, before: ConnectorDocument): void {
  const known = before.connectors.find(({ connectorId }) => connectorId === record.connectorId);
  if (known && !isDeepStrictEqual(known.config, record.config)) {
    record.configRevision = known.configRevision + 1;
  }
}

function assertUnique({ connectors }: ConnectorDocument): void {
  const names = new Set(connectors.map(({ name }) => connectorNameKey(name)));
  if (names.size !== connectors.length) throw new ConnectorError('IDENTITY_CONNECTOR_CONFLICT');
}
