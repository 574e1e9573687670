import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { onIdentityChanged } from '#main/auth/identity/follow-identity.ts';
import {
  assertLocalIdentityScope,
  captureLocalIdentityScope,
  getChatIdentityScope,
  runWithChatIdentityScope,
} from '#main/auth/identity/scope.ts';
import { isIdentityHostScopeCurrent } from '#main/auth/identity/host-scope.ts';
import { getUtilityModelClient } from '#main/lib/agent-engines/engines.ts';
import { getServiceEndpoints } from '#main/lib/config/endpoints/service-endpoints.ts';
import { pathManager } from '#main/lib/data/paths/path-manager.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { isAwarenessEffectivelyEnabled } from '#main/lib/memory/awareness-settings.ts';
import { getNetworkRuntime } from '#main/lib/network/network-runtime.ts';
import { downloadMtConfig } from '#main/lib/remote-config/app-modes/mt-config.ts';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { businessAdmission } from '#main/lib/system/lifecycle/business-admission.ts';
import { errorName } from '#shared/errors.ts';
import type { BrandProfileUpdate, BrandProfileView } from '#shared/brand-memory/profile.ts';
import type { BrandMemoryDocument, BrandMemoryView } from '#shared/brand-memory/records.ts';
import {
  type BrandMemoryUpdate,
  brandMemoryUpdateSchema,
} from '#shared/brand-memory/update-schema.ts';
import { ecommerceModeId } from '#shared/industry-editions/ecommerce.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { createReferenceKitMemorySource } from '#main/lib/reference-kits/memory-source.ts';
import { getReferenceKitRepository } from '#main/lib/reference-kits/repositories.ts';
import { BrandMemoryDocumentStore } from './document-store.ts';
import { BrandMemoryDataError } from './errors.ts';
import { generateBrandMemory } from './generate.ts';
import { BrandMemoryGenerationService } from './generation-service.ts';
import { createSpecSource } from './generation-spec.ts';
import { createBrandSubtaskRunner } from './model-query.ts';
import { BrandProfileStore } from './profile-store.ts';
import { BrandMemorySourceStore } from './source-snapshot.ts';

interface BrandMemory {
  profiles: BrandProfileStore;
  documents: BrandMemoryDocumentStore;
  service: BrandMemoryGenerationService;
}

const log = createCategoryLogger('BrandMemory');
const memories = new Map<string, BrandMemory>();
let isFollowingIdentity = false;

const specSource = createSpecSource({
  findUrl() {
    const { promptsJsonUrl, devPromptsJsonUrl } = AppProfile.effective?.brandDna?.memory ?? {};
    const isTest = getServiceEndpoints().getDeploymentEnvironment() === 'test';
    return isTest ? devPromptsJsonUrl : promptsJsonUrl;
  },
  download: (url) => downloadMtConfig(url, getNetworkRuntime().getFetch()),
  onFailure: (error) =>
    log.warn('Failed to read the instructions of the brand memory', {
      errorName: errorName(error),
    }),
});

/** Returns the brand memory of the identity that the running operation works for. */
export function getBrandMemory(
  scope = captureLocalIdentityScope(getChatIdentityScope()),
): BrandMemory {
  if (!isFollowingIdentity) {
    isFollowingIdentity = true;
    onIdentityChanged(getAuthManagerV2(), () => {
      for (const { service } of memories.values()) service.dispose();
      memories.clear();
    });
  }
  const known = memories.get(scope.identityKey);
  if (known) return known;
  const created = createBrandMemory(scope);
  memories.set(scope.identityKey, created);
  return created;
}

function createBrandMemory(scope: LocalIdentityScope): BrandMemory {
  const directory = pathManager.getProfileResourceDir('brand-dna', scope.identityKey);
  const documents = new BrandMemoryDocumentStore(directory);
  const deps = {
    documents,
    snapshots: new BrandMemorySourceStore(directory, writeFileAtomic),
    source: createReferenceKitMemorySource(getReferenceKitRepository),
  };
  const service = new BrandMemoryGenerationService({
    isGateOpen: (isRequested) =>
      AppProfile.appModeId === ecommerceModeId &&
      isIdentityHostScopeCurrent(scope) &&
      // Without the agent's memory, no turn would read the text.
      (isRequested || runWithChatIdentityScope(scope, isAwarenessEffectivelyEnabled)),
    specSource,
    generate: ({ forceFull, ...run }) =>
      runWithChatIdentityScope(scope, () => {
        const runner = createBrandSubtaskRunner(getUtilityModelClient(), scope);
        return generateBrandMemory({ ...deps, runner }, { ...run, isFull: forceFull });
      }),
  });
  return { documents, service, profiles: new BrandProfileStore(directory) };
}

function toView(
  { revision, body, updatedAt, ownBody }: BrandMemoryDocument,
  service: BrandMemoryGenerationService,
): BrandMemoryView {
  return { revision, body, updatedAt, ownBody, generation: service.getGenerationState() };
}

/** What the page reads and changes of the brand memory. */
export const brandMemoryLocalDataProvider = {
  async read(): Promise<BrandMemoryView> {
    const { documents, service } = getBrandMemory();
    return toView(await documents.read(), service);
  },

  /** Saves the user's text, or has it generated again. Throws "conflict" if it has changed since the page read it. */
  async update(input: BrandMemoryUpdate): Promise<BrandMemoryView> {
    const request = brandMemoryUpdateSchema.parse(input);
    const scope = captureLocalIdentityScope(getChatIdentityScope());
    return businessAdmission.runTask(async () => {
      const { documents, service } = getBrandMemory(scope);
      const assertActive = (): void => assertLocalIdentityScope(scope);
      if (request.operation === 'save') {
        const saved = await documents.save(request.body, request.expectedRevision, assertActive);
        assertActive();
        service.requestMaintenance();
        return toView(saved, service);
      }
      const document = await documents.read();
      assertActive();
      if (document.revision !== request.expectedRevision)
        throw new BrandMemoryDataError('conflict');
      service.requestRefresh('manual');
      return toView(document, service);
    });
  },

  async saveProfile(update: BrandProfileUpdate): Promise<BrandProfileView> {
    const scope = captureLocalIdentityScope(getChatIdentityScope());
    return businessAdmission.runTask(() =>
      getBrandMemory(scope).profiles.save(update, () => assertLocalIdentityScope(scope)),
    );
  },
};
