import * as z from 'zod/mini';
import { localIdentityScopeSchema, type LocalIdentityScope } from '../identity.ts';

/** Says what a page shows. It reports again whenever that changes, and at least every 15 seconds. */
export const taskViewPreferencesSchema = z.object({
  /** A session of another device. */
  viewedSessionId: z.optional(z.string()),
  viewedLocalChatId: z.optional(z.string()),
  viewedLocalSubChatId: z.optional(z.string()),
  /** Whether something hides the conversation, so that the user does not see what happens there. */
  isCovered: z.optional(z.boolean()),
});
export type TaskViewPreferences = z.infer<typeof taskViewPreferencesSchema>;

/** A notification that the page shows, because the system cannot. */
export type TaskNotification = { title: string; body: string } & (
  | { chatId: string; subChatId?: string }
  | { backgroundTaskId: string }
);

/** What the main window should open, after a click in the tray or on a notification. */
export type TrayTarget =
  | { metadataToken: string }
  | { chatId: string; subChatId?: string; identityScope: LocalIdentityScope }
  | string;

export const HOST_RENDERER_COMMANDS = { CHAT_NEW: 'chat.new' } as const;

/** Asks a page to do what the user has chosen outside the window. */
export interface HostCommand {
  id: (typeof HOST_RENDERER_COMMANDS)[keyof typeof HOST_RENDERER_COMMANDS];
  source: string;
  identityScope?: LocalIdentityScope;
}

export const trayNavigationSchema = z.tuple([localIdentityScopeSchema]);
export const trayPendingChatsSchema = z.tuple([
  z.array(z.string()).check(z.maxLength(1000)),
  localIdentityScopeSchema,
]);

/** The answers of a conversation that the user has in view. */
export const visibleContentSchema = z.object({
  chatId: z.string(),
  subChatId: z.string(),
  messageIds: z.array(z.string()).check(z.maxLength(1000)),
});
export type VisibleContent = z.infer<typeof visibleContentSchema>;
