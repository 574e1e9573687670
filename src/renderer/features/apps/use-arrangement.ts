import { useAtomValue } from 'jotai';
import { useState } from 'react';
import { useAppOrganisation } from '#renderer/platform/app-views/app-organisation.ts';
import { languageAtom } from '#renderer/platform/locale/language.ts';
import { useAppName } from '#renderer/platform/locale/use-app-name.ts';
import type { InstalledAppItem } from '#shared/apps/installed-apps.ts';
import { type AppSort, arrangeApps, moveBeside } from './organisation.ts';

/** Stands for the category of an application that has none, and for all categories. */
export const everything = '';

/** Returns the applications that match the search and the category, in the user's order, and lets the user arrange them. */
export function useArrangement<Item extends InstalledAppItem>(
  items: readonly Item[],
  search: string,
) {
  const locale = useAtomValue(languageAtom);
  const nameOf = useAppName();
  const [organisation, setOrganisation] = useAppOrganisation();
  const { order, categories, assignments, lastUsedAt } = organisation;
  const [sort, setSort] = useState<AppSort>('own');
  const [chosen, setChosen] = useState(everything);
  const category = categories.some(({ id }) => id === chosen) ? chosen : everything;
  const named = items.map((item) => ({ ...item, title: nameOf(item) }));
  const arranged = arrangeApps(named, { query: search, sort, order, lastUsedAt, locale });
  const shown = arranged.filter(
    ({ appId }) => category === everything || assignments[appId] === category,
  );

  const assign = (appId: string, categoryId: string): void => {
    const { [appId]: _earlier, ...others } = assignments;
    const next = categoryId === everything ? others : { ...others, [appId]: categoryId };
    setOrganisation({ ...organisation, assignments: next });
  };
  const move = (appId: string, step: -1 | 1): void => {
    const all = arrangeApps(named, { query: '', sort: 'own', order, locale });
    const neighbour = shown[shown.findIndex((item) => item.appId === appId) + step];
    if (!neighbour) return;
    const next = moveBeside(
      all.map((item) => item.appId),
      appId,
      neighbour.appId,
      step,
    );
    setOrganisation({ ...organisation, order: next });
  };
  const addCategory = (name: string, appId: string): void => {
    const id = crypto.randomUUID();
    setOrganisation({
      ...organisation,
      categories: [...categories, { id, name }],
      assignments: { ...assignments, [appId]: id },
    });
  };
  const deleteCategory = (): void =>
    setOrganisation({
      ...organisation,
      categories: categories.filter(({ id }) => id !== category),
      assignments: Object.fromEntries(
        Object.entries(assignments).filter(([, id]) => id !== category),
      ),
    });

  return {
    nameOf,
    sort,
    setSort,
    categories,
    category,
    choose: setChosen,
    shown,
    categoryOf: (appId: string) => assignments[appId] ?? everything,
    assign,
    move,
    addCategory,
    deleteCategory,
  };
}
