import { isCancelled } from '#renderer/platform/rpc/error-classifiers.ts';
import { SpaceApiError } from '#shared/spaces/errors.ts';
import type { CandidateLookup, LookUpCandidates, SourceResource } from './source-records.ts';

/** A resource that the user has chosen, perhaps some time ago. */
export interface SelectedSource {
  id: string;
  /** The list in which it was found. */
  draftLookup?: CandidateLookup;
}

interface ResolvedTokens {
  /** The selection tokens by resource id. */
  tokens: ReadonlyMap<string, string>;
  /** The resources that may be found in another attempt. */
  retryIds: readonly string[];
}

/** Finds the current selection tokens of resources by reading again the lists in which they were found. */
export async function resolveSourceImportTokens(
  selected: readonly SelectedSource[],
  lookUp: LookUpCandidates,
  signal: AbortSignal,
): Promise<ResolvedTokens> {
  const seenIds = new Map<string, Set<string>>();
  const failedKeys = new Set<string>();
  const observed: LookUpCandidates = async (lookup, cursor, lookupSignal) => {
    const key = keyOf(lookup);
    try {
      const page = await lookUp(lookup, cursor, lookupSignal);
      const seen = seenIds.get(key) ?? new Set();
      for (const { id } of page.items) seen.add(id);
      seenIds.set(key, seen);
      return page;
    } catch (error) {
      if (isTransient(error)) failedKeys.add(key);
      throw error;
    }
  };
  const tokens = await findTokens(selected, observed, signal);
  const retryIds = selected.flatMap(({ id, draftLookup }) => {
    if (!draftLookup || tokens.has(id)) return [];
    const key = keyOf(draftLookup);
    return failedKeys.has(key) && !seenIds.get(key)?.has(id) ? [id] : [];
  });
  return { tokens, retryIds };
}

function keyOf({ keyword = '', parentId = '' }: CandidateLookup): string {
  return JSON.stringify([parentId, keyword]);
}

/** Reads each list until all that was chosen there is found. A list that fails does not keep the others from being read. */
async function findTokens(
  selected: readonly SelectedSource[],
  lookUp: LookUpCandidates,
  signal: AbortSignal,
): Promise<Map<string, string>> {
  const tokens = new Map<string, string>();
  const lookups = new Map<string, { lookup: CandidateLookup; wanted: Set<string> }>();
  for (const { id, draftLookup } of selected) {
    if (!draftLookup) continue;
    const key = keyOf(draftLookup);
    const group = lookups.get(key) ?? { lookup: draftLookup, wanted: new Set() };
    group.wanted.add(id);
    lookups.set(key, group);
  }
  const take = ({ id, selection_token: token }: SourceResource, wanted: Set<string>): void => {
    if (wanted.delete(id) && token) tokens.set(id, token);
  };
  for (const { lookup, wanted } of lookups.values()) {
    try {
      let cursor: string | undefined;
      do {
        const page = await lookUp(lookup, cursor, signal);
        signal.throwIfAborted();
        for (const item of page.items) take(item, wanted);
        // A service that repeats itself would never come to the end.
        cursor = page.next_cursor === cursor ? undefined : (page.next_cursor ?? undefined);
      } while (cursor && wanted.size > 0);
    } catch {
      signal.throwIfAborted();
    }
  }
  return tokens;
}

/** Returns whether the same request may succeed later. */
function isTransient(error: unknown): boolean {
  if (isCancelled(error)) return false;
  if (!(error instanceof SpaceApiError)) return true;
  return error.status === 408 || error.status === 429 || error.status >= 500;
}
