/**
 * Converts a date of the Windows management classes to milliseconds since the epoch. PowerShell 5 writes
 * "/Date(1766793600000)/", later versions write ISO dates, and the classes themselves "20261227021500.123456+060".
 */
export function parseCimDate(value: unknown): number | undefined {
  if (typeof value !== 'string') return undefined;
  const [, milliseconds] = /^\/Date\((-?\d+)\)\/$/.exec(value) ?? [];
  const parsed = milliseconds ? Number(milliseconds) : (parseDmtf(value) ?? Date.parse(value));
  return Number.isFinite(parsed) ? parsed : undefined;
}

function parseDmtf(value: string): number | undefined {
  const parts = /^(\d{4})(\d\d)(\d\d)(\d\d)(\d\d)(\d\d)\.(\d{3})\d{3}([+-]\d{3})$/.exec(value);
  if (!parts) return undefined;
  const [year, month, day, hours, minutes, seconds, milliseconds, offset] = parts
    .slice(1)
    .map(Number) as [number, number, number, number, number, number, number, number];
  const utc = Date.UTC(year, month - 1, day, hours, minutes, seconds, milliseconds);
  return utc - offset * 60_000;
}
