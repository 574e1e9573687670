import { eq } from 'drizzle-orm';
import * as z from 'zod';
import type { Dispose } from '#shared/async/disposable.ts';
import { getDatabase } from '../db/database.ts';
import { captureConversationTarget } from './conversation-target.ts';
import { defineChatField } from './core/define-chat-field.ts';
import { chats } from './schema.ts';

const nativeManagementSchema = z.object({
  schemaVersion: z.literal(1),
  subChatId: z.string().min(1),
  metadataRevision: z.boolean(),
});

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

/** Speaks for the applications that own conversations. */
interface ManagedConversationRegistry {
  /** Throws if the application that owns the conversation does not allow its deletion. */
  assertConversationDeletionReady(
    chatId: string,
    chat: { metadata: string | null; subChatIds: readonly string[] },
  ): void;
}

let registry: ManagedConversationRegistry | undefined;

export function registerManagedConversations(next: ManagedConversationRegistry): Dispose {
  registry = next;
  return () => {
    if (registry === next) registry = undefined;
  };
}

/** Returns the chat's management record, or undefined for an ordinary chat. */
export function readNativeManagement(
  chatId: string,
): z.infer<typeof nativeManagementSchema> | undefined {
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
