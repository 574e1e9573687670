import { hasErrorCode } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { CustomModel, ModelList } from '#shared/models/model-list.ts';
import type { ModelCatalogSnapshot } from './catalog-snapshot.ts';
import type { CustomModelSource } from './custom-model-source.ts';

/** Returns the custom models whose keys the catalogue does not use. A failure to read them gives an empty list. */
export function listCustomModels(
  { models, scope }: ModelCatalogSnapshot,
  source: CustomModelSource | undefined,
  log: CategoryLogger,
): CustomModel[] {
  try {
    const custom = source?.list() ?? [];
    return custom.filter(({ key }) => !models.some((model) => model.key === key));
  } catch (error) {
    log.warn('BYOK custom model list failed, continuing with built-in models', {
      scene: scope.scene,
      errorName: error instanceof Error ? error.name : typeof error,
    });
    return [];
  }
}

export function toUnavailableList(error: unknown): ModelList {
  return {
    models: [],
    customModels: [],
    fetchStatus: 'failed',
    catalogState: { available: false, stale: false, refreshStatus: 'failed' },
    unavailableDetails: { reason: toUnavailableReason(error) },
  };
}

function toUnavailableReason(error: unknown): string {
  if (hasErrorCode(error, 'model_catalog_identity_pending')) {
    return 'model_catalog_identity_not_calibrated';
  }
  const isInvalid = hasErrorCode(error, 'model_catalog_schema_invalid');
  return isInvalid ? 'model_catalog_schema_invalid' : 'model_catalog_unavailable';
}
