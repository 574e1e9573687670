import { cutText } from '#shared/cut-text.ts';
import { isRecord } from '#shared/json.ts';
import {
  cleanDeeply,
  isTruncationEnvelope,
  type TruncationEnvelope,
  unserializable,
} from './clean-values.ts';
import { OUTBOUND_TEXT_LIMIT, truncateForOutbound } from './outbound-text.ts';
import { cleanMessageBody, type ProjectionContext } from './projection-context.ts';

export interface PreviewBudget {
  /** The length of the longest text that is kept whole. */
  stringChars: number;
  /** The number of items of a list, or of fields of a record. */
  collectionItems: number;
  depth: number;
  /** The length of the longest field name, as JSON. */
  keyChars: number;
}

/** The first budget whose result fits is used. */
const previewBudgets: readonly PreviewBudget[] = [
  { stringChars: 16_000, collectionItems: 200, depth: 8, keyChars: 256 },
  { stringChars: 4000, collectionItems: 50, depth: 6, keyChars: 128 },
  { stringChars: 1000, collectionItems: 20, depth: 4, keyChars: 128 },
  { stringChars: 200, collectionItems: 8, depth: 3, keyChars: 64 },
  { stringChars: 64, collectionItems: 4, depth: 2, keyChars: 64 },
];

/** These fields say how a tool ran, so they are always kept. */
const executionFields = new Set([
  'exitCode',
  'exit_code',
  'status',
  'success',
  'isError',
  'is_error',
  'interrupted',
  'timedOut',
  'signal',
  'durationMs',
  'duration_ms',
]);
/** A record with one of these fields reports a problem, which a preview should still tell. */
const diagnosticFields = ['error', 'errors', 'warning', 'warnings', 'stderr'];
const maxSamples = 5;
const maxSampleLength = 128;
const maxExecutionValueLength = 512;
const maxLabelLength = 64;
const smallTextLength = 64;

interface Diagnostics {
  diagnosticRecords: number;
  diagnostics: { value: unknown }[];
  /** The first mark of an earlier cut. */
  marker?: Pick<TruncationEnvelope, 'truncated' | 'reason'>;
}

type Fields = Record<string, unknown>;

/** Returns a tool's input or result in a form that fits into a frame. What matters most is kept longest. */
export function projectToolPreview(
  value: unknown,
  context: ProjectionContext,
  label: string,
  redact = (text: string): string => cleanMessageBody(text, context),
): unknown {
  if (value === undefined) return undefined;
  try {
    const found: Diagnostics = { diagnosticRecords: 0, diagnostics: [] };
    const onRecord = (record: Fields): void => collectDiagnostics(record, found);
    const cleaned = cleanDeeply(value, { clean: redact, onRecord }).value;
    if (jsonLength(cleaned) <= OUTBOUND_TEXT_LIMIT) return cleaned;
    const notice = `${cutText(redact(label), maxLabelLength)} (shortened)`;
    for (const budget of previewBudgets) {
      const preview = addSourceFacts(compactPreview(cleaned, budget, notice), found, notice);
      if (jsonLength(preview) <= OUTBOUND_TEXT_LIMIT) return preview;
    }
    return addSourceFacts(summarize(cleaned, notice), found, notice);
  } catch {
    return unserializable;
  }
}

function collectDiagnostics(record: Fields, found: Diagnostics): void {
  if (isTruncationEnvelope(record)) {
    const { truncated, reason } = record;
    found.marker ??= { truncated, reason };
  }
  const values = diagnosticFields.flatMap((name) => diagnosticValue(record[name]) ?? []);
  if (values.length === 0) return;
  found.diagnosticRecords += 1;
  if (found.diagnostics.length < maxSamples) found.diagnostics.push({ value: values[0] });
}

/** Summarises what a record says of a problem. Returns undefined if it says that there is none. */
export function diagnosticValue(value: unknown): unknown {
  if (typeof value === 'string') {
    if (value.trim() === '') return undefined;
    if (jsonLength(value) <= maxSampleLength) return value;
    for (let budget = 64; ; budget = Math.floor(budget / 2)) {
      const summary = summarizeText(value, budget, '');
      if (budget === 0 || jsonLength(summary) <= maxSampleLength) return summary;
    }
  }
  if (typeof value === 'number') return Number.isFinite(value) && value !== 0 ? value : undefined;
  if (Array.isArray(value))
    return value.length > 0 ? { present: true, items: value.length } : undefined;
  if (!isRecord(value)) return value === true || undefined;
  const { message } = value;
  if (typeof message === 'string' && message.trim() !== '')
    return { message: diagnosticValue(message) };
  return Object.keys(value).length > 0 ? { present: true } : undefined;
}

