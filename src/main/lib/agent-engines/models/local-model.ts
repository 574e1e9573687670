import { canonicalJsonDigest } from '#main/lib/system/digest.ts';
import { LOCAL_MODEL_KEY } from '#shared/local-inference/session.ts';
import { deepFreeze } from '#shared/profile/merge.ts';
import { getLocalInferenceProductModelBridge } from '../model-connections/local-inference.ts';
import { LOCAL_INFERENCE_MODEL_CONNECTION_STRATEGY_ID } from '../model-connections/model-connection.ts';
import { type CatalogModel, composeCatalogModel } from './catalog-model.ts';
import type { ModelCatalogSnapshot } from './catalog-snapshot.ts';
import { defaultScene } from './catalog-snapshots.ts';

export function isLocalInferenceModeKey(modelKey: string | null | undefined): boolean {
  return modelKey === LOCAL_MODEL_KEY;
}

/** Returns the model that runs on this device, if the device offers one. */
export function getLocalInferenceCatalogModel(): CatalogModel | undefined {
  const model = getLocalInferenceProductModelBridge()?.getModelDescriptor();
  if (!model?.enabled) return undefined;
  const { modelId, contextWindow, maxOutputTokens } = model;
  const route = {
    modelId,
    apiProtocol: 'openai',
    providerStrategyId: LOCAL_INFERENCE_MODEL_CONNECTION_STRATEGY_ID,
    limits: { contextWindow, maxInputTokens: contextWindow - maxOutputTokens, maxOutputTokens },
  };
  const record = {
    key: LOCAL_MODEL_KEY,
    displayName: model.displayName,
    modelProvider: 'local',
    isReasoning: model.isReasoning,
    localManifestVersion: model.manifestVersion,
    execution: { preferredHarness: 'opencode', routes: { opencode: route, vudivadaz: route } },
  };
  return composeCatalogModel(record, defaultScene);
}

/** Returns a version that is the same on every device with the same model. */
export function localCatalogVersionFromModel(model: CatalogModel): string {
  const { contextWindow, maxInputTokens, maxOutputTokens, reasoning } = model.capabilities;
  const routeOn = (harness: 'opencode' | 'vudivadaz') => {
    const route = model.execution?.routes[harness];
    return { modelId: route?.modelId, strategy: route?.providerStrategyId };
  };
  const digest = canonicalJsonDigest({
    schema: 2,
    modeKey: LOCAL_MODEL_KEY,
    preferredHarness: 'opencode',
    routes: { opencode: routeOn('opencode'), vudivadaz: routeOn('vudivadaz') },
    manifest: model.rawServerModel.localManifestVersion,
    contextWindow,
    maxInputTokens,
    maxOutputTokens,
    reasoning,
  });
  return `local:${digest}`;
}

/** Appends the local model to the snapshot, under a catalogue version that covers both. */
export function applyLocalInferenceCatalogContribution(
  snapshot: ModelCatalogSnapshot,
): ModelCatalogSnapshot {
  const model = snapshot.scope.scene === defaultScene && getLocalInferenceCatalogModel();
  if (!model) return snapshot;
  const append = (models: readonly CatalogModel[] = []): readonly CatalogModel[] =>
    deepFreeze([...models.filter(({ key }) => key !== LOCAL_MODEL_KEY), model]);
  const { composition, scenes } = snapshot;
  const local = localCatalogVersionFromModel(model);
  const catalogVersion = canonicalJsonDigest({ base: composition.effectiveCatalogVersion, local });
  return Object.freeze({
    ...snapshot,
    catalogVersion,
    composition: { ...composition, effectiveCatalogVersion: catalogVersion },
    scenes: { ...scenes, [defaultScene]: append(scenes[defaultScene]) },
    models: append(snapshot.models),
  });
}
