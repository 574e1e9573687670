import { eq } from 'drizzle-orm';
import * as z from 'zod';
import {
  activeVadavorId,
  deskComponentBinding,
} from '#main/lib/data/chats/managed-conversations.ts';
import { getSubChatById } from '#main/lib/data/chats/read-chats.ts';
import { chats } from '#main/lib/data/chats/schema.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { assertChatIdentityAccess, identityTransaction } from '#main/lib/data/ownership.ts';

const name = z.string().trim().min(1);

const bindingSchema = z
  .object({
    schemaVersion: z.literal(1),
    appId: name,
    viewId: name.optional(),
    contributionId: name.optional().catch(undefined),
  })
  .refine(({ viewId, contributionId }) => viewId ?? contributionId)
  .transform(({ viewId, contributionId, ...binding }) => ({
    ...binding,
    ...(viewId !== undefined && { viewId }),
    ...(contributionId !== undefined && { contributionId }),
  }));

/** Says with which view or contribution of which application a task was opened. */
export type DeskComponentBinding = Readonly<z.infer<typeof bindingSchema>>;

/** Returns null for anything that is not a complete binding. */
export function normalizeDeskComponentConversationBinding(
  value: unknown,
): DeskComponentBinding | null {
  const { data } = bindingSchema.safeParse(value);
  return data ? Object.freeze(data) : null;
}

interface SubChatBinding {
  readonly chatId: string;
  readonly deletedAt: Date | null;
  readonly binding: DeskComponentBinding | null;
}

/** Returns null if the identity has no such conversation. */
export function readChatDeskComponentBindingForSubChat(subChatId: string): SubChatBinding | null {
  const chat = getSubChatById(subChatId)?.chat;
  if (!chat) return null;
  const binding = normalizeDeskComponentConversationBinding(deskComponentBinding.read(chat));
  return { chatId: chat.id, deletedAt: chat.deletedAt, binding };
}

type ParentState =
  | { readonly type: 'not-found' | 'inactive' }
  | { readonly type: 'active'; readonly chatId: string; readonly binding: DeskComponentBinding };

/** Tells whether the conversation's task belongs to an application now. */
export function resolveDeskComponentParentForSubChat(subChatId: string): ParentState {
  const record = readChatDeskComponentBindingForSubChat(subChatId);
  if (!record) return { type: 'not-found' };
  const { chatId, deletedAt, binding } = record;
  return binding && !deletedAt ? { type: 'active', chatId, binding } : { type: 'inactive' };
}

/** Chooses the workbench package of a task. Null chooses none. A task of an application cannot have one. */
export function writeChatActiveVadavorId(change: {
  readonly chatId: string;
  readonly vadavorId: string | null;
}): void {
  const { chatId, vadavorId } = change;
  identityTransaction(() => {
    const chat = getDatabase()
      .select({ ext: chats.ext })
      .from(chats)
      .where(eq(chats.id, chatId))
      .get();
    if (!chat) throw new Error('Chat not found');
    assertChatIdentityAccess(chatId);
    const isBound = normalizeDeskComponentConversationBinding(deskComponentBinding.read(chat));
    if (vadavorId !== null && isBound) {
      throw new Error('A NKAPP-bound chat cannot activate a Legacy VadaVor');
    }
    activeVadavorId.write(chatId, vadavorId ?? undefined);
  });
}
