import { randomUUID } from 'node:crypto';
import path from 'node:path';
import { eq, inArray } from 'drizzle-orm';
import { getChatRow } from '#main/lib/data/chats/read-chats.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { assertChatIdentitiesAccess, assertChatIdentityAccess } from '#main/lib/data/ownership.ts';
import { sessionWorkspaces } from '../session-sdk/schema.ts';

export interface SessionWorkspace {
  sessionId: string;
  root: string;
}

/** Returns the id under which other devices know the working folder of the session. It never changes. */
export function ensureWorkspaceId(workspace: SessionWorkspace): string {
  return ensureWorkspaceIds([workspace]).get(workspace.sessionId)!;
}

/** Returns the ids by session. */
export function ensureWorkspaceIds(workspaces: readonly SessionWorkspace[]): Map<string, string> {
  if (workspaces.length === 0) return new Map();
  const sessionIds = [...new Set(workspaces.map(({ sessionId }) => sessionId))];
  assertChatIdentitiesAccess(sessionIds);
  const known = getDatabase()
    .select()
    .from(sessionWorkspaces)
    .where(inArray(sessionWorkspaces.sessionId, sessionIds))
    .all();
  const keyOf = ({ sessionId, root }: SessionWorkspace): string =>
    JSON.stringify([sessionId, root]);
  const ids = new Map(known.map((row) => [keyOf(row), row.workspaceId]));
  const added: (typeof known)[number][] = [];
  const bySession = new Map<string, string>();
  for (const { sessionId, root: given } of workspaces) {
    const root = path.resolve(given);
    const key = keyOf({ sessionId, root });
    const workspaceId = ids.get(key) ?? `ws_${randomUUID()}`;
    if (!ids.has(key)) added.push({ workspaceId, sessionId, root });
    ids.set(key, workspaceId);
    bySession.set(sessionId, workspaceId);
  }
  if (added.length > 0) getDatabase().insert(sessionWorkspaces).values(added).run();
  return bySession;
}

/** Returns the folder into which the session writes its results, if it has one of its own. */
export function readSessionOutputDirectory(sessionId: string): string | undefined {
  const chat = getChatRow(sessionId);
  return chat && !chat.deletedAt ? chat.outputDirectory || undefined : undefined;
}

/** Returns the folder that another device means, if it belongs to a task of the current identity. */
export function findWorkspace(workspaceId: string): SessionWorkspace | undefined {
  const isNamed = eq(sessionWorkspaces.workspaceId, workspaceId);
  const workspace = getDatabase().select().from(sessionWorkspaces).where(isNamed).get();
  if (workspace) assertChatIdentityAccess(workspace.sessionId);
  return workspace;
}
