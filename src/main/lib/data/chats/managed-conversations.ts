import { eq, isNotNull } from 'drizzle-orm';
import * as z from 'zod';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import { getDatabase } from '../db/database.ts';
import { captureConversationTarget } from './conversation-target.ts';
import { ChatFields, defineChatField } from './core/define-chat-field.ts';
import { chats } from './schema.ts';

const nativeManagementSchema = z.object({
  schemaVersion: z.literal(1),
  subChatId: z.string().min(1),
  metadataRevision: z.boolean(),
});

type NativeManagement = z.infer<typeof nativeManagementSchema>;

/** Set in a chat whose metadata an application owns. */
export const nativeManagement = defineChatField({
  name: 'nativeManagement',
  schema: nativeManagementSchema,
  sync: true,
});

/** The application that the task was opened with. */
export const deskComponentBinding = defineChatField({
  name: 'deskComponentBinding',
  schema: z.unknown(),
  sync: true,
});

/** The workbench package that the user has chosen for the task. */
export const activeVadavorId = defineChatField({
  name: 'activeVadavorId',
  schema: z.string(),
  sync: true,
});

/** The application platform's registry of the conversations that it manages. */
interface ManagedConversationRegistry {
  hasComponentBinding(subChatId: string): boolean;
  /** Throws if the application that owns the conversation does not allow its deletion. */
  assertConversationDeletionReady(
    chatId: string,
    chat: { metadata: string | null; subChatIds: readonly string[] },
  ): void;
  /** Releases all persisted conversations and registers these instead. */
  replacePersisted(conversations: { chatId: string; management: NativeManagement }[]): void;
}

let registry: ManagedConversationRegistry | undefined;

export function registerManagedConversations(next: ManagedConversationRegistry): Dispose {
  registry = next;
  return () => {
    if (registry === next) registry = undefined;
  };
}

/** Returns the chat's management record, or undefined for an ordinary chat. */
export function readNativeManagement(chatId: string): NativeManagement | undefined {
  const chat = getDatabase()
    .select({ ext: chats.ext })
    .from(chats)
    .where(eq(chats.id, chatId))
    .get();
  return nativeManagement.read(chat);
}

/** Returns whether the chat's name and archive state may change only through `compareAndSwapSession`. */
export function usesManagedConversationMetadataRevision(chatId: string): boolean {
  return readNativeManagement(chatId)?.metadataRevision === true;
}

/** Returns whether the conversation's turns must go through the application that manages it. */
export function requiresManagedSessionProvider(
  subChatId: string,
  chatExt: string | null | undefined,
): boolean {
  if (chatExt && !isRecord(parseJson(chatExt))) {
    throw new AgentCapabilityError('STORAGE_CORRUPTED', 'Native conversation metadata is invalid');
  }
  const fields = new ChatFields(chatExt);
  if (fields.has(nativeManagement)) {
    if (fields.get(nativeManagement)?.subChatId !== subChatId) throw invalidIdentity();
    return true;
  }
  return fields.has(deskComponentBinding) || registry?.hasComponentBinding(subChatId) === true;
}

/** Rebuilds the registry from the stored chats. One invalid record throws before anything changes. */
export function restoreManagedConversationResources(database = getDatabase()): void {
  const { id, ext } = chats;
  const conversations = database
    .select({ id, ext })
    .from(chats)
    .where(isNotNull(nativeManagement.typeSql()))
    .all()
    .map((chat) => {
      const management = nativeManagement.read(chat);
      if (!management) throw invalidIdentity();
      return { chatId: chat.id, management };
    });
  registry?.replacePersisted(conversations);
}

/** Throws if an application owns the chat and does not allow its deletion. A missing chat passes. */
export function assertChatDeletionReady(chatId: string, database = getDatabase()): void {
  if (!database.select({ id: chats.id }).from(chats).where(eq(chats.id, chatId)).get()) return;
  const { metadata, subChatIds } = captureConversationTarget(
    chatId,
    { isPermanent: false },
    database,
  );
  registry?.assertConversationDeletionReady(chatId, { metadata, subChatIds });
}

function invalidIdentity(): AgentCapabilityError {
  const reason = 'Native managed conversation identity is invalid';
  return new AgentCapabilityError('STORAGE_CORRUPTED', reason);
}
