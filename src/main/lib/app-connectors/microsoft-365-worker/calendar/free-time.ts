/** A span of time in milliseconds since the epoch. */
export interface Span {
  start: number;
  end: number;
}

interface FreeTimeQuery extends Span {
  durationMs: number;
  /** Hours of the day, in local time. */
  dayStart: number;
  dayEnd: number;
  includesWeekends: boolean;
}

const roundingMs = 15 * 60_000;

/** Returns the spans of at least the duration within working hours that no busy span touches. */
export function findFreeTime(busy: readonly Span[], query: FreeTimeQuery): Span[] {
  const ordered = busy.toSorted((a, b) => a.start - b.start);
  return workingHours(query).flatMap((day) => {
    const free: Span[] = [];
    let start = day.start;
    for (const span of ordered) {
      if (span.end <= start) continue;
      if (span.start >= day.end) break;
      free.push({ start, end: span.start });
      start = span.end;
    }
    free.push({ start, end: day.end });
    return free
      .map((span) => ({ ...span, start: Math.ceil(span.start / roundingMs) * roundingMs }))
      .filter((span) => span.end - span.start >= query.durationMs);
  });
}

function workingHours({ start, end, dayStart, dayEnd, includesWeekends }: FreeTimeQuery): Span[] {
  const days: Span[] = [];
  const day = new Date(start);
  day.setHours(0, 0, 0, 0);
  for (; day.getTime() < end; day.setDate(day.getDate() + 1)) {
    const isWeekend = day.getDay() === 0 || day.getDay() === 6;
    if (isWeekend && !includesWeekends) continue;
    const opening = new Date(day).setHours(dayStart);
    const closing = new Date(day).setHours(dayEnd);
    const span = { start: Math.max(start, opening), end: Math.min(end, closing) };
    if (span.start < span.end) days.push(span);
  }
  return days;
}
