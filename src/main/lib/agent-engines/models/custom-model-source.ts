import type { OwnKeyModel } from '#platform/agent-sdk/options.ts';
import type { CustomModel } from '#shared/models/model-list.ts';
import type { ModelExecutionHarness } from '#shared/models/session-route.ts';
import type { ModelCatalogSnapshot } from './catalog-snapshot.ts';
import type { ResolvedModelRoute } from './model-routes.ts';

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
