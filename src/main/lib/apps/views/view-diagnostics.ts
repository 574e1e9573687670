import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { agentCapabilityErrorCodes, HOST_ERROR_CODES } from '#shared/apps/errors.ts';
import type { Dispose } from '#shared/async/disposable.ts';

const log = createCategoryLogger('AppViews');

const knownCodes: readonly unknown[] = [...agentCapabilityErrorCodes, ...HOST_ERROR_CODES];
const stageName = /^[a-z][a-z0-9_.]{0,63}$/;
/** Other fields could hold what the user or the application has written. */
const safeFields = [
  'appId',
  'installationId',
  'viewId',
  'mountId',
  'routeId',
  'bindingId',
  'bindingRevision',
  'identityGeneration',
  'webContentsId',
  'attachedMainInstanceId',
];

type Fields = Readonly<Record<string, unknown>>;

function selectSafeFields(fields: Fields): Fields {
  return Object.fromEntries(
    safeFields.flatMap((name) => {
      const value = fields[name];
      return typeof value === 'string' || typeof value === 'number' ? [[name, value]] : [];
    }),
  );
}

/** Returns the code of a failure for logs. Its message could hold what the user has written. */
export function safeError(error: unknown): string {
  try {
    const { code, name } = error as { code?: unknown; name?: unknown };
    if (knownCodes.includes(code)) return String(code);
    if (name === 'AbortError') return 'ABORTED';
    return name === 'TimeoutError' ? 'TIMEOUT' : 'UNKNOWN';
  } catch {
    return 'UNKNOWN';
  }
}

export type FinishStage = (result: string, details?: { error?: unknown; fields?: Fields }) => void;

/** Logs that a step of connecting a view has begun. The returned function logs its result, once. Neither ever throws. */
export function startNkappConnectionStage(
  name: string,
  fields: Fields,
  sink: (record: Fields) => unknown = () => undefined,
): FinishStage {
  const stage = stageName.test(name) ? name : 'unknown';
  const startedAt = Date.now();
  const write = (level: 'info' | 'warn', record: Fields): void => {
    try {
      log[level]('NKAPP connection stage', record);
      Promise.resolve(sink(record)).catch(() => undefined);
    } catch {
      // Diagnostics must not break what they describe.
    }
  };
  const facts = selectSafeFields(fields);
  write('info', { ...facts, stage, result: 'started' });
  let isFinished = false;
  return (result, { error, fields: more = {} } = {}) => {
    if (isFinished) return;
    isFinished = true;
    write(result === 'succeeded' ? 'info' : 'warn', {
      ...facts,
      ...selectSafeFields(more),
      stage,
      result,
      durationMs: Math.max(0, Date.now() - startedAt),
      ...(error !== undefined && { errorCode: safeError(error) }),
    });
  };
}

const presentations = new Map<string, Readonly<{ context: Fields }>[]>();

/** Describes the presentation that is under way for a key, such as a mount. The returned function ends that. */
export function registerNkappPresentationDiagnostic(key: string, context: Fields): Dispose {
  const entry = Object.freeze({ context: Object.freeze(selectSafeFields(context)) });
  presentations.set(key, [...(presentations.get(key) ?? []), entry]);
  return () => {
    const others = (presentations.get(key) ?? []).filter((other) => other !== entry);
    if (others.length > 0) presentations.set(key, others);
    else presentations.delete(key);
  };
}

/** Returns the newest description for a key. */
export function getNkappPresentationDiagnostic(key: string): Fields | undefined {
  return presentations.get(key)?.at(-1)?.context;
}
