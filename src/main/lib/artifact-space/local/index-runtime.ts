import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { getChatRow } from '#main/lib/data/chats/read-chats.ts';
import { artifactDeliveryChanges } from '#main/lib/files/artifacts/turn-presentation.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { captureLocalArtifactHostContext } from './contexts.ts';
import type { LocalArtifactIndexService } from './index-service.ts';

interface Deps {
  getIndex: () => LocalArtifactIndexService;
  /** Returns the index if it is in use. */
  findIndex: () => LocalArtifactIndexService | undefined;
}

let running: Dispose | undefined;

/** Feeds the index with the files of every stored answer. It loads with the first of them. A second start does nothing. */
export function startLocalArtifactIndexRuntime({ getIndex, findIndex }: Deps): Dispose {
  if (running) return running;
  const subscriptions = [
    artifactDeliveryChanges.on(({ identityScope, chatId, subChatId }) =>
      runWithChatIdentityScope(identityScope, () => {
        const context = captureLocalArtifactHostContext(getChatRow(chatId)?.sessionNamespace);
        void getIndex().enqueue(subChatId, context);
      }),
    ),
    getAuthManagerV2().onAuthContextChanged(() => findIndex()?.invalidateStale()),
  ];
  const stop = (): void => {
    if (running !== stop) return;
    running = undefined;
    disposeAll(subscriptions);
    findIndex()?.dispose();
  };
  return (running = stop);
}
