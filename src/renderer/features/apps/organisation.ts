import { useAtom } from 'jotai';
import * as z from 'zod/mini';
import { usePageSession } from '#renderer/platform/identity/page-context.ts';
import { ownStoredAtom } from '#renderer/platform/storage/page-storage.ts';
import { isRecord } from '#shared/json.ts';
import type { InstalledAppItem } from '#shared/apps/installed-apps.ts';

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
}

const isKey = (value: unknown): value is string =>
  typeof value === 'string' && value.length <= maxKeyLength;

/** Returns what is valid of a stored arrangement. */
export function parseOrganisation(value: unknown): AppOrganisation {
  const { order, categories, assignments } = isRecord(value) ? value : {};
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
  return {
    order: [...new Set((Array.isArray(order) ? (order as unknown[]) : []).filter(isKey))],
    categories: Array.from(kept, ([id, name]) => ({ id, name })),
    assignments: Object.fromEntries(assigned),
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

export const appSorts = ['own', 'name', 'recent-added'] as const;
export type AppSort = (typeof appSorts)[number];

interface ListOptions {
  query: string;
  sort: AppSort;
  order: readonly string[];
  locale: string;
}

type Listed = Pick<InstalledAppItem, 'appId' | 'description' | 'author' | 'installedAt'> & {
  title: string;
};

/** Returns the applications that match the search, in the chosen order. */
export function arrangeApps<Item extends Listed>(
  items: readonly Item[],
  { query, sort, order, locale }: ListOptions,
): Item[] {
  const wanted = query.trim().toLocaleLowerCase(locale);
  const found = items.filter(({ title, description = '', author = '' }) =>
    [title, description, author].some((text) => text.toLocaleLowerCase(locale).includes(wanted)),
  );
  if (sort === 'name') {
    const collator = new Intl.Collator(locale, { numeric: true, sensitivity: 'base' });
    return found.toSorted((a, b) => collator.compare(a.title, b.title));
  }
  const rank =
    sort === 'recent-added'
      ? ({ installedAt }: Listed) => -(Date.parse(installedAt ?? '') || 0)
      : ({ appId }: Listed) => (order.includes(appId) ? order.indexOf(appId) : order.length);
  return found.toSorted((a, b) => rank(a) - rank(b));
}

/** Returns the ids with one of them moved past another, which the list may show as its neighbour. */
export function moveBeside(
  ids: readonly string[],
  id: string,
  neighbour: string,
  step: -1 | 1,
): string[] {
  const others = ids.filter((other) => other !== id);
  return others.toSpliced(others.indexOf(neighbour) + (step === 1 ? 1 : 0), 0, id);
}
