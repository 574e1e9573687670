import { ModelCatalogError } from '../models/model-catalog-error.ts';

/** Reports that the route stored with a conversation can no longer be used. */
export class SessionModelRouteError extends ModelCatalogError {}
