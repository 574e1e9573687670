import { open, readdir } from 'node:fs/promises';
import { homedir } from 'node:os';
import path from 'node:path';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { readBoundedFile } from '#main/lib/system/claim-files/bounded-read.ts';
import { errorMessage } from '#shared/errors.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import type { SessionFacts } from './session-record.ts';

/** What macOS has written about a crash of the application. */
export interface SystemCrashReport {
  incidentId?: string;
  captureTime: string;
  appVersion?: string;
  buildVersion?: string;
  bundleId?: string;
  exceptionType?: string;
  signal?: string;
  termination?: string;
  topFrames: string[];
}

const headerBytes = 4096;
const maxReportBytes = 8 * 1024 * 1024;
const maxFrames = 10;

/** Parses the time of an `.ips` file, such as "2024-05-06 07:08:09.5 +0800", to milliseconds since the epoch. */
export function parseIpsTimestamp(text: string): number | null {
  const pattern = /^(\d{4}-\d\d-\d\d)[ T](\d\d:\d\d:\d\d)(?:\.(\d+))? *([+-]\d\d)(?::?(\d\d)?)?$/;
  const [, date, time, fraction = '', hours, minutes = '00'] = pattern.exec(text.trim()) ?? [];
  if (date === undefined) return null;
  const milliseconds = fraction.slice(0, 3).padEnd(3, '0');
  const at = Date.parse(`${date}T${time}.${milliseconds}${hours}:${minutes}`);
  return Number.isNaN(at) ? null : at;
}

/** Reads the JSON in the first line of an `.ips` file. Returns null if there is none. */
export async function readHeaderJson(file: string): Promise<Record<string, unknown> | null> {
  try {
    const handle = await open(file);
    try {
      const { buffer, bytesRead } = await handle.read(Buffer.alloc(headerBytes), 0, headerBytes, 0);
      const text = buffer.toString('utf8', 0, bytesRead);
      const end = text.indexOf('\n');
      if (end <= 0) return null;
      const header: unknown = JSON.parse(text.slice(0, end));
      return isRecord(header) ? header : null;
    } finally {
      await handle.close();
    }
  } catch (error) {
    createCategoryLogger('CrashReports').warn('Failed to read system crash report header', {
      file: path.basename(file),
      error: errorMessage(error),
    });
    return null;
  }
}

export function formatSystemCrashReportForFeedback(report: SystemCrashReport): string {
  const { termination, topFrames, signal } = report;
  const known = (value: string | undefined): string => value || 'unknown';
  return [
    `incident: ${known(report.incidentId)}`,
    `captured_at: ${report.captureTime}`,
    `app_version: ${known(report.appVersion)} (${known(report.buildVersion)})`,
    `bundle_id: ${known(report.bundleId)}`,
    `exception: ${known(report.exceptionType)}${signal ? ` / ${signal}` : ''}`,
    ...(termination ? [`termination: ${termination}`] : []),
    ...(topFrames.length > 0 ? [`top_frames: ${topFrames.join(' | ')}`] : []),
  ].join('\n');
}

/** Returns what macOS has written about the end of the session's main process, if anything. */
export async function findSystemCrashReport(
  { startedAt, pid }: Pick<SessionFacts, 'startedAt' | 'pid'>,
  {
    platform = process.platform as string,
    directory = path.join(homedir(), 'Library/Logs/DiagnosticReports'),
  } = {},
): Promise<SystemCrashReport | undefined> {
  if (platform !== 'darwin') return undefined;
  const names = await readdir(directory).catch(() => []);
  for (const name of names.filter((other) => other.endsWith('.ips'))) {
    const file = path.join(directory, name);
    const header = await readHeaderJson(file);
    const capturedAt = parseIpsTimestamp(textOf(header?.timestamp) ?? '');
    if (!header || capturedAt === null || capturedAt < Date.parse(startedAt)) continue;
    const body = await readBody(file);
    // Other programs run on the same runtime, so only the process id tells whose crash it was.
    if (body?.pid === pid) return toSystemCrashReport(header, body);
  }
  return undefined;
}

async function readBody(file: string): Promise<Record<string, unknown> | undefined> {
  try {
    const text = (await readBoundedFile(file, maxReportBytes)).toString();
    const body = parseJson(text.slice(text.indexOf('\n') + 1));
    return isRecord(body) ? body : undefined;
  } catch {
    return undefined;
  }
}

function toSystemCrashReport(
  header: Record<string, unknown>,
  body: Record<string, unknown>,
): SystemCrashReport {
  const exception = isRecord(body.exception) ? body.exception : {};
  const termination = isRecord(body.termination) ? body.termination : {};
  const images = Array.isArray(body.usedImages) ? (body.usedImages as unknown[]) : [];
  const threads = Array.isArray(body.threads) ? body.threads.filter(isRecord) : [];
  const frames = threads.find(({ triggered }) => triggered === true)?.frames;
  return {
    incidentId: textOf(header.incident_id),
    captureTime: textOf(body.captureTime) ?? textOf(header.timestamp) ?? '',
    appVersion: textOf(header.app_version),
    buildVersion: textOf(header.build_version),
    bundleId: textOf(header.bundleID),
    exceptionType: textOf(exception.type),
    signal: textOf(exception.signal),
    termination: textOf(termination.indicator) ?? textOf(termination.namespace),
    topFrames: (Array.isArray(frames) ? frames : [])
      .filter(isRecord)
      .slice(0, maxFrames)
      .map(({ symbol, imageIndex, imageOffset }) => {
        const image = images[Number(imageIndex)];
        const library = (isRecord(image) && textOf(image.name)) || 'unknown';
        return `${library} ${textOf(symbol) ?? `+${Number(imageOffset)}`}`;
      }),
  };
}

function textOf(value: unknown): string | undefined {
  return typeof value === 'string' && value !== '' ? value : undefined;
}
