import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { errorCode } from '#shared/errors.ts';

// Errors may quote the user's text or file paths, so only the values listed here are logged.

const log = createCategoryLogger('TurnInputs');

const knownCodes: ReadonlySet<string> = new Set([
  'CHAT_IN_TRASH',
  'DATABASE_NOT_OPEN',
  'EACCES',
  'EMFILE',
  'ENOENT',
  'ENOSPC',
  'IDENTITY_AUTHORIZATION_PAUSED',
  'IDENTITY_OWNER_MISMATCH',
  'IDENTITY_REQUIRED',
  'IDENTITY_SCOPE_STALE',
  'SQLITE_BUSY',
  'SQLITE_CONSTRAINT_FOREIGNKEY',
  'SQLITE_CONSTRAINT_UNIQUE',
  'SQLITE_CORRUPT',
  'SQLITE_FULL',
  'SQLITE_IOERR',
  'SQLITE_READONLY',
  'STORAGE_CORRUPTED',
  'SUB_CHAT_NOT_FOUND',
]);

const reasons: ReadonlyMap<unknown, string> = new Map([
  ['database disk image is malformed', 'database_damaged'],
  ['database is locked', 'database_locked'],
  ['database or disk is full', 'disk_full'],
  ['The database connection is not open', 'database_closed'],
]);

const knownKinds: ReadonlySet<string> = new Set([
  'AgentCapabilityError',
  'CodedError',
  'Error',
  'LocalIdentityError',
  'RangeError',
  'SqliteError',
  'SyntaxError',
  'TypeError',
]);

interface BundleFrame {
  artifact: 'main';
  /** The name of the bundle's file. */
  chunk: string;
  line: number;
  column: number;
}

/** Logs that a queued turn failed to start. */
export function logTurnStartFailure(
  input: { subChatId: string; inputId: string; stage?: 'executor' | 'interrupted_recovery' },
  error?: unknown,
): void {
  const { subChatId, inputId, stage = 'executor' } = input;
  log.warn('Queued turn start failed', {
    subChat: subChatId.slice(-8),
    input: inputId.slice(-8),
    stage,
    ...(stage === 'interrupted_recovery'
      ? { code: 'startup_interrupted', reason: 'startup_interrupted' }
      : { ...classifyTurnInputFailure(error), frames: mainBundleFailureFrames(error) }),
  });
}

export function classifyTurnInputFailure(error: unknown): {
  code: string;
  reason: string;
  kind: string;
} {
  const code = errorCode(error) ?? '';
  const { name, message } = error instanceof Error ? error : { name: '', message: error };
  return {
    code: knownCodes.has(code) ? code : 'unknown',
    reason: reasons.get(message) ?? 'unknown',
    kind: knownKinds.has(name) ? name : 'unknown',
  };
}

/** Returns the top stack frames inside the application's bundle, if they can be identified for certain. */
export function mainBundleFailureFrames(error: unknown): BundleFrame[] {
  try {
    if (!(error instanceof Error) || !knownKinds.has(error.name)) return [];
    const { name, message, stack = '' } = error;
    const heading = message === '' ? name : `${name}: ${message}`;
    if (message.length > 8192 || stack.length > 16_384) return [];
    // Without this check, lines of the message could be mistaken for frames.
    if (stack !== heading && !stack.startsWith(`${heading}\n`)) return [];
    const lines = stack.slice(heading.length + 1).split('\n');
    return lines
      .slice(0, 16)
      .flatMap((line) => readFrame(line) ?? [])
      .slice(0, 3);
  } catch {
    // An error's getters may throw.
    return [];
  }
}

function readFrame(line: string): BundleFrame | undefined {
  const [, inBrackets, alone] = /^\s*at (?:(?=.*\)$).* \((.*)\)|(.*))$/.exec(line) ?? [];
  const place =
    /^(?:file:\/\/)?\/?(?:[a-z]:)?[\\/].*[\\/]dist[\\/]main[\\/]([\w-]+\.js):([1-9]\d{0,8}):([1-9]\d{0,8})$/i;
  const [, chunk, row, column] = place.exec(inBrackets ?? alone ?? '') ?? [];
  if (!chunk) return undefined;
  return { artifact: 'main', chunk, line: Number(row), column: Number(column) };
}
