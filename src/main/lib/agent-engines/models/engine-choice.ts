import * as z from 'zod';
import { defineSetting } from '#main/lib/data/settings/define-setting.ts';
import { getSetting, updateSetting } from '#main/lib/data/settings/settings.ts';
import { CodedError } from '#shared/errors.ts';
import type { EngineChoice, EngineOverview } from '#shared/models/engine-overview.ts';
import type { ModelExecutionHarness } from '#shared/models/session-route.ts';
import { MODEL_EXECUTION_HARNESSES } from '#shared/profile/schema/execution-modes.ts';
import type { HarnessAvailability } from '../availability/harness-availability.ts';
import type { ModelCatalogSnapshot } from './catalog-snapshot.ts';
import { ModelCatalogError } from './model-catalog-error.ts';
import type { ModelCatalogService } from './model-catalog-service.ts';

/** The engine that the user has chosen for each model, by model key. */
export const modelEnginesSetting = defineSetting({
  key: 'modelEngines',
  schema: z.record(z.string(), z.enum(MODEL_EXECUTION_HARNESSES).optional().catch(undefined)),
  default: {},
  scope: 'identity',
});

interface Deps {
  catalog: Pick<
    ModelCatalogService,
    | 'getSnapshot'
    | 'listModelsFromSnapshot'
    | 'resolveFrozenHarnessRouteFromSnapshot'
    | 'resolveNewSessionRouteFromSnapshot'
  >;
  getAvailability: (harness: ModelExecutionHarness) => HarnessAvailability;
  /** Returns false if the organisation decides on the engine. */
  mayChoose: () => boolean;
}

/** The user can install these, so they are listed even when they are missing. */
const installableEngines: readonly ModelExecutionHarness[] = ['opencode', 'codex'];

export function getChosenEngine(modelKey: string): ModelExecutionHarness | undefined {
  return getSetting(modelEnginesSetting)[modelKey];
}

/** Shows the user which engines there are, and lets them choose one for each model. */
export class EngineChoices {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async getOverview(): Promise<EngineOverview> {
    const { catalog, getAvailability, mayChoose } = this.#deps;
    const engines = MODEL_EXECUTION_HARNESSES.map((id) => {
      const availability = getAvailability(id);
      if (availability.available) return { id, state: 'ready' } as const;
      return {
        id,
        state: availability.reason === 'artifact-missing' ? 'missing' : 'broken',
      } as const;
    }).filter(({ id, state }) => state === 'ready' || installableEngines.includes(id));
    const snapshot = await catalog.getSnapshot();
    const { models, customModels } = catalog.listModelsFromSnapshot(snapshot);
    return {
      engines,
      mayChoose: mayChoose(),
      models: [...models, ...customModels].map(({ key: modelKey }) => ({
        modelKey,
        engine: unlessUnroutable(() =>
          catalog.resolveNewSessionRouteFromSnapshot(snapshot, modelKey),
        )?.harness,
        compatibleEngines: engines
          .map(({ id }) => id)
          .filter((id) => this.#canRun(snapshot, modelKey, id)),
      })),
    };
  }

  /** Applies to new conversations. Throws if the model cannot run on the engine here. */
  async choose({ modelKey, engine }: EngineChoice): Promise<void> {
    const { catalog, getAvailability, mayChoose } = this.#deps;
    const snapshot = await catalog.getSnapshot();
    if (
      !mayChoose() ||
      !getAvailability(engine).available ||
      !this.#canRun(snapshot, modelKey, engine)
    ) {
      throw new CodedError('ENGINE_CHOICE_UNAVAILABLE');
    }
    updateSetting(modelEnginesSetting, (chosen) => ({ ...chosen, [modelKey]: engine }));
  }

  #canRun(
    snapshot: ModelCatalogSnapshot,
    modelKey: string,
    harness: ModelExecutionHarness,
  ): boolean {
    const resolve = () =>
      this.#deps.catalog.resolveFrozenHarnessRouteFromSnapshot(snapshot, modelKey, harness);
    return unlessUnroutable(resolve) !== undefined;
  }
}

function unlessUnroutable<Route>(resolve: () => Route): Route | undefined {
  try {
    return resolve();
  } catch (error) {
    if (error instanceof ModelCatalogError) return undefined;
    throw error;
  }
}
