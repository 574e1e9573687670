import { inspect } from 'node:util';
import { toSourcePositions } from './source-positions.ts';

export const LogLevel = { debug: 0, info: 1, warn: 2, error: 3 } as const;
export type LogLevelName = keyof typeof LogLevel;
export type LogLevel = (typeof LogLevel)[LogLevelName];

export interface LogEntry {
  timestamp: string;
  level: LogLevelName;
  category: string;
  message: string;
  data?: unknown;
}

const longestPlainText = 200;
const base64Start = /^[A-Za-z0-9+/]{200,}={0,2}$/;

/** Formats an entry as one line. Log readers parse everything from the first "{" after the message as JSON. */
export function formatLogEntry({ timestamp, level, category, message, data }: LogEntry): string {
  const head = `${timestamp} [${level.toUpperCase()}] [${category}] ${message.replace(/\r?\n/g, '\\n')}`;
  return data === undefined ? head : `${head} ${serialize(data)}`;
}

/** Replaces values for `JSON.stringify`: errors keep their fields, and encoded file contents are left out. */
export function sanitizeReplacer(key: string, value: unknown): unknown {
  if (value instanceof Error) return errorRecord(value);
  if (key === 'stack' && typeof value === 'string') return toSourcePositions(value);
  if (typeof value !== 'string' || value.length <= longestPlainText) return value;
  const isPayload = value.startsWith('data:') || base64Start.test(value.slice(0, 202));
  return isPayload ? `[base64 truncated, length=${value.length}]` : value;
}

function errorRecord(error: Error & Partial<NodeJS.ErrnoException>): Record<string, unknown> {
  const { name, message, stack, code, errno, syscall, path, cause } = error;
  return {
    ...Object.fromEntries(Object.entries(error)),
    name,
    message,
    stack,
    code,
    errno,
    syscall,
    path,
    cause: causeText(cause),
  };
}

function causeText(cause: unknown): unknown {
  if (cause instanceof Error) return `${cause.name}: ${cause.message}`;
  return typeof cause === 'object' && cause !== null ? describe(cause) : cause;
}

function serialize(data: unknown): string {
  try {
    return JSON.stringify(data, sanitizeReplacer) ?? '';
  } catch {
    // Cycles and big integers cannot be serialised, and logging must not throw.
    return JSON.stringify(describe(data));
  }
}

function describe(value: unknown): string {
  return inspect(value, { breakLength: Infinity, maxStringLength: longestPlainText });
}
