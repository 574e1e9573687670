import { formatShortDate } from '#renderer/platform/locale/format.ts';

/** Shows when a task was last used. It gives way to the row's buttons and is not part of the row's name. */
export function TaskDate({ date, today }: { date: Date; today: Date }) {
  return (
    <time
      aria-hidden
      dateTime={date.toISOString()}
      className="shrink-0 text-small text-muted tabular-nums group-hover:hidden group-has-focus-visible:hidden"
    >
      {formatShortDate(date, today)}
    </time>
  );
}
