import type { DateTimeTimeZone } from '@microsoft/microsoft-graph-types';

/**
 * Dates and times as agents write and read them: in the time zone of this computer, such as "2026-12-28T09:30", or
 * with an offset.
 */
export const timeHint = 'Local time such as 2026-12-28T09:30';
export const dateHint = 'Date such as 2026-12-28, or a local time';

export function localTimeZone(): string {
  return Intl.DateTimeFormat().resolvedOptions().timeZone;
}

export function parseTime(text: string): Date {
  // Without a time, the language would take the date as UTC.
  const date = new Date(isDateOnly(text) ? `${text}T00:00` : text);
  if (!/^\d{4}-\d{2}-\d{2}/.test(text) || Number.isNaN(date.getTime())) {
    throw new Error(`"${text}" is not a date or time. Write 2026-12-28 or 2026-12-28T09:30`);
  }
  return date;
}

/** Returns the end of a range. A date without a time includes that day. */
export function parseRangeEnd(text: string): Date {
  const date = parseTime(text);
  if (isDateOnly(text)) date.setDate(date.getDate() + 1);
  return date;
}

export function isDateOnly(text: string): boolean {
  return /^\d{4}-\d{2}-\d{2}$/.test(text);
}

/** Names the local time zone rather than UTC, so that repeated events follow daylight saving time. */
export function toGraphTime(text: string): DateTimeTimeZone {
  return { dateTime: `${toLocalText(parseTime(text))}:00`, timeZone: localTimeZone() };
}

/** Formats a time of Microsoft Graph, which is in UTC unless it says otherwise. */
export function formatTime(value: string | DateTimeTimeZone | null | undefined): string {
  const text = typeof value === 'string' ? value : value?.dateTime;
  if (!text) return '';
  const zone = typeof value === 'string' ? 'UTC' : value?.timeZone;
  const hasOffset = /(?:Z|[+-]\d{2}:\d{2})$/.test(text);
  if (!hasOffset && zone && zone !== 'UTC') return `${text.slice(0, 16)} (${zone})`;
  return toLocalText(new Date(hasOffset ? text : `${text}Z`));
}

/** Formats a day, which Microsoft Graph writes as midnight, either in UTC or in the time zone of the user. */
export function formatDay(value: DateTimeTimeZone | null | undefined): string {
  const text = value?.dateTime ?? '';
  return (text.slice(11, 16) === '00:00' ? text : formatTime(value)).slice(0, 10);
}

export function toLocalText(date: Date): string {
  const pad = (value: number): string => String(value).padStart(2, '0');
  const day = `${date.getFullYear()}-${pad(date.getMonth() + 1)}-${pad(date.getDate())}`;
  return `${day}T${pad(date.getHours())}:${pad(date.getMinutes())}`;
}
