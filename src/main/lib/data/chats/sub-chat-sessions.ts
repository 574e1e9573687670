import { and, desc, eq, isNull, sql } from 'drizzle-orm';
import * as z from 'zod';
import { getDatabase } from '../db/database.ts';
import {
  assertChatIdentityAccess,
  assertSubChatIdentityAccess,
  chatIdentityCondition,
  checkSubChatIdentityAccess,
  identityTransaction,
} from '../ownership.ts';
import { messages } from '../messages/schema.ts';
import { parseMetadata } from '../messages/stored-message.ts';
import { defineSubChatField } from './core/define-chat-field.ts';
import type { SubChatRow } from './read-chats.ts';
import { chats, subChats } from './schema.ts';
import { updateSubChat } from './update-chats.ts';

// Conversation records for remote control and other clients outside the window.

/** The mode of the workbench in which the conversation takes place. */
export const workspaceMode = defineSubChatField({
  name: 'workspaceModeId',
  schema: z.string(),
  sync: true,
});

const acpBackendHandle = defineSubChatField({
  name: 'acpBackendHandle',
  schema: z.string(),
  sync: false,
});

interface DesktopControlSession {
  /** The sub-chat id. */
  session_id: string;
  chat_id: string;
  title: string | null;
  model: string | null;
}

/** Lists the conversations that can be controlled remotely, most recently updated first. */
export function listDesktopControlSessions(limit: number, offset = 0): DesktopControlSession[] {
  return selectControlSessions().limit(limit).offset(offset).all();
}

export function getDesktopControlSession(subChatId: string): DesktopControlSession | null {
  assertSubChatIdentityAccess(subChatId);
  return selectControlSessions(subChatId).get() ?? null;
}

/** Returns the ids by which the engine and the hosted services know the chat's latest conversation. */
export function getLatestSessionIdByChatId(chatId: string): {
  sessionId: string | null;
  chatId: string;
  subChatId: string | null;
  requestSetId: string | null;
  turnId: string | null;
} {
  assertChatIdentityAccess(chatId);
  const latest = getDatabase()
    .select({ id: subChats.id, sessionId: subChats.sessionId })
    .from(subChats)
    .where(eq(subChats.chatId, chatId))
    .orderBy(desc(subChats.updatedAt), desc(subChats.id))
    .get();
  return {
    sessionId: latest?.sessionId ?? null,
    chatId,
    subChatId: latest?.id ?? null,
    requestSetId: latest ? readRequestSetId(latest.id) : null,
    turnId: latest ? chatId : null,
  };
}

/** Returns the conversation of the current identity that an engine's session belongs to. */
export function findSubChatIdBySession(sessionId: string): string | undefined {
  return getDatabase()
    .select({ id: subChats.id })
    .from(subChats)
    .innerJoin(chats, eq(subChats.chatId, chats.id))
    .where(and(eq(subChats.sessionId, sessionId), chatIdentityCondition()))
    .get()?.id;
}

/** Sets the conversation's workspace mode and returns its row. Null clears the mode. */
export function setWorkspaceModeId(change: {
  subChatId: string;
  workspaceModeId: string | null;
}): SubChatRow | undefined {
  const { subChatId, workspaceModeId } = change;
  return identityTransaction(() => {
    assertSubChatIdentityAccess(subChatId);
    workspaceMode.write(subChatId, workspaceModeId ?? undefined);
    return updateSubChat(subChatId, { updatedAt: new Date() });
  });
}

export function readBackendHandle(subChatId: string): string | undefined {
  const row = getDatabase()
    .select({ ext: subChats.ext })
    .from(subChats)
    .where(eq(subChats.id, subChatId))
    .get();
  return acpBackendHandle.read(row);
}

/** Stores the handle by which phones know the conversation's agent. It fails if the conversation is gone. */
export function setSubChatAcpBackendHandle(change: { id: string; backendHandle: string }): {
  success: boolean;
} {
  const { id, backendHandle } = change;
  return identityTransaction(() => {
    const success = checkSubChatIdentityAccess(id);
    if (success) acpBackendHandle.write(id, backendHandle);
    return { success };
  });
}

function selectControlSessions(subChatId?: string) {
  return getDatabase()
    .select({
      session_id: subChats.id,
      chat_id: subChats.chatId,
      title: sql<string | null>`coalesce(${subChats.name}, ${chats.name})`,
      model: subChats.modelLevel,
    })
    .from(subChats)
    .innerJoin(chats, eq(chats.id, subChats.chatId))
    .where(
      and(
        chatIdentityCondition(),
        isNull(chats.deletedAt),
        isNull(chats.archivedAt),
        subChatId === undefined ? undefined : eq(subChats.id, subChatId),
      ),
    )
    .orderBy(desc(subChats.updatedAt), desc(subChats.id));
}

/** Returns the newest request set id in the metadata of the last messages. */
function readRequestSetId(subChatId: string): string | null {
  const rows = getDatabase()
    .select({ metadata: messages.metadata })
    .from(messages)
    .where(eq(messages.subChatId, subChatId))
    .orderBy(desc(messages.sequence))
    .limit(20)
    .all();
  for (const { metadata } of rows) {
    const { requestSetId } = parseMetadata(metadata);
    if (typeof requestSetId === 'string' && requestSetId !== '') return requestSetId;
  }
  return null;
}
