import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { getChatRow } from '#main/lib/data/chats/read-chats.ts';
import { artifactDeliveryChanges } from '#main/lib/files/artifacts/turn-presentation.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { captureLocalArtifactHostContext } from './contexts.ts';
import type { LocalArtifactIndexService } from './index-service.ts';

const running = new WeakMap<LocalArtifactIndexService, Dispose>();

/** Feeds the index with the files of every stored answer. A service is started only once. */
export function startLocalArtifactIndexRuntime(service: LocalArtifactIndexService): Dispose {
  const existing = running.get(service);
  if (existing) return existing;
  const subscriptions = [
    artifactDeliveryChanges.on(({ identityScope, chatId, subChatId }) =>
      runWithChatIdentityScope(identityScope, () => {
        const context = captureLocalArtifactHostContext(getChatRow(chatId)?.sessionNamespace);
        void service.enqueue(subChatId, context);
      }),
    ),
    getAuthManagerV2().onAuthContextChanged(() => service.invalidateStale()),
  ];
  const stop = (): void => {
    if (running.get(service) !== stop) return;
    running.delete(service);
    disposeAll(subscriptions);
    service.dispose();
  };
  running.set(service, stop);
  return stop;
}
