import { readFile, rm } from 'node:fs/promises';
import { and, eq } from 'drizzle-orm';
import { getDatabase, writeTransaction } from '#main/lib/data/db/database.ts';
import { errorCode, errorMessage } from '#shared/errors.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { McpAuthTokens } from './auth-tokens.ts';
import { mcpOAuthTokenSchema } from './oauth-token.ts';
import { mcpOAuthTokens } from './schema.ts';

/** The owner of rows that were stored before tokens belonged to users. */
const legacyUserId = '';

interface LegacyTokenCounts {
  migrated: number;
  /** The user already had a token for these servers, which is kept. */
  conflicts: number;
  skipped: number;
}

interface Deps {
  tokens: McpAuthTokens;
  getUserId: () => string | undefined;
  /** The path of the former token file, which is not encrypted. */
  legacyFile: () => string;
  log: CategoryLogger;
}

/** Moves the tokens of earlier versions to the user who signs in. Never throws. */
export async function migrateMcpOAuthTokensOnLogin(deps: Deps): Promise<void> {
  try {
    await migrateMcpAuthTokensToDatabase(deps);
    const counts = migrateLegacyMcpOAuthTokensToCurrentUser(deps.getUserId());
    deps.log.info('MCP OAuth token legacy migration checked', { ...counts });
  } catch (error) {
    deps.log.warn('MCP OAuth token migration on login failed', { error: errorMessage(error) });
  }
}

/** Moves the tokens of the former file into the database. The file is deleted once all of them are stored. */
export async function migrateMcpAuthTokensToDatabase({ tokens, legacyFile }: Deps): Promise<void> {
  const file = legacyFile();
  let content: string;
  try {
    content = await readFile(file, 'utf8');
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return;
    throw error;
  }
  const entries = parseJson(content);
  if (!isRecord(entries)) return;
  for (const [serverName, entry] of Object.entries(entries)) {
    const { data: token } = mcpOAuthTokenSchema.safeParse(entry);
    if (token?.accessToken && !tokens.getMcpAuthTokenSync(serverName)) {
      tokens.setMcpAuthTokenSync(serverName, token);
    }
  }
  await rm(file);
}

export function migrateLegacyMcpOAuthTokensToCurrentUser(
  userId: string | undefined,
): LegacyTokenCounts {
  const counts = { migrated: 0, conflicts: 0, skipped: 0 };
  writeTransaction(() => {
    const database = getDatabase();
    const isLegacy = eq(mcpOAuthTokens.userId, legacyUserId);
    const rows = database.select().from(mcpOAuthTokens).where(isLegacy).all();
    if (!userId) {
      counts.skipped = rows.length;
      return;
    }
    for (const { serverName } of rows) {
      const isSameServer = eq(mcpOAuthTokens.serverName, serverName);
      const own = and(eq(mcpOAuthTokens.userId, userId), isSameServer);
      const legacy = and(isLegacy, isSameServer);
      if (database.select().from(mcpOAuthTokens).where(own).get()) {
        database.delete(mcpOAuthTokens).where(legacy).run();
        counts.conflicts++;
      } else {
        database.update(mcpOAuthTokens).set({ userId }).where(legacy).run();
        counts.migrated++;
      }
    }
  });
  return counts;
}
