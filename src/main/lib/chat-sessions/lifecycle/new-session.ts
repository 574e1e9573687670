import { randomUUID } from 'node:crypto';
import { cp, mkdir, stat } from 'node:fs/promises';
import { existsSync } from 'node:fs';
import path from 'node:path';
import { eq } from 'drizzle-orm';
import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { SessionModelRouteService } from '#main/lib/agent-engines/session-routes/session-model-route-service.ts';
import { createSubChatRecord } from '#main/lib/data/chats/create-chat.ts';
import { readNativeManagement } from '#main/lib/data/chats/managed-conversations.ts';
import { getChatRow } from '#main/lib/data/chats/read-chats.ts';
import { chats } from '#main/lib/data/chats/schema.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { runMetadataWrite } from '#main/lib/data/db/metadata-write.ts';
import { assertChatIdentityAccess } from '#main/lib/data/ownership.ts';
import { getDevizovevDir } from '#main/lib/data/paths/path-manager.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { mainSessionTranscriptPath } from '#platform/agent-sdk/session/transcript-paths.ts';
import { shortId } from '#shared/bound-logger.ts';

const log = createCategoryLogger('SubChats');

type NewSubChat =
  | { success: true; chatId: string; subChatId: string }
  | { success: false; error: string };

/** Starts a task afresh: a new conversation, without the extra directories of the last one. */
export async function createNewSubChat(
  chatId: string,
  routes: Pick<SessionModelRouteService, 'resolveNewSubChatModelExecutionFields'>,
  beforeWrite?: () => void,
): Promise<NewSubChat> {
  const scope = requireChatIdentityScope();
  const chat = getChatRow(chatId);
  if (chat && readNativeManagement(chatId)) {
    return { success: false, error: 'Managed conversation has a fixed execution target' };
  }
  if (!chat || chat.deletedAt) {
    log.error('Chat not found', { chatId });
    return { success: false, error: 'Chat not found' };
  }
  const subChatId = randomUUID();
  const route = await routes.resolveNewSubChatModelExecutionFields({});
  beforeWrite?.();
  assertChatIdentityAccess(chatId, scope);
  createSubChatRecord({ id: subChatId, chatId, mode: 'agent', ...route }, () => {
    const reset = { updatedAt: new Date(), additionalDirectories: null };
    const statement = getDatabase().update(chats).set(reset).where(eq(chats.id, chatId));
    runMetadataWrite(getDatabase(), 'chats', statement);
  });
  log.info('New subChat created', { chat: shortId(chatId), subChat: shortId(subChatId) });
  return { success: true, chatId, subChatId };
}

/** Copies a session's files to where the agent SDK looks for them. It overwrites nothing. */
export async function copySessionDataToSdkProject(
  sourceDirectory: string,
  sessionId: string,
  cwd: string,
  agentHome = getDevizovevDir(),
): Promise<void> {
  // This throws for a session id that could name another directory.
  const targetDirectory = path.dirname(mainSessionTranscriptPath(cwd, sessionId, agentHome));
  await mkdir(targetDirectory, { recursive: true, mode: 0o700 });
  for (const name of [`${sessionId}-session.json`, `${sessionId}.jsonl`, sessionId]) {
    const source = path.join(sourceDirectory, name);
    const target = path.join(targetDirectory, name);
    if (!existsSync(source) || existsSync(target)) continue;
    if (name === sessionId && !(await stat(source)).isDirectory()) continue;
    await cp(source, target, { recursive: true, force: false });
  }
  const projectId = path.basename(targetDirectory);
  log.info('Session data copied to SDK project directory', {
    sessionId,
    projectId,
    targetDirectory,
  });
}
