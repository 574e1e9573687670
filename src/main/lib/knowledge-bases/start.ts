import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { captureLocalIdentityScope, runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { BuiltinToolRegistry } from '#main/lib/host-tools/registry/builtin-tool-registry.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { exposeFeatureFlag } from '#main/lib/remote-config/page-flags.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import {
  isKnowledgeBaseVisible,
  onKbVisibilityChanged,
  registerKnowledgeBaseFeature,
} from './kb-gate.ts';
import { createKbSearchTool } from './kb-search-tool.ts';
import { getKnowledgeBaseService } from './service/knowledge-base-service.ts';

/** Offers knowledge bases to pages and agents while they are switched on, until disposed. */
export function startKnowledgeBases(): Dispose {
  const service = getKnowledgeBaseService();
  const registry = BuiltinToolRegistry.getInstance();
  let wasOffered = false;
  const followOffer = (): void => {
    const isOffered = isKnowledgeBaseVisible() && service.hasKnowledgeBases();
    if (isOffered !== wasOffered) registry.announceVisibilityChange();
    wasOffered = isOffered;
  };
  const disposals = [
    registerKnowledgeBaseFeature(),
    exposeFeatureFlag('knowledgeBaseEnabled', {
      get: isKnowledgeBaseVisible,
      onChange: onKbVisibilityChanged,
    }),
    registry.registerTool(createKbSearchTool({ service, isVisible: isKnowledgeBaseVisible })),
    service.onChanged(followOffer),
    onKbVisibilityChanged(followOffer),
    onKbVisibilityChanged(() => void syncInBackground()),
    getAuthManagerV2().onIdentityCalibrated(() => void syncInBackground()),
  ];
  void syncInBackground();
  return () => disposeAll(disposals);
}

/** The user may have changed notebooks on another device. */
async function syncInBackground(): Promise<void> {
  if (!isKnowledgeBaseVisible()) return;
  try {
    const scope = captureLocalIdentityScope();
    await runWithChatIdentityScope(scope, () => getKnowledgeBaseService().syncFromRemote());
  } catch (error) {
    // The list is read again when the user opens it.
    createCategoryLogger('KnowledgeBase').debug('Failed to sync the notebooks', { error });
  }
}
