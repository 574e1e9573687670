import { and, eq } from 'drizzle-orm';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { IdentityEncryptionProvider } from '../connectors/connector-encryption.ts';
import { ConnectorError } from '../connectors/connector-error.ts';
import type { McpAuthTokens } from './auth-tokens.ts';
import { type McpOAuthToken, mcpOAuthTokenSchema } from './oauth-token.ts';
import { mcpOAuthTokens } from './schema.ts';

interface Deps {
  encryption: IdentityEncryptionProvider;
  /** Returns the signed-in user's id. */
  getUserId: () => string | undefined;
  log: CategoryLogger;
}

const encryptionVersion = 1;

/** Encrypts everything but the expiry, which has its own column. */
export function toEncryptedMcpOAuthPayload(
  { expiresAt: _expiresAt, ...payload }: McpOAuthToken,
  encryption: IdentityEncryptionProvider,
): Buffer {
  assertEncryptionAvailable(encryption);
  return encryption.encryptString(JSON.stringify(payload));
}

/** Throws if the payload cannot be decrypted or understood. */
export function fromEncryptedMcpOAuthPayload(
  bytes: Buffer,
  expiresAt: number | null,
  encryption: IdentityEncryptionProvider,
): McpOAuthToken {
  assertEncryptionAvailable(encryption);
  const payload = mcpOAuthTokenSchema.parse(parseJson(encryption.decryptString(bytes)));
  return expiresAt === null ? payload : { ...payload, expiresAt };
}

/** Stores the authorisations of an installation whose connectors are shared, for each signed-in user. */
export class SharedAuthTokens implements McpAuthTokens {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  getMcpAuthTokenSync(serverName: string): McpOAuthToken | undefined {
    const userId = this.#deps.getUserId();
    if (userId === undefined) return undefined;
    try {
      const row = getDatabase()
        .select()
        .from(mcpOAuthTokens)
        .where(isTokenRow(userId, serverName))
        .get();
      return row && this.#decode(row);
    } catch {
      return undefined;
    }
  }

  readMcpAuthConfigSync(): Record<string, McpOAuthToken> {
    const userId = this.#deps.getUserId();
    if (userId === undefined) return {};
    try {
      const isOwn = eq(mcpOAuthTokens.userId, userId);
      const rows = getDatabase().select().from(mcpOAuthTokens).where(isOwn).all();
      return Object.fromEntries(
        rows.flatMap((row) => {
          const token = this.#tryDecode(row);
          return token?.accessToken ? [[row.serverName, token]] : [];
        }),
      );
    } catch {
      return {};
    }
  }

  setMcpAuthTokenSync(serverName: string, token: McpOAuthToken): void {
    const userId = this.#deps.getUserId();
    if (userId === undefined) {
      const message = 'Cannot store an MCP OAuth token without a signed-in user';
      throw new CodedError('MCP_OAUTH_USER_REQUIRED', { message, details: { operation: 'store' } });
    }
    const values = {
      expiresAt: token.expiresAt ?? null,
      encryptedPayload: toEncryptedMcpOAuthPayload(token, this.#deps.encryption),
      encryptionVersion,
      updatedAt: new Date(),
    };
    getDatabase()
      .insert(mcpOAuthTokens)
      .values({ userId, serverName, ...values })
      .onConflictDoUpdate({
        target: [mcpOAuthTokens.userId, mcpOAuthTokens.serverName],
        set: values,
      })
      .run();
  }

  async removeMcpAuthToken(serverName: string): Promise<void> {
    const userId = this.#deps.getUserId();
    if (userId === undefined) return;
    getDatabase().delete(mcpOAuthTokens).where(isTokenRow(userId, serverName)).run();
  }

  #tryDecode(row: typeof mcpOAuthTokens.$inferSelect): McpOAuthToken | undefined {
    try {
      return this.#decode(row);
    } catch (error) {
      const fields = { serverName: row.serverName, error: errorMessage(error) };
      this.#deps.log.warn('Failed to read a stored MCP OAuth token', fields);
      return undefined;
    }
  }

  #decode({ encryptedPayload, expiresAt }: typeof mcpOAuthTokens.$inferSelect): McpOAuthToken {
    return fromEncryptedMcpOAuthPayload(encryptedPayload, expiresAt, this.#deps.encryption);
  }
}

function assertEncryptionAvailable(encryption: IdentityEncryptionProvider): void {
  if (encryption.isEncryptionAvailable()) return;
  throw new ConnectorError('IDENTITY_CONNECTOR_ENCRYPTION_UNAVAILABLE');
}

function isTokenRow(userId: string, serverName: string) {
  return and(eq(mcpOAuthTokens.userId, userId), eq(mcpOAuthTokens.serverName, serverName));
}
