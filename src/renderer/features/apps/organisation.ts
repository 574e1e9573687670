import type { AppOrganisation } from '#renderer/platform/app-views/app-organisation.ts';
import type { InstalledAppItem } from '#shared/apps/installed-apps.ts';

export const appSorts = ['own', 'name', 'recent-added', 'recent-used'] as const;
export type AppSort = (typeof appSorts)[number];

interface ListOptions {
  query: string;
  sort: AppSort;
  order: readonly string[];
  lastUsedAt?: AppOrganisation['lastUsedAt'];
  locale: string;
}

type Listed = Pick<InstalledAppItem, 'appId' | 'description' | 'author' | 'installedAt'> & {
  title: string;
};

/** Returns the applications that match the search, in the chosen order. */
export function arrangeApps<Item extends Listed>(
  items: readonly Item[],
  { query, sort, order, lastUsedAt = {}, locale }: ListOptions,
): Item[] {
  const wanted = query.trim().toLocaleLowerCase(locale);
  const found = items.filter(({ title, description = '', author = '' }) =>
    [title, description, author].some((text) => text.toLocaleLowerCase(locale).includes(wanted)),
  );
  if (sort === 'name') {
    const collator = new Intl.Collator(locale, { numeric: true, sensitivity: 'base' });
    return found.toSorted((a, b) => collator.compare(a.title, b.title));
  }
  const ranks = {
    own: ({ appId }: Listed) => (order.includes(appId) ? order.indexOf(appId) : order.length),
    'recent-added': ({ installedAt }: Listed) => -(Date.parse(installedAt ?? '') || 0),
    'recent-used': ({ appId }: Listed) => -(lastUsedAt[appId] ?? 0),
  };
  const rank = ranks[sort];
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
