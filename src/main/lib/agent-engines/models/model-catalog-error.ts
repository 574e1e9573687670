import { CodedError } from '#shared/errors.ts';

export type ModelCatalogErrorCode =
  /** The signed-in identity has not been calibrated yet. */
  | 'model_catalog_identity_pending'
  | 'model_catalog_unavailable'
  | 'model_catalog_schema_invalid'
  | 'model_route_missing'
  /** The model runs only on other engines. */
  | 'model_route_harness_incompatible'
  | 'model_route_protocol_unsupported'
  | 'model_route_limits_incomplete'
  | 'model_route_catalog_scope_mismatch'
  /** The route stored with a conversation is invalid. */
  | 'model_route_upgrade_failed';

/** Reports that the catalogue is unavailable or that a model cannot be used. */
export class ModelCatalogError extends CodedError {
  declare readonly code: ModelCatalogErrorCode;

  constructor(code: ModelCatalogErrorCode, reason: string, cause?: unknown) {
    super(code, { details: { kind: 'model_catalog', reason }, cause });
  }
}
