import { CodedError } from '#shared/errors.ts';

export type ModelCatalogErrorCode =
  /** Who is signed in is not certain yet. */
  | 'model_catalog_identity_pending'
  | 'model_catalog_unavailable'
  | 'model_catalog_schema_invalid'
  | 'model_route_missing'
  /** The model runs on other engines only. */
  | 'model_route_harness_incompatible'
  | 'model_route_protocol_unsupported'
  | 'model_route_limits_incomplete'
  | 'model_route_catalog_scope_mismatch'
  /** What a conversation has stored of its route is no route. */
  | 'model_route_upgrade_failed'
  /** The model does not offer the thinking level that was asked for. */
  | 'PRECONDITION_FAILED';

/** Why there are no models, or why one of them cannot be used. */
export class ModelCatalogError extends CodedError {
  declare readonly code: ModelCatalogErrorCode;

  constructor(code: ModelCatalogErrorCode, reason: string, cause?: unknown) {
    super(code, { details: { kind: 'model_catalog', reason }, cause });
  }
}
