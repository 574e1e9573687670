import { setImmediate } from 'node:timers/promises';
import { isPlainRecord, isRecord, parseJson } from '#shared/json.ts';
import { appLogLevels } from '../runtime/worker-logs.ts';

export type AppLogLevel = (typeof appLogLevels)[number];
const sources = ['main', 'service', 'ui', 'process'] as const;
const appIdForm = /^[A-Za-z\d][\w.-]{0,254}$/;
/** While a long log is searched, other work gets its turn after so many bytes. */
const bytesBetweenPauses = 256 * 1024;

/** A line of an application's log. */
export interface AppLogEntry {
  readonly id: string;
  readonly appId: string;
  readonly installationId: string;
  /** The part of the application that wrote it. "process" is what a worker has printed. */
  readonly source: (typeof sources)[number];
  readonly origin: 'logger' | 'stdout' | 'stderr';
  readonly level: AppLogLevel;
  readonly timestamp: number;
  readonly message: string;
  readonly fields: Readonly<Record<string, unknown>>;
}

export interface AppLogQuery {
  readonly appId: string;
  readonly installationId?: string;
  readonly source?: AppLogEntry['source'];
  readonly level?: AppLogLevel;
  readonly from?: number;
  readonly to?: number;
  readonly query?: string;
  readonly limit?: number;
  readonly waitMs?: number;
  /** Continues after an earlier answer. Without it, the newest entries are returned. */
  readonly cursor?: string;
}

/** A place in the log of an application: a shard and an offset in it. */
export interface Position {
  readonly day: number;
  readonly part: number;
  readonly offset: number;
}

const isText = (maxLength: number) => (value: unknown) =>
  typeof value === 'string' && value.length <= maxLength;
const isInteger =
  (min: number, max = Number.MAX_SAFE_INTEGER) =>
  (value: unknown) =>
    Number.isSafeInteger(value) && Number(value) >= min && Number(value) <= max;
const isOneOf = (values: readonly string[]) => (value: unknown) =>
  values.some((known) => known === value);

const queryRules: Record<keyof AppLogQuery, (value: unknown) => boolean> = {
  appId: (value) => typeof value === 'string' && appIdForm.test(value),
  installationId: isText(4096),
  source: isOneOf(sources),
  level: isOneOf(appLogLevels),
  from: isInteger(0),
  to: isInteger(0),
  query: isText(500),
  limit: isInteger(1, 200),
  waitMs: isInteger(0, 30_000),
  cursor: (value) => isText(4096)(value) && parseCursor(String(value)) !== undefined,
};
const rules: Partial<Record<string, (value: unknown) => boolean>> = queryRules;

/** Returns the query as it was given. Throws unless it has the agreed form. */
export function validateQuery(value: unknown): AppLogQuery {
  const isValid =
    isPlainRecord(value) &&
    Object.entries(value).every(
      ([key, item]) => item === undefined || (Object.hasOwn(rules, key) && rules[key]?.(item)),
    ) &&
    value.appId !== undefined &&
    !(Number(value.from) > Number(value.to));
  if (isValid) return value as unknown as AppLogQuery;
  throw new TypeError('Invalid App log query');
}

export function formatCursor({ day, part, offset }: Position): string {
  return [day, part, offset].join('.');
}

export function parseCursor(cursor: string): Position | undefined {
  const [day = -1, part = -1, offset = -1, ...rest] = cursor.split('.').map(Number);
  const isValid = [day, part, offset].every(isInteger(0)) && rest.length === 0;
  return isValid ? { day, part, offset } : undefined;
}

/** Tests whether all given filters but the text hold. The level is that very level. */
function matchesAppLogQuery(entry: AppLogEntry, filter: AppLogQuery): boolean {
  const { installationId, source, level, from = 0, to = Infinity } = filter;
  return (
    (installationId === undefined || entry.installationId === installationId) &&
    (source === undefined || entry.source === source) &&
    (level === undefined || entry.level === level) &&
    entry.timestamp >= from &&
    entry.timestamp <= to
  );
}

/**
 * Returns the matching entries from an offset on, each with the offset of its end. Lines that a crash has cut are left
 * out. Other work gets its turn in between, because a log can have a hundred megabytes.
 */
export async function findEntries(
  content: Buffer,
  offset: number,
  filter: AppLogQuery,
): Promise<{ entry: AppLogEntry; end: number }[]> {
  const found: { entry: AppLogEntry; end: number }[] = [];
  const query = filter.query?.toLowerCase() ?? '';
  let pauseAt = offset + bytesBetweenPauses;
  for (let begin = offset; begin < content.length;) {
    const end = content.indexOf('\n', begin);
    if (end < 0) break;
    const line = content.toString('utf8', begin, end);
    begin = end + 1;
    if (begin > pauseAt) {
      pauseAt = begin + bytesBetweenPauses;
      await setImmediate();
    }
    if (query && !line.toLowerCase().includes(query)) continue;
    const entry = parseJson(line) as unknown as AppLogEntry;
    if (isRecord(entry) && matchesAppLogQuery(entry, filter)) found.push({ entry, end: begin });
  }
  return found;
}
