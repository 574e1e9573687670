import { RE2JS } from 're2js';
import type {
  ElicitationField,
  EngineInteractionResponse,
} from '#main/lib/agent-engines/events/engine-interaction.ts';
import type { ToolDenial } from '#shared/chat-session/tool-denial.ts';

type DenialAction = 'reject' | 'reject-always' | 'cancel';

export function projectToolDenialToEngineResponse(
  denial: ToolDenial,
  action: DenialAction = 'reject',
): EngineInteractionResponse {
  const responseMetadata = { 'nuvikwork/toolDenial': { version: 1, ...denial } };
  return { action, denial: { ...denial }, responseMetadata };
}

type Field = Omit<ElicitationField, 'name' | 'required' | 'options'> &
  Partial<Pick<ElicitationField, 'options'>>;

/** Converts the user's answer to the field's type. Returns undefined if the field does not accept it. */
export function coerceAnswer(field: Field, answer: string | string[] | undefined): unknown {
  if (answer === undefined) return field.defaultValue;
  if (field.type === 'array') {
    const items = [answer].flat();
    return isWithin(items.length, field.minItems, field.maxItems) ? items : undefined;
  }
  if (Array.isArray(answer)) return undefined;
  if (field.type === 'boolean') {
    return answer === 'true' || answer === 'false' ? answer === 'true' : undefined;
  }
  if (field.type === 'string') return acceptsText(field, answer) ? answer : undefined;
  const number = Number(answer);
  const isOfType = field.type === 'integer' ? Number.isInteger(number) : Number.isFinite(number);
  return isOfType && isWithin(number, field.minimum, field.maximum) ? number : undefined;
}

function acceptsText(
  { minLength, maxLength, pattern, options = [] }: Field,
  text: string,
): boolean {
  return (
    isWithin(text.length, minLength, maxLength) &&
    (pattern === undefined || containsMatch(text, pattern)) &&
    (options.length === 0 || options.some(({ value }) => value === text))
  );
}

/** Matches in linear time, because the pattern comes from outside and runs on the main event loop. */
function containsMatch(text: string, pattern: string): boolean {
  try {
    return RE2JS.compile(RE2JS.translateRegExp(pattern)).matcher(text).find();
  } catch {
    return false;
  }
}

function isWithin(value: number, minimum = -Infinity, maximum = Infinity): boolean {
  return value >= minimum && value <= maximum;
}
