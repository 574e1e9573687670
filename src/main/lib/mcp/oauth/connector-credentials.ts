import { isDeepStrictEqual } from 'node:util';
import { and, eq } from 'drizzle-orm';
import { assertLocalIdentityScope } from '#main/auth/identity/scope.ts';
import { getDatabase, writeTransaction } from '#main/lib/data/db/database.ts';
import { errorMessage } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import {
  decodeIdentityConnectorValue,
  encodeIdentityConnectorValue,
  type IdentityEncryptionProvider,
} from '../connectors/connector-encryption.ts';
import { deleteCredential } from '../connectors/connector-repository.ts';
import { type McpOAuthToken, mcpOAuthTokenSchema } from './oauth-token.ts';
import { connectorCredentials } from './schema.ts';

interface Deps {
  encryption: IdentityEncryptionProvider;
  log: CategoryLogger;
}

/**
 * Stores the authorisation of each identity's connectors, encrypted and outside their configurations, so that a
 * renewed token is no change of the configuration.
 */
export class IdentityConnectorCredentials {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns undefined also for a credential that cannot be decrypted. */
  get(scope: LocalIdentityScope, connectorId: string): McpOAuthToken | undefined {
    assertLocalIdentityScope(scope);
    return this.#read(scope, connectorId);
  }

  #read({ identityKey }: LocalIdentityScope, connectorId: string): McpOAuthToken | undefined {
    const row = getDatabase()
      .select()
      .from(connectorCredentials)
      .where(isCredentialRow(identityKey, connectorId))
      .get();
    if (!row) return undefined;
    try {
      const owner = { identityKey, key: credentialKey(connectorId) };
      const { encryption } = this.#deps;
      const value = decodeIdentityConnectorValue(encryption, owner, row.encryptedPayload);
      const { expiresAt } = row;
      const stored = mcpOAuthTokenSchema.parse(value);
      return expiresAt === null ? stored : { ...stored, expiresAt };
    } catch (error) {
      const fields = { connectorId, error: errorMessage(error) };
      this.#deps.log.warn('Failed to read a connector credential', fields);
      return undefined;
    }
  }

  /** Returns whether the user has signed in. It is for display, so the identity need not be active. */
  hasToken(scope: LocalIdentityScope, connectorId: string): boolean {
    try {
      return Boolean(this.#read(scope, connectorId)?.accessToken);
    } catch {
      // The database is closed while the application quits or moves its data.
      return false;
    }
  }

  /** Throws if the credential cannot be encrypted. */
  set(scope: LocalIdentityScope, connectorId: string, token: McpOAuthToken): void {
    assertLocalIdentityScope(scope);
    this.#write(scope, connectorId, token);
  }

  /** Takes over what an earlier version stored for the user. The identity need not be active. */
  adopt(identityKey: string, connectorId: string, token: McpOAuthToken): void {
    this.#write({ identityKey }, connectorId, token);
  }

  /**
   * Replaces a credential that is still `before`, and returns whether it was. It works for an identity that has
   * left meanwhile too: the server has already invalidated the old refresh token, so the new one must not be lost.
   */
  renew(
    scope: LocalIdentityScope,
    connectorId: string,
    before: McpOAuthToken,
    after: McpOAuthToken,
  ): boolean {
    return writeTransaction(() => {
      if (!isDeepStrictEqual(this.#read(scope, connectorId), before)) return false;
      this.#write(scope, connectorId, after);
      return true;
    });
  }

  #write(
    { identityKey }: Pick<LocalIdentityScope, 'identityKey'>,
    connectorId: string,
    token: McpOAuthToken,
  ): void {
    const { expiresAt, ...payload } = mcpOAuthTokenSchema.parse(token);
    const owner = { identityKey, key: credentialKey(connectorId) };
    const values = {
      expiresAt: expiresAt ?? null,
      encryptedPayload: encodeIdentityConnectorValue(this.#deps.encryption, owner, payload),
      updatedAt: new Date(),
    };
    getDatabase()
      .insert(connectorCredentials)
      .values({ identityKey, connectorId, ...values })
      .onConflictDoUpdate({
        target: [connectorCredentials.identityKey, connectorCredentials.connectorId],
        set: values,
      })
      .run();
  }

  delete(scope: LocalIdentityScope, connectorId: string): void {
    assertLocalIdentityScope(scope);
    deleteCredential(scope.identityKey, connectorId);
  }
}

function credentialKey(connectorId: string): string {
  return `credential:${connectorId}`;
}

function isCredentialRow(identityKey: string, connectorId: string) {
  const isOwn = eq(connectorCredentials.identityKey, identityKey);
  return and(isOwn, eq(connectorCredentials.connectorId, connectorId));
}
