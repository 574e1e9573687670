import { ModelCatalogError } from '../models/model-catalog-error.ts';

/** What a conversation has stored of its model cannot be used any more. */
export class SessionModelRouteError extends ModelCatalogError {}
