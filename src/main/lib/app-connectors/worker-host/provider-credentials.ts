import { and, eq } from 'drizzle-orm';
import { assertLocalIdentityScope } from '#main/auth/identity/scope.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import {
  decodeIdentityConnectorValue,
  encodeIdentityConnectorValue,
  type IdentityEncryptionProvider,
} from '#main/lib/mcp/connectors/connector-encryption.ts';
import { connectorCredentials } from '#main/lib/mcp/oauth/schema.ts';
import { errorMessage } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';

interface Deps {
  encryption: IdentityEncryptionProvider;
  log: CategoryLogger;
}

/** Stores what a built-in connector must keep secret, encrypted for one identity. */
export class ProviderCredentials {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns null if there is none, or if it cannot be decrypted. */
  read(scope: LocalIdentityScope, key: string): unknown {
    assertLocalIdentityScope(scope);
    const row = getDatabase().select().from(connectorCredentials).where(isRow(scope, key)).get();
    if (!row) return null;
    try {
      const owner = { identityKey: scope.identityKey, key: ownerKey(key) };
      return decodeIdentityConnectorValue(this.#deps.encryption, owner, row.encryptedPayload);
    } catch (error) {
      const data = { key, error: errorMessage(error) };
      this.#deps.log.warn(
        'A stored sign-in cannot be read; the connector counts as signed out',
        data,
      );
      return null;
    }
  }

  write(scope: LocalIdentityScope, key: string, value: unknown): void {
    assertLocalIdentityScope(scope);
    const { identityKey } = scope;
    const owner = { identityKey, key: ownerKey(key) };
    const encryptedPayload = encodeIdentityConnectorValue(this.#deps.encryption, owner, value);
    const values = { encryptedPayload, expiresAt: null, updatedAt: new Date() };
    getDatabase()
      .insert(connectorCredentials)
      .values({ identityKey, connectorId: key, ...values })
      .onConflictDoUpdate({
        target: [connectorCredentials.identityKey, connectorCredentials.connectorId],
        set: values,
      })
      .run();
  }

  delete(scope: LocalIdentityScope, key: string): void {
    assertLocalIdentityScope(scope);
    getDatabase().delete(connectorCredentials).where(isRow(scope, key)).run();
  }
}

function ownerKey(key: string): string {
  return `provider:${key}`;
}

function isRow({ identityKey }: LocalIdentityScope, key: string) {
  const isOwn = eq(connectorCredentials.identityKey, identityKey);
  return and(isOwn, eq(connectorCredentials.connectorId, key));
}
