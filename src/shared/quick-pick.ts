import * as z from 'zod';
import { userMessagePartsSchema } from './messages/user-message-parts.ts';

/** A task that the quick pick offers to open. */
export interface QuickPickTask {
  id: string;
  name: string | null;
  chatType: 'task' | 'im';
  updatedAt: Date;
  latestSubChatId: string | null;
  /** True while a turn of the latest conversation is running. */
  isRunning: boolean;
  /** True while that turn waits for an answer or an approval. */
  isWaiting: boolean;
  /** The messaging platform of a channel's chat. */
  channelPlatform: string | null;
  taskGroup: 'scheduled' | 'channel' | 'recent';
}

export const quickPickTaskSchema = z.object({
  /** Sending the same message again with the same id creates no second task. */
  userMessageId: z.uuid(),
  prompt: z.string().trim().min(1),
  userMessageParts: userMessagePartsSchema.optional(),
});

/** The value of the shortcut setting that stands for tapping a modifier key twice. */
export const doubleTapShortcut = 'double-tap';
/** The value of the shortcut settings that switches a shortcut off. */
export const noShortcut = 'none';

/**
 * Says whether a global shortcut works: `taken` by another program, `unsupported` by this system, `invalid` because it
 * names no key, or `permission` because the system does not let the application see keys.
 */
export type ShortcutState = 'active' | 'off' | 'taken' | 'unsupported' | 'invalid' | 'permission';

export interface ShortcutStatus {
  /** A keybinding such as "ctrl+alt+space", or "double-tap". It is kept while the state is "off". */
  shortcut: string;
  state: ShortcutState;
}
