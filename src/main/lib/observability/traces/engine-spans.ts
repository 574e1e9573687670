import { type Attributes, type AttributeValue, isShortText } from './attributes.ts';

/** An attribute value in one of the typed forms of OTLP/JSON. */
type OtlpValue = Readonly<Record<string, unknown>>;

/** Maps attributes of an engine's span to one of ours. */
export interface FieldSpecification {
  /** The source attributes, most trusted first. */
  sources: readonly string[];
  target: string;
  type: 'text' | 'boolean' | 'strings' | 'integer' | 'number';
  min?: number;
  max?: number;
  scale?: number;
}

const controlCharacter = /\p{Cc}/u;

export function scalar(value: OtlpValue): unknown {
  const { stringValue, boolValue, doubleValue, intValue } = value;
  if (typeof intValue === 'string' && /^-?\d+$/.test(intValue)) return Number(intValue);
  return (
    stringValue ?? boolValue ?? doubleValue ?? (Number.isFinite(intValue) ? intValue : undefined)
  );
}

/** Converts an engine's value. Returns undefined if it is invalid for the field. */
export function valueOf(value: OtlpValue, field: FieldSpecification): AttributeValue | undefined {
  const plain = scalar(value);
  switch (field.type) {
    case 'text':
      return isPlainText(plain, 512) && plain !== '' ? plain : undefined;
    case 'boolean':
      return typeof plain === 'boolean' ? plain : undefined;
    case 'strings': {
      const items = typeof plain === 'string' ? [plain] : listItems(value);
      const isValid = items && items.length <= 16 && items.every((item) => isPlainText(item, 128));
      return isValid ? (items as string[]) : undefined;
    }
    case 'integer':
    case 'number':
      return numberIn(plain, field);
  }
}

/** Copies valid values into `target` and records invalid or conflicting ones in `reasons`. */
export function projectFields(
  source: Readonly<Record<string, OtlpValue>>,
  fields: readonly FieldSpecification[],
  target: Attributes,
  reasons: Set<string>,
): void {
  const invalidUsage: string[] = [];
  for (const field of fields) {
    const present = field.sources.map((key) => source[key]).filter((value) => value !== undefined);
    const values = present.map((value) => valueOf(value, field));
    const valid = values.filter((value) => value !== undefined);
    const isInvalid = valid.length < values.length;
    const isConflict = new Set(valid.map((value) => JSON.stringify(value))).size > 1;
    if (isInvalid) reasons.add('invalid_attribute');
    if (isConflict) reasons.add('attribute_conflict');
    // A missing token count is better than a wrong one.
    if ((isInvalid || isConflict) && field.target.startsWith('gen_ai.usage.')) {
      invalidUsage.push(field.target);
    } else if (valid[0] !== undefined) {
      target[field.target] = valid[0];
    }
  }
  if (invalidUsage.length > 0) target['nk.usage.invalid_fields'] = invalidUsage;
}

const structuralKeys = [
  'gen_ai.conversation.id',
  'nk.session.id',
  'nk.turn.id',
  'nk.harness.name',
  'nk.harness.version',
  'nk.outcome',
  'nk.telemetry.schema.version',
  'nk.identity.state',
  'nk.user.id',
  'nk.org.id',
];

/** Strips a span down to its position in the trace. */
export function structuralSpan<Span extends { name: string; attributes: Readonly<Attributes> }>(
  span: Span,
): Span {
  const kept = Object.entries(span.attributes).filter(([key]) => structuralKeys.includes(key));
  return { ...span, name: 'agent.engine', attributes: Object.fromEntries(kept) };
}

function listItems({ arrayValue }: OtlpValue): unknown[] | undefined {
  const values = (arrayValue as { values?: unknown } | undefined)?.values;
  if (!Array.isArray(values)) return undefined;
  return values.map((item: OtlpValue | null) => item?.stringValue);
}

function isPlainText(value: unknown, maxBytes: number): value is string {
  return isShortText(value, maxBytes) && !controlCharacter.test(value);
}

function numberIn(value: unknown, field: FieldSpecification): number | undefined {
  const { type, max = Infinity, scale = 1 } = field;
  const min = field.min ?? (type === 'integer' ? 0 : -Infinity);
  if (typeof value !== 'number' || !Number.isFinite(value)) return undefined;
  if (type === 'integer' && !Number.isSafeInteger(value)) return undefined;
  return value >= min && value <= max ? value * scale : undefined;
}
