type Fields = Readonly<Record<string, unknown>>;

const identifierFields = [
  'subChatId',
  'sessionId',
  'turnId',
  'jobId',
  'attemptId',
  'executionId',
  'chatId',
  'mainEpoch',
  'suggestionId',
];
const codeFields = ['stage', 'reason', 'outcome', 'harness', 'strategy', 'status', 'generator'];
const counterFields = [
  'durationMs',
  'modelCallCount',
  'toolCallCount',
  'textLength',
  'status',
  'elapsedMs',
  'previousRevision',
  'nextRevision',
  'observedRevision',
  'currentRevision',
];
const booleanFields = [
  'aborted',
  'timedOut',
  'published',
  'hasParentContext',
  'sourceCompleted',
  'hasSourceToken',
  'hasRestoredCandidate',
];
const knownErrorNames: readonly unknown[] = [
  'Error',
  'TypeError',
  'AbortError',
  'DeadlineError',
  'CodedError',
  'EngineFailureError',
];
const hostErrorCodes: readonly unknown[] = [
  'session_context_input_too_large',
  'session_context_recovery_unavailable',
  'model_route_missing',
];
const modelRequestPaths: readonly unknown[] = [
  '/v1/messages',
  '/v1/responses',
  '/v1/chat/completions',
];

const matches = (value: unknown, pattern: RegExp): boolean =>
  typeof value === 'string' && pattern.test(value);
const isCounter = (value: unknown): boolean => Number.isSafeInteger(value) && Number(value) >= 0;

/** Returns the fields of a prompt suggestion that are safe to log. It never throws. */
export function buildPromptSuggestionDiagnosticFields(base: Fields, extra: Fields = {}): Fields {
  const fields: Record<string, unknown> = {};
  const keep = (name: string, from: Fields, isSafe: (value: unknown) => boolean): void => {
    const value = from[name];
    if (isSafe(value)) fields[name] = value;
  };
  try {
    for (const name of identifierFields) {
      keep(name, name in extra ? extra : base, (value) => matches(value, /^[\w-]{1,128}$/));
    }
    for (const name of codeFields) {
      keep(name, extra, (value) => matches(value, /^[a-z][a-z0-9_.:-]{0,95}$/));
    }
    keep('inputRevision', base, isCounter);
    for (const name of counterFields) keep(name, extra, isCounter);
    for (const name of booleanFields) keep(name, extra, (value) => typeof value === 'boolean');
    if (extra.errorType !== undefined) {
      fields.errorType = knownErrorNames.includes(extra.errorType) ? extra.errorType : 'OtherError';
    }
    keep(
      'errorCode',
      extra,
      (value) => hostErrorCodes.includes(value) || matches(value, /^[A-Z][A-Z0-9_:.-]{0,95}$/),
    );
    keep('requestPath', extra, (value) => modelRequestPaths.includes(value));
  } catch {
    // A getter has thrown. Diagnostics must not break the turn, so the fields so far have to do.
  }
  return fields;
}
