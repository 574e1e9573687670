import { eq } from 'drizzle-orm';
import * as z from 'zod';
import { getDatabase } from '../db/database.ts';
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