/** Shortens a value to a budget, and says in each place what is missing there. */
export function compactPreview(
  value: unknown,
  budget: PreviewBudget,
  notice: string,
  depth = 0,
): unknown {
  const { stringChars, collectionItems } = budget;
  const compact = (item: unknown): unknown => compactPreview(item, budget, notice, depth + 1);
  if (typeof value === 'string')
    return value.length > stringChars ? summarizeText(value, stringChars, notice) : value;
  if (Array.isArray(value)) {
    if (depth >= budget.depth) return { summary: notice, omittedItems: value.length };
    if (value.length <= collectionItems) return value.map(compact);
    const [head, tail] = takeEnds(value, collectionItems);
    const omittedItems = value.length - collectionItems;
    return [...head.map(compact), { summary: notice, omittedItems }, ...tail.map(compact)];
  }
  if (!isRecord(value)) return value;
  const count = Object.keys(value).length;
  if (depth >= budget.depth) return { summary: notice, omittedFields: count };
  const kept = selectFields(value, budget);
  const fields = kept.map(([name, field]): [string, unknown] => [name, compact(field)]);
  const isWhole =
    kept.length === count && kept.every(([, field], index) => field === fields[index]![1]);
  if (!isWhole)
    fields.push([summaryKey(value), { summary: notice, omittedFields: count - kept.length }]);
  return Object.fromEntries(fields);
}

function selectFields(value: Fields, { collectionItems, keyChars }: PreviewBudget) {
  const fields = Object.entries(value).filter(([name]) => jsonLength(name) <= keyChars);
  const execution = fields.filter(([name]) => executionFields.has(name));
  const others = fields.filter(([name]) => !executionFields.has(name));
  const ordered = [
    ...others.filter(([, field]) => isSmall(field)),
    ...others.filter(([, field]) => !isSmall(field)),
  ];
  if (ordered.length <= collectionItems) return [...execution, ...ordered];
  return [...execution, ...takeEnds(ordered, collectionItems).flat()];
}

function isSmall(value: unknown): boolean {
  return typeof value === 'string'
    ? value.length <= smallTextLength
    : typeof value !== 'object' || value === null;
}

function takeEnds<Item>(items: readonly Item[], count: number): [head: Item[], tail: Item[]] {
  const tailLength = Math.floor(count / 2);
  return [items.slice(0, count - tailLength), items.slice(items.length - tailLength)];
}

/** Returns what is left of a value for which even the smallest budget is too large. */
function summarize(value: unknown, notice: string): unknown {
  if (typeof value === 'string') return summarizeText(value, 0, notice);
  if (Array.isArray(value)) return { summary: notice, omittedItems: value.length };
  if (!isRecord(value)) return { summary: notice };
  const fields = Object.entries(value);
  const kept = fields
    .filter(([name]) => executionFields.has(name))
    .map(([name, field]) => [name, summarizeExecutionValue(field, notice)]);
  const omittedFields = fields.length - kept.length;
  return { ...Object.fromEntries(kept), [summaryKey(value)]: { summary: notice, omittedFields } };
}

function summarizeExecutionValue(value: unknown, notice: string): unknown {
  if (jsonLength(value) <= maxExecutionValueLength) return value;
  if (typeof value === 'string') return summarizeText(value, 0, notice);
  if (Array.isArray(value)) return { omittedItems: value.length };
  return isRecord(value) ? { omittedFields: Object.keys(value).length } : value;
}

/** Keeps telling what the whole value said of problems and of earlier cuts. */
function addSourceFacts(preview: unknown, found: Diagnostics, notice: string): unknown {
  const isMarked = isRecord(preview) && preview.truncated === true;
  const marker = isMarked ? undefined : found.marker;
  const { diagnosticRecords: recordCount, diagnostics } = found;
  if (!marker && recordCount === 0) return preview;
  const samples = diagnostics.map(({ value }) => value);
  const facts = {
    summary: notice,
    ...marker,
    ...(recordCount > 0 && { diagnostics: { recordCount, samples } }),
  };
  if (Array.isArray(preview)) return [...(preview as unknown[]), facts];
  if (!isRecord(preview)) return { summary: notice, value: preview, ...marker };
  const known = Object.entries(preview).findLast(
    ([, field]) => isRecord(field) && field.summary === notice && 'omittedFields' in field,
  );
  const [key, summary] = known ?? [summaryKey(preview), {}];
  return { ...preview, [key]: { ...(summary as Fields), ...facts } };
}

function summarizeText(text: string, length: number, notice: string): string {
  const cut = truncateForOutbound(text, length);
  return notice === '' ? cut : `${cut}\n${notice}`;
}

/** Returns a field name that the record does not have yet. */
function summaryKey(record: Fields): string {
  let key = 'summary';
  while (Object.hasOwn(record, key)) key = `_${key}`;
  return key;
}

function jsonLength(value: unknown): number {
  return JSON.stringify(value)?.length ?? 0;
}
