import { isRecord } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';

type Fields = Readonly<Record<string, unknown>>;

const MAX_DETAIL_LENGTH = 2000;
const MAX_SHORT_FIELD_LENGTH = 128;
const MAX_EXTENSIONS_ENCODED_BYTES = 4096;

export interface UserOperationData {
  detail: string;
  extensions: Record<string, unknown>;
  /** Says who has acted, with which program and on which computer. */
  common?: Fields;
}

/** Returns the operation's data as the audit log takes it. Extensions that are too long are left out as a whole. */
export function buildUserOperationData(
  data: unknown,
  given: Fields,
  { common, log }: { common?: Fields; log: Pick<CategoryLogger, 'debug'> },
): UserOperationData {
  const record = isRecord(data) ? data : {};
  const { detail, extensions: _extensions, common: _common, ...fields } = record;
  const extensions = sanitizeExtensions({ ...given, ...fields });
  const isTooLong = Buffer.byteLength(JSON.stringify(extensions)) > MAX_EXTENSIONS_ENCODED_BYTES;
  if (isTooLong) log.debug('Audit event extensions exceed 4KiB limit; extensions dropped');
  return {
    detail: typeof detail === 'string' ? detail.slice(0, MAX_DETAIL_LENGTH) : '',
    extensions: isTooLong ? {} : extensions,
    ...(common && { common }),
  };
}

/** Keeps texts, numbers, switches and lists of them. */
export function sanitizeExtensions(record: Fields): Record<string, unknown> {
  const entries = Object.entries(record).flatMap(([name, value]) => {
    const key = name.trim().slice(0, MAX_SHORT_FIELD_LENGTH);
    const clean = Array.isArray(value)
      ? value.map(sanitizeValue).filter((item) => item !== undefined)
      : sanitizeValue(value);
    const isEmpty = clean === undefined || (Array.isArray(clean) && clean.length === 0);
    return !key || isEmpty ? [] : [[key, clean] as const];
  });
  return Object.fromEntries(entries);
}

function sanitizeValue(value: unknown): string | number | boolean | null | undefined {
  if (typeof value === 'string') return value.trim();
  if (typeof value === 'boolean' || value === null) return value;
  return typeof value === 'number' && Number.isFinite(value) ? value : undefined;
}

/** Merges two records, the first of which wins, and leaves out each entry with which the result would be too long. */
export function boundStandardExtensions(
  primary: Fields,
  secondary: Fields,
): Record<string, unknown> {
  const others = Object.entries(secondary).filter(([key]) => !Object.hasOwn(primary, key));
  const bounded: Record<string, unknown> = {};
  for (const [key, value] of [...Object.entries(primary), ...others]) {
    bounded[key] = value;
    if (measureStandardExtensions(bounded) > MAX_EXTENSIONS_ENCODED_BYTES) delete bounded[key];
  }
  return bounded;
}

/** Returns the size of the record as the service writes it: with a blank after each separator, and "e-07" for "e-7". */
function measureStandardExtensions(record: Fields): number {
  const keys = Object.keys(record);
  const shortExponents = keys.filter((key) => {
    const value = record[key];
    return typeof value === 'number' && /e-\d$/.test(JSON.stringify(value));
  });
  return Buffer.byteLength(JSON.stringify(record)) + 2 * keys.length - 1 + shortExponents.length;
}
