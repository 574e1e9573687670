import { getDefaultStore } from 'jotai';
import { languageAtom } from '#renderer/platform/locale/language.ts';
import type { DashboardFormat } from '#shared/dashboards/content.ts';

/**
 * How precisely a number is written: "short" for axes and labels, "exact" and "whole" for the columns of a table, where
 * all numbers need the same decimals, and "plain" for years.
 */
export type Precision = 'figure' | 'short' | 'exact' | 'whole' | 'plain';

/** Creating a formatter takes longer than formatting, and a table has thousands of numbers. */
const formatters = new Map<string, Intl.NumberFormat | Intl.DateTimeFormat>();

function formatterOf<Formatter extends Intl.NumberFormat | Intl.DateTimeFormat>(
  key: string,
  create: (language: string) => Formatter,
): Formatter {
  const language = getDefaultStore().get(languageAtom);
  const known = formatters.get(`${language} ${key}`);
  if (known) return known as Formatter;
  const created = create(language);
  formatters.set(`${language} ${key}`, created);
  return created;
}

/** Returns a number or a date in the user's language, and any other value as it is. */
export function formatValue(
  value: string | number | null,
  format: DashboardFormat = 'number',
  precision: Precision = 'figure',
): string {
  if (value === null) return '';
  if (typeof value === 'string') return formatDate(value, 'day') ?? value;
  const size = Math.abs(value);
  const isFigure = precision === 'figure';
  const style = isFigure && size >= 1e8 ? 'short' : precision;
  const isMoney = format !== 'number' && format !== 'percent';
  // Nobody needs the cents of thousands, except in a table, or cents that are zero.
  const hasNoCents = isFigure && (size >= 1000 || Number.isInteger(value));
  const isWhole = style === 'whole' || (isMoney && hasNoCents);
  const isTiny = !isMoney && size > 0 && size < (format === 'percent' ? 0.001 : 0.01);
  return formatterOf(
    `${format} ${style} ${isWhole} ${isTiny}`,
    (language) =>
      new Intl.NumberFormat(language, {
        ...(isMoney && { style: 'currency', currency: format, currencyDisplay: 'narrowSymbol' }),
        ...(format === 'percent' && { style: 'percent', maximumFractionDigits: 1 }),
        ...(format === 'number' && { maximumFractionDigits: 2 }),
        ...(isWhole && { maximumFractionDigits: 0 }),
        ...(style === 'plain' && { useGrouping: false }),
        ...(style === 'short' && {
          notation: 'compact',
          minimumFractionDigits: 0,
          maximumFractionDigits: 1,
        }),
        ...(isTiny && { maximumSignificantDigits: 2 }),
      }),
  ).format(value);
}

const dateForms = {
  day: { dateStyle: 'medium' },
  dayOfYear: { month: 'short', day: 'numeric' },
  month: { month: 'short', year: 'numeric' },
} as const;

/** Returns an ISO date in the user's language, or undefined for any other text. */
function formatDate(text: string, form: keyof typeof dateForms): string | undefined {
  const pattern = form === 'month' ? /^[12]\d{3}-\d\d$/ : /^[12]\d{3}-\d\d-\d\d$/;
  if (!pattern.test(text)) return undefined;
  const date = new Date(text);
  if (Number.isNaN(date.getTime())) return undefined;
  return formatterOf(
    form,
    (language) => new Intl.DateTimeFormat(language, { ...dateForms[form], timeZone: 'UTC' }),
  ).format(date);
}

/** Returns the names on an axis, with dates as short as they are clear. */
export function formatCategories(categories: readonly string[]): string[] {
  const isOneYear = categories.every((name) => name.slice(0, 4) === categories[0]!.slice(0, 4));
  const forms = ['month', isOneYear ? 'dayOfYear' : 'day'] as const;
  for (const form of forms) {
    const names = categories.map((name) => formatDate(name, form));
    if (names.every((name) => name !== undefined)) return names;
  }
  return [...categories];
}

/** Returns a relative change, such as "+12%", or "0%" if it rounds to nothing. */
export function formatChange(change: number): string {
  const digits = Math.abs(change) < 0.1 ? 1 : 0;
  return formatterOf(
    `change ${digits}`,
    (language) =>
      new Intl.NumberFormat(language, {
        style: 'percent',
        signDisplay: 'exceptZero',
        maximumFractionDigits: digits,
      }),
  ).format(change);
}
