import { CodedError } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';

const maxOutputBytes = 4096;
const maxCodePoints = 500;
/** The envelope is matched as text, because a JSON parser would accept a repeated member. */
const envelope = /^\s*\{\s*"suggestion"\s*:\s*(null|"(?:[^"\\]|\\.)*")\s*\}\s*$/;
const unusable = /[\p{Cc}\p{Cs}\u2028\u2029]|```/u;

export class PromptSuggestionOutputError extends CodedError {
  constructor(message: string) {
    super('output_schema_invalid', { message });
  }
}

/** Returns the suggestion in a model's output, or null if it has none. Throws rather than repairing the text. */
export function parsePromptSuggestionResult(output: string): string | null {
  if (Buffer.byteLength(output) > maxOutputBytes) {
    throw new PromptSuggestionOutputError('The prompt suggestion output is too large');
  }
  const value = parseJson(envelope.exec(output)?.[1] ?? '');
  if (value === null) return null;
  const text = typeof value === 'string' ? value.trim() : '';
  if (text === '' || Array.from(text).length > maxCodePoints || unusable.test(text)) {
    throw new PromptSuggestionOutputError('The output is not a single-line prompt suggestion');
  }
  return text;
}
