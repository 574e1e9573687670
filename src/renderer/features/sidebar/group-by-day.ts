import { languageAtom } from '#renderer/platform/locale/language.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { getDefaultStore } from 'jotai';

/** A date group of the task list. Older groups span longer periods. */
export interface Day {
  kind: 'today' | 'yesterday' | 'lastWeek' | 'lastMonth' | 'month';
  /** For the kind "month", the start of the month in milliseconds since the epoch. */
  month?: number;
}

/** Groups items by date. They must be sorted newest first. */
export function groupByDay<Item>(
  items: readonly Item[],
  timeOf: (item: Item) => Date,
  now: Date,
): { day: Day; items: Item[] }[] {
  const startOfDay = (daysAgo: number): number =>
    new Date(now.getFullYear(), now.getMonth(), now.getDate() - daysAgo).getTime();
  const starts = [
    { kind: 'today', start: startOfDay(0) },
    { kind: 'yesterday', start: startOfDay(1) },
    { kind: 'lastWeek', start: startOfDay(7) },
    { kind: 'lastMonth', start: startOfDay(30) },
  ] as const;
  const groups: { day: Day; items: Item[] }[] = [];
  let start = Number.POSITIVE_INFINITY;
  for (const item of items) {
    const time = timeOf(item);
    if (+time < start) {
      const near = starts.find((each) => +time >= each.start);
      const month = near ? undefined : new Date(time.getFullYear(), time.getMonth()).getTime();
      start = near?.start ?? month!;
      groups.push({ day: { kind: near?.kind ?? 'month', month }, items: [] });
    }
    groups.at(-1)!.items.push(item);
  }
  return groups;
}

export function nameOfDay({ kind, month }: Day, now: Date): string {
  if (kind !== 'month') return t(`sidebar.${kind}`);
  const date = new Date(month!);
  const isThisYear = date.getFullYear() === now.getFullYear();
  return date.toLocaleDateString(getDefaultStore().get(languageAtom), {
    month: 'long',
    ...(!isThisYear && { year: 'numeric' }),
  });
}
