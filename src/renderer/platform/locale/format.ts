import { getDefaultStore } from 'jotai';
import { toTextLanguage } from '#shared/locale/texts.ts';
import { languageAtom } from './language.ts';
import { dateLocaleOf } from './region.ts';

const language = (): string => getDefaultStore().get(languageAtom);
const isChinese = (): boolean => toTextLanguage(language()) === 'zh';

/** Joins the sentences of a text. */
export function joinSentences(sentences: (string | false)[]): string {
  return sentences.filter(Boolean).join(isChinese() ? '' : ' ');
}

/** Puts a label before its value, such as "Model: Large". */
export function withLabel(label: string, value: string): string {
  return `${label}${isChinese() ? '：' : ': '}${value}`;
}

/** Joins names, such as "a, b". */
export function joinNames(names: readonly string[]): string {
  return names.join(isChinese() ? '、' : ', ');
}

/** Formats a count, such as "12,000". */
export function formatCount(count: number): string {
  return count.toLocaleString(language());
}

/** Formatters are cached, because creating one takes longer than rendering a message. */
const unitFormats = new Map<string, Intl.NumberFormat>();

function formatUnit(value: number, options: Intl.NumberFormatOptions): string {
  const key = `${language()} ${JSON.stringify(options)}`;
  const format =
    unitFormats.get(key) ?? new Intl.NumberFormat(language(), { style: 'unit', ...options });
  unitFormats.set(key, format);
  return format.format(value);
}

const sizeUnits = ['byte', 'kilobyte', 'megabyte', 'gigabyte'];

/** Formats a size, such as "3.2 MB" or "8 bytes". */
export function formatSize(bytes: number): string {
  const step = Math.min(Math.floor(Math.log10(Math.max(bytes, 1)) / 3), sizeUnits.length - 1);
  return formatUnit(bytes / 1000 ** step, {
    unit: sizeUnits[step],
    unitDisplay: step === 0 ? 'long' : 'short',
    maximumFractionDigits: step > 1 ? 1 : 0,
  });
}

/** Formats a duration, such as "1m 5s". */
export function formatDuration(milliseconds: number): string {
  const seconds = Math.max(0, Math.round(milliseconds / 1000));
  const parts = [
    [Math.floor(seconds / 3600), 'hour'],
    [Math.floor(seconds / 60) % 60, 'minute'],
    [seconds % 60, 'second'],
  ] as const;
  const first = parts.findIndex(([value]) => value > 0);
  return (first === -1 ? parts.slice(-1) : parts.slice(first, first + 2))
    .map(([value, unit]) => formatUnit(value, { unit, unitDisplay: 'narrow' }))
    .join(' ');
}

const timeFormats = new Map<string, Intl.DateTimeFormat>();
/** A formatter keeps the time zone in which it was created, but users travel. */
const placeKey = (): string =>
  `${Object.values(dateLocaleOf(language())).join(' ')} ${new Date().getTimezoneOffset()}`;

/** Some services send dates that are none. Their formats are empty texts, because an error would hide the whole list. */
const isInvalid = (date: Date): boolean => Number.isNaN(date.getTime());

/** Formats a time of day, such as "14:05". */
export function formatTime(date: Date): string {
  if (isInvalid(date)) return '';
  const key = placeKey();
  const { locale, hourCycle } = dateLocaleOf(language());
  const format =
    timeFormats.get(key) ?? new Intl.DateTimeFormat(locale, { timeStyle: 'short', hourCycle });
  timeFormats.set(key, format);
  return format.format(date);
}

/** Returns "Today", "Yesterday" or the date. */
export function formatDay(date: Date, now = new Date()): string {
  if (isInvalid(date)) return '';
  const startOf = (day: Date): number => new Date(day).setHours(0, 0, 0, 0);
  const distance = Math.round((startOf(date) - startOf(now)) / 86_400_000);
  if (distance === 0 || distance === -1) {
    const text = new Intl.RelativeTimeFormat(language(), { numeric: 'auto' }).format(
      distance,
      'day',
    );
    return text.charAt(0).toUpperCase() + text.slice(1);
  }
  const isThisYear = date.getFullYear() === now.getFullYear();
  return date.toLocaleDateString(dateLocaleOf(language()).locale, {
    weekday: 'long',
    day: 'numeric',
    month: 'long',
    ...(!isThisYear && { year: 'numeric' }),
  });
}

/** Returns the day and the time, such as "Yesterday, 14:05". */
export function formatMoment(date: Date, day = formatDay(date)): string {
  if (isInvalid(date)) return '';
  return `${day}${isChinese() ? ' ' : ', '}${formatTime(date)}`;
}

const shortDateFormats = new Map<string, Intl.DateTimeFormat>();

/** Returns the time for today, "Mar 5" for this year, and a numeric date for other years. */
export function formatShortDate(date: Date, now: Date): string {
  if (isInvalid(date)) return '';
  if (date.toDateString() === now.toDateString()) return formatTime(date);
  const isThisYear = date.getFullYear() === now.getFullYear();
  const key = `${placeKey()} ${isThisYear}`;
  const format =
    shortDateFormats.get(key) ??
    new Intl.DateTimeFormat(
      dateLocaleOf(language()).locale,
      isThisYear ? { month: 'short', day: 'numeric' } : { dateStyle: 'short' },
    );
  shortDateFormats.set(key, format);
  return format.format(date);
}

/** Has the browser load what it knows of numbers and dates, which takes longer than drawing a list that shows some. */
export function prepareFormats(): void {
  formatSize(0);
  formatShortDate(new Date(0), new Date());
}
