import { createRecordId } from '#main/lib/data/db/columns.ts';
import type { OwnKeyModel } from '#platform/agent-sdk/options.ts';
import type { CustomModel } from '#shared/models/model-list.ts';
import type { ModelExecutionHarness } from '#shared/models/session-route.ts';
import type { ModelCatalogSnapshot } from './catalog-snapshot.ts';
import type { ResolvedModelRoute } from './model-routes.ts';

const ownKeyPrefix = 'custom-';

/** Returns the key of a new own-key model. */
export function createOwnKeyModelKey(): string {
  return ownKeyPrefix + createRecordId();
}

/**
 * Returns whether the key belongs to an own-key model, also once that has been removed or forbidden. What the user writes
 * to such a model must go to no other server.
 */
export function isOwnKeyModelKey(modelKey: string | undefined): boolean {
  return modelKey?.startsWith(ownKeyPrefix) === true;
}

/** Provides the models that the user has connected with their own key. A catalogue model with the same key wins. */
export interface CustomModelSource {
  list(): readonly CustomModel[];
  /** Returns a "local-byok" route, or undefined if no custom model has the key. */
  resolveRoute(request: {
    snapshot: ModelCatalogSnapshot;
    modelKey: string;
    /** Undefined leaves the choice of the engine to the source. */
    harness?: ModelExecutionHarness;
  }): ResolvedModelRoute | undefined;
  /** Returns the model's server and key, or undefined if the model is gone or its key cannot be read. */
  connect(modelKey: string): OwnKeyModel | undefined;
}
