import { isRecord } from '../json.ts';

const levels = ['debug', 'info', 'warn', 'error'] as const;

/** A log line that a desk component sends. */
export interface DeskLogEntry {
  level: (typeof levels)[number];
  message: string;
  fields?: Record<string, unknown>;
  logger?: string;
}

export function isDeskLogEntry(value: unknown): value is DeskLogEntry {
  return (
    isRecord(value) &&
    levels.some((level) => level === value.level) &&
    typeof value.message === 'string' &&
    (value.fields === undefined || isRecord(value.fields)) &&
    (value.logger === undefined || typeof value.logger === 'string')
  );
}
