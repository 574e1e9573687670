import * as z from 'zod/mini';
import { CodedError, type ErrorCode } from '#shared/errors.ts';
import type { SpaceCapabilities } from '#shared/spaces/records.ts';
import type { SpaceScope } from '#shared/spaces/scope.ts';
import type { SpaceApiClient } from '#shared/spaces/space-client.ts';

/** An office product from which a space can import documents. */
export type SpaceSource = SpaceCapabilities['sources'][number];

/** A document or folder of a source, as the picker lists it. */
export const sourceResourceSchema = z.looseObject({
  id: z.string(),
  title: z.optional(z.string()),
  kind: z.string(),
  /** Names the resource in an import. It is valid for a short time only. */
  selection_token: z.optional(z.string()),
  can_import: z.boolean(),
  has_children: z.boolean(),
});
export type SourceResource = z.infer<typeof sourceResourceSchema>;

export const sourceResourcePageSchema = z.looseObject({
  items: z.array(sourceResourceSchema),
  next_cursor: z.nullable(z.string()),
});
export type SourceResourcePage = z.infer<typeof sourceResourcePageSchema>;

/** The list in which a resource was found: a folder, or the results of a search. */
export interface CandidateLookup {
  keyword?: string;
  parentId?: string;
}

/** Reads one page of a list. */
export type LookUpCandidates = (
  lookup: CandidateLookup,
  cursor: string | undefined,
  signal: AbortSignal,
) => Promise<SourceResourcePage>;

const importResultSchema = z.looseObject({
  selection_token: z.string(),
  status: z.enum(['imported', 'failed']),
  /** Why it has failed. */
  code: z.optional(z.string()),
});
export type SourceImportResult = z.infer<typeof importResultSchema>;
export const sourceImportSchema = z.object({ items: z.array(importResultSchema) });

/** Reports an import that the source service has refused as a whole. */
export class SourceImportError extends CodedError {
  constructor(code: string) {
    // The codes are the service's own.
    super(code as ErrorCode);
  }
}

/** The services behind one source, as the components of this folder use them. */
export interface SpaceSourceApi {
  /** Returns null if the source is not connected. */
  connection: (
    scope: SpaceScope,
    spaceId: string,
    signal: AbortSignal,
  ) => Promise<{ id: string } | null>;
  /** Returns the address of the page where the user connects the source. */
  marketUrl: (scope: SpaceScope, signal: AbortSignal) => Promise<string>;
  /** Returns the e-mail address of the connected account. */
  account: (request: {
    scope: SpaceScope;
    connectionId: string;
    signal: AbortSignal;
  }) => Promise<string | null>;
  fileLearning: SpaceApiClient['fileLearning'];
  candidates: (
    scope: SpaceScope,
    ...lookup: Parameters<LookUpCandidates>
  ) => Promise<SourceResourcePage>;
  /** Imports resources and returns the results by their selection tokens. Throws a `SourceImportError`. */
  importSources: (
    scope: SpaceScope,
    spaceId: string,
    tokens: readonly string[],
    signal: AbortSignal,
  ) => Promise<ReadonlyMap<string, SourceImportResult>>;
}
