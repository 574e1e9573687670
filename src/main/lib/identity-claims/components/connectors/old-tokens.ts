import type Database from 'better-sqlite3';
import type { IdentityEncryptionProvider } from '#main/lib/mcp/connectors/connector-encryption.ts';
import { type McpOAuthToken, mcpOAuthTokenSchema } from '#main/lib/mcp/oauth/oauth-token.ts';
import { fromEncryptedMcpOAuthPayload } from '#main/lib/mcp/oauth/shared-auth-tokens.ts';
import { PathManager } from '#main/lib/data/paths/path-manager.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { readBoundedFile } from '#main/lib/system/claim-files/bounded-read.ts';
import { errorCode, errorName } from '#shared/errors.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import type { IdentityClaim } from '../component.ts';
import { hasTable } from '../old-settings.ts';

const log = createCategoryLogger('Claims');

interface TokenRow {
  serverName: string;
  expiresAt: number | null;
  payload: Buffer;
}

/**
 * Returns the user's authorisations of connectors, by the name of the connector. One that cannot be decrypted is left out:
 * the user signs in again there.
 */
export async function readOldTokens(
  { source, identityKey, assertCurrent }: IdentityClaim,
  encryption: IdentityEncryptionProvider,
): Promise<Map<string, McpOAuthToken>> {
  const tokens = await readTokenFile(source.roots.userData, assertCurrent);
  for (const { serverName, expiresAt, payload } of readRows(source.database, identityKey)) {
    try {
      tokens.set(serverName, fromEncryptedMcpOAuthPayload(payload, expiresAt, encryption));
    } catch (error) {
      log.warn('Leaving out the sign-in of a connector that cannot be decrypted', {
        serverName,
        error: errorName(error),
      });
    }
  }
  return tokens;
}

/** Early versions stored the tokens for the whole computer, later ones for each user. */
function readRows(database: Database.Database, identityKey: string): TokenRow[] {
  if (!hasTable(database, 'mcp_oauth_tokens')) return [];
  const select = `SELECT server_name AS serverName, expires_at AS expiresAt, encrypted_payload AS payload
    FROM mcp_oauth_tokens WHERE user_id IN ('', ?) ORDER BY user_id`;
  return database.prepare<[string], TokenRow>(select).all(userOf(identityKey));
}

/** An identity key names the authority, the kind of account and then the user. */
function userOf(identityKey: string): string {
  const [, , userId] = JSON.parse(identityKey.slice(identityKey.indexOf('['))) as string[];
  return userId ?? '';
}

/** The oldest versions kept the tokens in a file. */
async function readTokenFile(
  userData: string,
  assertCurrent: () => void,
): Promise<Map<string, McpOAuthToken>> {
  const { mcpAuth } = PathManager.sharedApplicationResources(userData);
  try {
    const text = (await readBoundedFile(mcpAuth, undefined, assertCurrent)).toString('utf8');
    const stored = parseJson(text);
    const entries = Object.entries(isRecord(stored) ? stored : {});
    return new Map(
      entries.flatMap(([name, entry]) => {
        const { data: token } = mcpOAuthTokenSchema.safeParse(entry);
        return token?.accessToken ? [[name, token] as const] : [];
      }),
    );
  } catch (error) {
    assertCurrent();
    if (errorCode(error) === 'ENOENT') return new Map();
    log.warn('Leaving out the sign-ins of connectors whose file cannot be read', {
      error: errorName(error),
    });
    return new Map();
  }
}
