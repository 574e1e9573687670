import { readPlanTime } from '#shared/account/plan-expiration.ts';

export const unavailableText = '—';

const strictDateTime =
  /^(\d{4})-(\d\d)-(\d\d)T([01]\d|2[0-3]):[0-5]\d(:[0-5]\d(\.\d+)?)?(Z|[+-](0\d|1[0-4]):[0-5]\d)$/;

/** Returns the date as "2025-01-31", or the fallback for no date and for "never". */
export function formatUtcDate(value: string | number | null | undefined, fallback: string): string {
  if (typeof value === 'string' && /^\d{4}-\d\d-\d\d/.test(value)) return value.slice(0, 10);
  return readPlanTime(value)?.toISOString().slice(0, 10) ?? fallback;
}

/** Returns null unless the text is a time with a zone, on a day that exists. */
export function parseStrictDateTime(text: string): Date | null {
  const [, year, month, day] = strictDateTime.exec(text) ?? [];
  const date = new Date(text);
  if (!day || Number.isNaN(date.getTime())) return null;
  // Parsing rolls 30 February over into March.
  const midnight = new Date(`${year}-${month}-${day}T00:00Z`);
  return midnight.getUTCDate() === Number(day) ? date : null;
}

/** Formats a decimal text with up to four decimals exactly, however large it is. */
export function formatCreditAmount(text: string, locale: string): string {
  const [, minus, whole, decimals = ''] = /^(-?)(0|[1-9]\d*)(?:\.(\d{1,4}))?$/.exec(text) ?? [];
  if (whole === undefined) return unavailableText;
  const fraction = decimals.replace(/(?<!0)0+$/, '');
  const isNegative = minus !== '' && (whole !== '0' || fraction !== '');
  return formatDecimal({ whole: BigInt(whole), fraction, isNegative }, locale);
}

/** Formats a number from its digits, so that none is lost to floating point. */
export function formatDecimal(
  { whole, fraction, isNegative }: { whole: bigint; fraction: string; isNegative?: boolean },
  locale: string,
): string {
  const format = new Intl.NumberFormat(locale);
  // A big integer has no negative zero.
  const integer = format.format(isNegative ? -whole || -0 : whole);
  if (!fraction) return integer;
  const separator = format.formatToParts(0.1).find(({ type }) => type === 'decimal')?.value ?? '.';
  const digits = { useGrouping: false, minimumIntegerDigits: fraction.length };
  return integer + separator + new Intl.NumberFormat(locale, digits).format(BigInt(fraction));
}
