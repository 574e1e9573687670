import { demoReceiptKey } from '#main/lib/data/chats/core/chat-fields.ts';
import { onManagedConversationChanged } from '#main/lib/data/chats/core/conversation-changes.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { announcePromotionChange, connectDemoTasks } from './promotion-link.ts';

/** Lets the promotion import its examples, until disposed. Their code loads with the first use. */
export function startDemoTasks(): Dispose {
  const disposals = [
    connectDemoTasks(async () => (await import('./demo-tasks.ts')).demoTasks),
    // A user who deletes an example before they have watched it can choose another one.
    onManagedConversationChanged((_chatId, type, _subChatId, target) => {
      if (type === 'deleted' && demoReceiptKey.read({ ext: target?.metadata })) {
        announcePromotionChange();
      }
    }),
  ];
  return () => disposeAll(disposals);
}
