import { CodedError } from '../errors.ts';
import { isPlainRecord } from '../json.ts';

/** Reports that a declaration of an application is malformed. The message is for the application's author. */
export class AppStructureError extends CodedError {
  constructor(message: string) {
    super('APP_STRUCTURE_INVALID', { message });
  }
}

export function requireRecord(value: unknown, label: string): Record<string, unknown> {
  if (!isPlainRecord(value)) throw new AppStructureError(`${label} must be an object`);
  return value;
}

/** Returns the value as a record. Throws if it has any other key than the given ones. */
export function requireRecordOf(
  value: unknown,
  keys: readonly string[],
  label: string,
): Record<string, unknown> {
  const record = requireRecord(value, label);
  const unknownKey = Reflect.ownKeys(record).find((key) => !keys.includes(String(key)));
  if (unknownKey !== undefined) {
    throw new AppStructureError(`${label} contains an unsupported field: ${String(unknownKey)}`);
  }
  return record;
}

// An id names directories, which Windows does not create for its devices.
const appId = /^(?!(?:con|prn|aux|nul|com\d|lpt\d)(?:\.|$))[a-z\d]+(?:[._-][a-z\d]+)*$/;
const maxAppIdLength = 128;

/** Tests for the id of an application, such as "com.example.follow-ups". */
export function isAppId(value: unknown): value is string {
  return typeof value === 'string' && value.length <= maxAppIdLength && appId.test(value);
}

/** Names views, services, tools, commands and whatever else an application declares. */
const identifier = /^[A-Za-z\d][\w.-]{0,127}$/;

export function isDeclarationIdentifier(value: unknown): value is string {
  return typeof value === 'string' && identifier.test(value);
}

export function requireIdentifier(value: unknown, label: string): string {
  if (isDeclarationIdentifier(value)) return value;
  throw new AppStructureError(`${label} must be an identifier`);
}

/** A service id becomes part of file names and addresses. */
export function isServiceId(value: unknown): value is string {
  return isDeclarationIdentifier(value) && !value.includes('..');
}

// eslint-disable-next-line no-control-regex
const controlCharacters = /[\u0000-\u001f\u007f]/;

/** Tests for a text of one line, without white space around it, that is neither empty nor too long. */
export function isDisplayText(value: unknown, maxLength: number): value is string {
  return (
    typeof value === 'string' &&
    value !== '' &&
    value.length <= maxLength &&
    value.trim() === value &&
    !controlCharacters.test(value)
  );
}

export function requireText(value: unknown, maxLength: number, label: string): string {
  if (typeof value === 'string' && value.trim() !== '' && value.length <= maxLength) return value;
  throw new AppStructureError(`${label} must be a text of 1 to ${maxLength} characters`);
}

/** A text in both languages of the product. */
export interface LocalizedText {
  readonly en: string;
  readonly zh: string;
}
