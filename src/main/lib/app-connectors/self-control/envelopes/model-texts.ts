export type ErrorCode =
  | 'UNKNOWN_KEY'
  | 'UNSUPPORTED_ACTION'
  | 'NOT_CONFIRMED'
  | 'INVALID_PARAMS'
  | 'NOT_FOUND'
  | 'NOT_AVAILABLE'
  | 'NOT_SIGNED_IN'
  | 'OPERATION_FAILED';

const errorCodes: readonly [pattern: RegExp, code: ErrorCode][] = [
  [/^Unknown key/, 'UNKNOWN_KEY'],
  [/^Unsupported action/, 'UNSUPPORTED_ACTION'],
  [/did not approve|explicitly cancelled|was cancelled before|recently denied/, 'NOT_CONFIRMED'],
  [/^(?:Missing required|Invalid|Unknown operation|Unhandled)/, 'INVALID_PARAMS'],
  [/not logged in/i, 'NOT_SIGNED_IN'],
  [/not found|does not exist/i, 'NOT_FOUND'],
  [/only available on|not supported|not available/i, 'NOT_AVAILABLE'],
];

/** Derives a code from an error text, so that agents can tell a refusal from a mistake of their own. */
export function inferErrorCode(error = ''): ErrorCode {
  return errorCodes.find(([pattern]) => pattern.test(error))?.[1] ?? 'OPERATION_FAILED';
}

/** How the conversation shows a call that the user did not approve. */
const denialReasons: readonly [pattern: RegExp, reason: string][] = [
  [/explicitly cancelled|was cancelled before/, 'interaction.user-rejected'],
  [/did not approve/, 'interaction.timed-out'],
  [/recently denied/, 'interaction.policy-blocked'],
];

/** Returns the reason code of a refusal, or undefined for any other failure. */
export function findDenialReason(error: string): string | undefined {
  return denialReasons.find(([pattern]) => pattern.test(error))?.[1];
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
