const dayMs = 86_400_000;

/** Returns "Today 14:05", "Yesterday 14:05" or "2024/03/05 14:05". A text that is no time is returned as it is. */
export function formatFeedbackTime(
  text: string,
  locale: string,
  timeZone: string,
  now = new Date(),
): string {
  const time = new Date(text);
  if (Number.isNaN(time.getTime())) return text;
  const [date, today] = [readDate(time, timeZone), readDate(now, timeZone)];
  const clock = `${date.hour}:${date.minute}`;
  const distance = Math.round((dayOf(date) - dayOf(today)) / dayMs);
  if (distance !== 0 && distance !== -1) return `${date.year}/${date.month}/${date.day} ${clock}`;
  const word = new Intl.RelativeTimeFormat(locale, { numeric: 'auto' }).format(distance, 'day');
  return `${word.charAt(0).toLocaleUpperCase(locale)}${word.slice(1)} ${clock}`;
}

type DateParts = Record<'year' | 'month' | 'day' | 'hour' | 'minute', string>;

/** The digits are those of every language here, so that the parts can be compared. */
function readDate(time: Date, timeZone: string): DateParts {
  const format = new Intl.DateTimeFormat('en', {
    timeZone,
    year: 'numeric',
    month: '2-digit',
    day: '2-digit',
    hour: '2-digit',
    minute: '2-digit',
    hourCycle: 'h23',
  });
  const parts = format.formatToParts(time).map(({ type, value }) => [type, value]);
  return Object.fromEntries(parts) as DateParts;
}

function dayOf({ year, month, day }: DateParts): number {
  return Date.UTC(Number(year), Number(month) - 1, Number(day));
}
