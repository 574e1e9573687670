export type ErrorCode =
  | 'UNKNOWN_KEY'
  | 'UNSUPPORTED_ACTION'
  | 'INVALID_PARAMS'
  | 'NOT_FOUND'
  | 'NOT_AVAILABLE'
  | 'NOT_SIGNED_IN'
  | 'OPERATION_FAILED';

const errorCodes: readonly [pattern: RegExp, code: ErrorCode][] = [
  [/^Unknown key/, 'UNKNOWN_KEY'],
  [/^Unsupported action/, 'UNSUPPORTED_ACTION'],
  [/^(?:Missing required|Invalid|Unknown operation|Unhandled)/, 'INVALID_PARAMS'],
  [/not logged in/i, 'NOT_SIGNED_IN'],
  [/not found|does not exist/i, 'NOT_FOUND'],
  [/only available on|not supported|not available/i, 'NOT_AVAILABLE'],
];

/** Derives a code from an error text, so that agents can tell a refusal from a mistake of their own. */
export function inferErrorCode(error = ''): ErrorCode {
  return errorCodes.find(([pattern]) => pattern.test(error))?.[1] ?? 'OPERATION_FAILED';
}

const updateHint =
  'To change a value, call the action tool with this key, the action "update" and params {"key": name, "value": new value}.';

const queryHints: Readonly<Record<string, string>> = {
  nuvikwork:
    'Query one of these keys for details. Replace a part in braces, such as {chatId}, with a real id.',
  'nuvikwork.settings.preferences': updateHint,
  'nuvikwork.settings.system': updateHint,
  'nuvikwork.settings.voice_input':
    'To change a setting, call the action tool with the action "update" and exactly one of the updateParams.',
};

/** Returns what the model should know to go on from a successful query. */
export function getQueryAiHint(key: string): string | undefined {
  return Object.hasOwn(queryHints, key) ? queryHints[key] : undefined;
}
