import * as z from 'zod';
import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { demoReceiptKey } from '#main/lib/data/chats/core/chat-fields.ts';
import { notifyManagedConversationChanged } from '#main/lib/data/chats/core/conversation-changes.ts';
import { getChatRow } from '#main/lib/data/chats/read-chats.ts';
import { identityProcedure, router } from '#main/rpc/trpc.ts';
import { announcePromotionChange } from './promotion-link.ts';
import { demoSessions } from './demo-sessions.ts';
import { type DemoReplay, readDemoReplayMessages } from './replay-messages.ts';

const id = z.string().min(1).max(128);

/** The replay that was shown last, so that a window that opens it again need not wait. */
let shown: DemoReplay | undefined;

/** Shows how imported examples were made. */
export const demoTaskProcedures = router({
  /** Returns null once the user has watched the replay. */
  getReplay: identityProcedure
    .input(z.object({ chatId: id, subChatId: id }))
    .query(async ({ input }) => {
      const key = demoReceiptKey.read(getChatRow(input.chatId));
      if (key === undefined) return null;
      shown = await readDemoReplayMessages(key, requireChatIdentityScope, shown);
      const { target, instanceId } = shown.input;
      // A package may hold further tasks, which are shown as they are.
      if (target.subChatId !== input.subChatId) return null;
      return { instanceId, messages: shown.replayMessages };
    }),
  completeReplay: identityProcedure
    // Without an instance, the replay could not be shown, and the user has seen only its result.
    .input(z.object({ chatId: id, instanceId: id.optional() }))
    .mutation(({ input }) => {
      const { chatId } = input;
      const key = demoReceiptKey.read(getChatRow(chatId));
      const { replay } = (key !== undefined && demoSessions.read(key)) || {};
      // Another window may have completed it.
      if (key === undefined || !replay) return;
      const { instanceId = replay.instanceId } = input;
      demoSessions.completeReplay(key, instanceId, requireChatIdentityScope);
      shown = undefined;
      notifyManagedConversationChanged(chatId, 'updated');
      announcePromotionChange();
    }),
});
