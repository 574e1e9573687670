import type { WorkerRole } from '#platform/app-runtime/protocol.ts';
import {
  isRuntimeEntityIdentity,
  type RuntimeEntityIdentity,
} from '#shared/apps/descriptors/runtime-entities.ts';
import { isPlainRecord, isRecord } from '#shared/json.ts';

export const workerLogSchemaVersion = 1;
export const appLogLevels = ['debug', 'info', 'warn', 'error'] as const;

const maxMessageLength = 8192;
const maxFieldCount = 64;
const maxFieldBytes = 16 * 1024;
const maxFieldDepth = 6;
const maxKeyLength = 256;
const redacted = '[REDACTED]';
const sensitiveKey =
  /pass(?:word|wd|phrase)|secret|token|credential|cookie|authorization|api[-_]?key|private[-_]?key/i;

/** A line that application code has logged. */
export interface WorkerLogRecord {
  readonly schemaVersion: number;
  readonly timestamp: number;
  readonly level: (typeof appLogLevels)[number];
  readonly message: string;
  readonly appId: string;
  readonly installationId: string;
  readonly workerId: string;
  readonly workerRole: WorkerRole;
  readonly generation: number;
  readonly processInstanceId: string;
  readonly pid: number;
  readonly runtimeEntity: RuntimeEntityIdentity;
  readonly invocation?: { readonly id: string; readonly traceId: string };
  readonly fields?: Readonly<Record<string, unknown>>;
}

const isId = (value: unknown): boolean => typeof value === 'string' && value !== '';
const isCount = (value: unknown): boolean => Number.isSafeInteger(value) && Number(value) > 0;

const rules: Record<keyof WorkerLogRecord, (value: unknown) => boolean> = {
  schemaVersion: (value) => value === workerLogSchemaVersion,
  timestamp: isCount,
  level: (value) => appLogLevels.some((level) => level === value),
  message: (value) => typeof value === 'string' && value.length <= maxMessageLength,
  appId: isId,
  installationId: isId,
  workerId: isId,
  workerRole: (value) => value === 'app' || value === 'service' || value === 'job',
  generation: isCount,
  processInstanceId: isId,
  pid: isCount,
  runtimeEntity: isRuntimeEntityIdentity,
  invocation: (value) => value === undefined || (isRecord(value) && isId(value.id)),
  fields: (value) => value === undefined || isPlainRecord(value),
};

/** Tests for a complete record whose worker and caller belong together. */
export function parseAppWorkerLogRecord(value: unknown): value is WorkerLogRecord {
  if (!isPlainRecord(value)) return false;
  if (!Reflect.ownKeys(value).every((key) => Object.hasOwn(rules, key))) return false;
  if (!Object.entries(rules).every(([key, rule]) => rule(value[key]))) return false;
  const { kind } = value.runtimeEntity as RuntimeEntityIdentity;
  return (kind === 'service') === (value.workerRole === 'service');
}

/** Returns a bounded copy of a record's fields, without the values of secrets. */
export function truncateWorkerLogFields(
  fields: Readonly<Record<string, unknown>>,
): Readonly<Record<string, unknown>> {
  const copy = Object.create(null) as Record<string, unknown>;
  const budget = { bytes: maxFieldBytes };
  const keys = Object.keys(fields);
  for (const key of keys.slice(0, maxFieldCount)) {
    const name = key.slice(0, maxKeyLength);
    budget.bytes -= JSON.stringify(name).length + 2;
    copy[name] = sensitiveKey.test(name) ? redacted : copyValue(fields[key], 0, budget, new Set());
    if (budget.bytes <= 0) break;
  }
  if (keys.length > maxFieldCount || budget.bytes <= 0) copy._truncated = true;
  return Object.freeze(copy);
}

function copyValue(
  value: unknown,
  depth: number,
  budget: { bytes: number },
  path: ReadonlySet<unknown>,
): unknown {
  if (typeof value === 'string') {
    const text = value.slice(0, Math.max(0, budget.bytes));
    budget.bytes -= text.length + 2;
    return text;
  }
  if (typeof value !== 'object' || value === null) {
    budget.bytes -= 8;
    return typeof value === 'bigint' || typeof value === 'symbol' ? String(value) : value;
  }
  if (depth >= maxFieldDepth || path.has(value)) return '[…]';
  const within = new Set([...path, value]);
  if (Array.isArray(value)) {
    const items: unknown[] = [];
    for (const item of value) {
      if (budget.bytes <= 0) break;
      items.push(copyValue(item, depth + 1, budget, within));
    }
    return items;
  }
  const copy = Object.create(null) as Record<string, unknown>;
  for (const [key, item] of Object.entries(value)) {
    if (budget.bytes <= 0) break;
    const name = key.slice(0, maxKeyLength);
    budget.bytes -= name.length + 4;
    copy[name] = sensitiveKey.test(name) ? redacted : copyValue(item, depth + 1, budget, within);
  }
  return copy;
}

const defaultExcerptLength = 512;
const maxExcerptLength = 2048;
const maxScannedLength = 16_384;

const secrets = [
  /-----BEGIN [A-Z ]*PRIVATE KEY-----[\s\S]*?(?:-----END [A-Z ]*PRIVATE KEY-----|$)/g,
  /\b(?:Bearer|Basic)\s+[A-Za-z\d._~+/=-]+/gi,
  /\beyJ[\w-]+(?:\.[\w-]+)*/g,
  /\bsk(?:-ant|-proj)?[-_][\w-]+/g,
  /\b(?:set-)?cookie\s*:.*/gi,
];

/** Replaces whatever looks like a key or a session, wherever it stands. */
export function redactKnownSecrets(text: string, replacement = redacted): string {
  return secrets.reduce((rest, secret) => rest.replaceAll(secret, replacement), text);
}

const secretPair =
  /((["']?)\b(?:authorization|access[-_]?token|refresh[-_]?token|id[-_]?token|token|password|passwd|secret|client[-_]?secret|api[-_]?key)\2\s*[:=]\s*)(\[REDACTED\]|"(?:[^"\\]|\\.)*"?|'(?:[^'\\]|\\.)*'?|[^\s,;}\]]+)/gi;

/** Returns the beginning of what a process has written, without secrets and addresses, on one line. */
export function redactRuntimeLogText(text: string, limit = defaultExcerptLength): string {
  const isLimit = Number.isSafeInteger(limit) && limit > 0;
  const maxLength = isLimit ? Math.min(limit, maxExcerptLength) : defaultExcerptLength;
  return (
    redactKnownSecrets(text.slice(0, maxScannedLength))
      .replaceAll(secretPair, `$1${redacted}`)
      .replaceAll(/https?:\/\/[^\s"'<>]+/gi, '[URL]')
      // eslint-disable-next-line no-control-regex
      .replaceAll(/[\u0000-\u001f\u007f]/g, ' ')
      .slice(0, maxLength)
  );
}
