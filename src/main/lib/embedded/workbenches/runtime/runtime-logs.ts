import {
  redactRuntimeLogText,
  truncateWorkerLogFields,
} from '#main/lib/apps/runtime/worker-logs.ts';
import { TokenBucket } from '#shared/async/token-bucket.ts';
import { isPlainRecord } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';

const levels = ['debug', 'info', 'warn', 'error'] as const;
const maxMessageLength = 2048;
/** A package may log this many lines at once, and this many more each second. */
const limits = { capacity: 200, refillPerSecond: 20 };

export interface RuntimeLogEntry {
  readonly level: (typeof levels)[number];
  readonly message: string;
  readonly fields?: Readonly<Record<string, unknown>>;
}

/** Returns what a package wants to log, or undefined if it is malformed. */
export function parseRuntimeLogEntry(value: unknown): RuntimeLogEntry | undefined {
  if (!isPlainRecord(value)) return undefined;
  const { level: name, message, fields } = value;
  const level = levels.find((known) => known === name);
  if (!level || typeof message !== 'string') return undefined;
  return { level, message, ...(isPlainRecord(fields) && { fields }) };
}

/** Writes what a package logs and prints, without secrets, and no more than a log can take. */
export class VadavorLogIngress {
  readonly #log: CategoryLogger;
  readonly #context: Readonly<Record<string, unknown>>;
  readonly #bucket = new TokenBucket(limits, Date.now());

  constructor(context: { vadavorId: string; serverName: string }, log: CategoryLogger) {
    this.#context = context;
    this.#log = log;
  }

  /** `side` says whether the code of the package or one of its pages has logged the entry. */
  write(value: unknown, side: 'mcp' | 'iframe' = 'mcp'): void {
    const entry = parseRuntimeLogEntry(value);
    if (!entry || !this.#bucket.tryTake(Date.now())) return;
    const { level, message, fields } = entry;
    const data = fields && truncateWorkerLogFields(fields);
    const context = { ...this.#context, side, data };
    this.#log[level](redactRuntimeLogText(message, maxMessageLength), context);
  }

  writeOutput(text: string): void {
    for (const line of text.split('\n')) {
      if (line.trim() !== '') this.write({ level: 'info', message: line });
    }
  }
}
