import { isDeepStrictEqual } from 'node:util';
import { and, eq, inArray } from 'drizzle-orm';
import * as z from 'zod';
import { getDatabase } from '#main/lib/data/db/database.ts';
import type { Secrets } from '#platform/shell/api.ts';
import { errorMessage } from '#shared/errors.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import {
  type ConnectorPreferences,
  connectorPreferencesSchema,
  type ConnectorRecord,
  connectorRecordSchema,
} from '#shared/mcp/connector.ts';
import { connectorHeads, connectorPreferences, connectorRecords } from './schema.ts';

/** Everything that one identity has of connectors, in the order in which they are shown. */
export interface ConnectorDocument {
  revision: number;
  connectors: ConnectorRecord[];
  preferences: ConnectorPreferences;
}

/** Names its owner and its row, so that a value that was put into another one is found out. */
const envelopeSchema = z.object({
  version: z.literal(1),
  identityKey: z.string(),
  key: z.string(),
  value: z.unknown(),
});

type Encryption = Pick<Secrets, 'encrypt' | 'decrypt'>;

/** The rows of an identity's connectors. Call it within a transaction. */
export class IdentityConnectorSqliteRepository {
  readonly #parts: { secrets: () => Encryption; log: CategoryLogger };

  constructor(parts: { secrets: () => Encryption; log: CategoryLogger }) {
    this.#parts = parts;
  }

  revision(identityKey: string): number {
    const head = getDatabase()
      .select()
      .from(connectorHeads)
      .where(eq(connectorHeads.identityKey, identityKey))
      .get();
    return head?.revision ?? 0;
  }

  /** What cannot be read, say because the keyring is locked, is left out here and stays stored. */
  read(identityKey: string): ConnectorDocument {
    const database = getDatabase();
    const connectors = database
      .select()
      .from(connectorRecords)
      .where(eq(connectorRecords.identityKey, identityKey))
      .orderBy(connectorRecords.position)
      .all()
      .flatMap(({ connectorId, enabled, configRevision, encryptedDefinition }) => {
        const definition = this.#open(identityKey, recordKey(connectorId), encryptedDefinition);
        if (!isRecord(definition)) return [];
        const stored = { ...definition, enabled, configRevision };
        const { data: record, error } = connectorRecordSchema.safeParse(stored);
        if (record) return [record];
        const facts = { connectorId, error: error.issues[0]?.message };
        this.#parts.log.warn('Stored connector not understood', facts);
        return [];
      });
    const preferences = database
      .select()
      .from(connectorPreferences)
      .where(eq(connectorPreferences.identityKey, identityKey))
      .all()
      .map(({ key, encryptedValue }) => [
        key,
        this.#open(identityKey, preferenceKey(key), encryptedValue),
      ]);
    return {
      revision: this.revision(identityKey),
      connectors,
      preferences: connectorPreferencesSchema.parse(Object.fromEntries(preferences)),
    };
  }

  /** Writes what differs; only that is encrypted anew. */
  write(identityKey: string, before: ConnectorDocument, after: ConnectorDocument): void {
    const database = getDatabase();
    const kept = new Set(after.connectors.map(({ connectorId }) => connectorId));
    const gone = before.connectors.filter(({ connectorId }) => !kept.has(connectorId));
    database
      .delete(connectorRecords)
      .where(
        and(
          eq(connectorRecords.identityKey, identityKey),
          inArray(
            connectorRecords.connectorId,
            gone.map(({ connectorId }) => connectorId),
          ),
        ),
      )
      .run();
    after.connectors.forEach((record, position) => {
      const known = before.connectors.findIndex(
        ({ connectorId }) => connectorId === record.connectorId,
      );
      if (known === position && isDeepStrictEqual(before.connectors[known], record)) return;
      const { connectorId, enabled, configRevision, ...definition } = record;
      const row = {
        nameKey: connectorNameKey(record.name),
        enabled,
        configRevision,
        position,
        encryptedDefinition: this.#seal(identityKey, recordKey(connectorId), {
          connectorId,
          ...definition,
        }),
      };
      database
        .insert(connectorRecords)
        .values({ identityKey, connectorId, ...row })
        .onConflictDoUpdate({
          target: [connectorRecords.identityKey, connectorRecords.connectorId],
          set: row,
        })
        .run();
    });
    for (const [key, value] of Object.entries(after.preferences)) {
      if (isDeepStrictEqual(before.preferences[key as keyof ConnectorPreferences], value)) continue;
      const encryptedValue = this.#seal(identityKey, preferenceKey(key), value);
      database
        .insert(connectorPreferences)
        .values({ identityKey, key, encryptedValue })
        .onConflictDoUpdate({
          target: [connectorPreferences.identityKey, connectorPreferences.key],
          set: { encryptedValue },
        })
        .run();
    }
    const { revision } = after;
    database
      .insert(connectorHeads)
      .values({ identityKey, revision })
      .onConflictDoUpdate({ target: connectorHeads.identityKey, set: { revision } })
      .run();
  }

  #seal(identityKey: string, key: string, value: unknown): Buffer {
    const envelope = { version: 1, identityKey, key, value };
    return Buffer.from(this.#parts.secrets().encrypt(JSON.stringify(envelope)));
  }

  #open(identityKey: string, key: string, bytes: Buffer): unknown {
    try {
      const text = this.#parts.secrets().decrypt(bytes);
      const envelope = envelopeSchema.parse(parseJson(text));
      if (envelope.identityKey === identityKey && envelope.key === key) return envelope.value;
      throw new Error('It belongs to another row');
    } catch (error) {
      this.#parts.log.warn('Stored connector unavailable', { key, error: errorMessage(error) });
      return undefined;
    }
  }
}

export function connectorNameKey(name: string): string {
  return name.normalize('NFC').toLowerCase();
}

function recordKey(connectorId: string): string {
  return `record:${connectorId}`;
}

function preferenceKey(key: string): string {
  return `preference:${key}`;
}
