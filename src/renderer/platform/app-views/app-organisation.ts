import { useAtom, useStore } from 'jotai';
import * as z from 'zod/mini';
import { isRecord } from '#shared/json.ts';
import { usePageSession } from '../identity/page-context.ts';
import { ownStoredAtom } from '../storage/page-storage.ts';

const maxKeyLength = 512;
const maxIdLength = 128;
export const maxCategoryNameLength = 64;

/** How the user has arranged the installed applications. */
export interface AppOrganisation {
  /** Application ids. Those that are missing come last. */
  readonly order: readonly string[];
  readonly categories: readonly { readonly id: string; readonly name: string }[];
  /** The category of each application that has one. */
  readonly assignments: Readonly<Record<string, string>>;
  /** When the user has last had each application open, in epoch milliseconds. */
  readonly lastUsedAt?: Readonly<Record<string, number>>;
}

const isKey = (value: unknown): value is string =>
  typeof value === 'string' && value.length <= maxKeyLength;

/** Returns what is valid of a stored arrangement. */
export function parseOrganisation(value: unknown): AppOrganisation {
  const { order, categories, assignments, lastUsedAt } = isRecord(value) ? value : {};
  const kept = new Map<string, string>();
  for (const category of Array.isArray(categories) ? (categories as unknown[]) : []) {
    const { id, name } = isRecord(category) ? category : {};
    const trimmed = typeof name === 'string' ? name.trim() : '';
    const isValid =
      typeof id === 'string' &&
      id.length > 0 &&
      id.length <= maxIdLength &&
      trimmed.length > 0 &&
      trimmed.length <= maxCategoryNameLength;
    if (isValid && !kept.has(id)) kept.set(id, trimmed);
  }
  const assigned = Object.entries(isRecord(assignments) ? assignments : {}).filter(
    (entry): entry is [string, string] =>
      isKey(entry[0]) && typeof entry[1] === 'string' && kept.has(entry[1]),
  );
  const used = Object.entries(isRecord(lastUsedAt) ? lastUsedAt : {}).filter(
    (entry): entry is [string, number] =>
      entry[0] !== '' && isKey(entry[0]) && Number.isFinite(entry[1]) && (entry[1] as number) > 0,
  );
  return {
    order: [...new Set((Array.isArray(order) ? (order as unknown[]) : []).filter(isKey))],
    categories: Array.from(kept, ([id, name]) => ({ id, name })),
    assignments: Object.fromEntries(assigned),
    ...(used.length > 0 && { lastUsedAt: Object.fromEntries(used) }),
  };
}

const organisationAtom = ownStoredAtom(
  'office-apps',
  z.pipe(z.unknown(), z.transform(parseOrganisation)),
  parseOrganisation(undefined),
);

export function useAppOrganisation() {
  return useAtom(organisationAtom(usePageSession().scope.identityKey));
}

/** Returns a function that remembers that the user has an application open now. */
export function useRecordAppUse(): (appId: string) => void {
  const store = useStore();
  const stored = organisationAtom(usePageSession().scope.identityKey);
  return (appId) => {
    const organisation = store.get(stored);
    const lastUsedAt = { ...organisation.lastUsedAt, [appId]: Date.now() };
    store.set(stored, { ...organisation, lastUsedAt });
  };
}
