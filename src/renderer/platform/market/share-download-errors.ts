import { isRecord } from '#shared/json.ts';

export type ShareDownloadFailure =
  | 'downloadUnavailable'
  | 'downloadExpired'
  | 'downloadServerError'
  | 'downloadNetwork'
  | 'installFailed'
  | 'unknown';

const maxCauses = 6;

/** Classifies a failed installation from an organisation's market by the texts of the error and its causes. */
export function mapShareDownloadError(error: unknown): ShareDownloadFailure {
  const text = causesOf(error)
    .map((cause) => (isRecord(cause) && 'message' in cause ? String(cause.message) : String(cause)))
    .join('\n');
  // The market reports a status in one of these two forms.
  const hasStatus = (status: string): boolean =>
    new RegExp(`SHARE_DOWNLOAD_FAILED:${status}`).test(text) ||
    new RegExp(String.raw`download failed:.*\b${status}\b`, 'is').test(text);
  if (text.includes('ENTERPRISE_MARKET_DOWNLOAD_URL_MISSING') || hasStatus('404')) {
    return 'downloadUnavailable';
  }
  if (hasStatus('40[13]')) return 'downloadExpired';
  if (hasStatus(String.raw`5\d\d`)) return 'downloadServerError';
  if (/network|timeout|fetch failed|econnreset|enotfound/i.test(text)) return 'downloadNetwork';
  return /ENTERPRISE_MARKET_(?:PLUGIN|SKILL)_INSTALL_FAILED/.test(text)
    ? 'installFailed'
    : 'unknown';
}

/** Returns the texts and numbers that the main process attached to an error or to one of its causes. */
export function readErrorDetails(error: unknown): Record<string, string> | undefined {
  for (const level of causesOf(error)) {
    if (!isRecord(level)) return undefined;
    const { data, shape } = level;
    const details =
      (isRecord(data) ? data.details : undefined) ??
      (isRecord(shape) && isRecord(shape.data) ? shape.data.details : undefined);
    if (!isRecord(details)) continue;
    const texts = Object.entries(details).flatMap(([name, value]) =>
      typeof value === 'string' || typeof value === 'number' ? [[name, String(value)]] : [],
    );
    if (texts.length > 0) return Object.fromEntries(texts) as Record<string, string>;
  }
  return undefined;
}

/** Returns the error and its causes, without repeating any. */
function causesOf(error: unknown): unknown[] {
  const levels: unknown[] = [];
  let level = error;
  while (levels.length < maxCauses && level !== undefined && !levels.includes(level)) {
    levels.push(level);
    level = isRecord(level) ? level.cause : undefined;
  }
  return levels;
}
