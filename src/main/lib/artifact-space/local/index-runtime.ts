import { runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { getChatRow } from '#main/lib/data/chats/read-chats.ts';
import { artifactDeliveryChanges } from '#main/lib/files/artifacts/turn-presentation.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { captureLocalArtifactHostContext } from './contexts.ts';
import type { LocalArtifactIndexService } from './index-service.ts';

let running: Dispose | undefined;

/** Feeds the index with the files of every stored answer. It loads with the first of them. A second start does nothing. */
export function startLocalArtifactIndexRuntime(getIndex: () => LocalArtifactIndexService): Dispose {
  if (running) return running;
  const unsubscribe = artifactDeliveryChanges.on(({ identityScope, chatId, subChatId }) =>
    runWithChatIdentityScope(identityScope, () => {
      const context = captureLocalArtifactHostContext(getChatRow(chatId)?.sessionNamespace);
      void getIndex().enqueue(subChatId, context);
    }),
  );
  const stop = (): void => {
    if (running !== stop) return;
    running = undefined;
    unsubscribe();
  };
  return (running = stop);
}
