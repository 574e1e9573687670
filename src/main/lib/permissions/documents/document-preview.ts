import { isRecord } from '#shared/json.ts';

/** What a document's new content is, or what changes in it, as lines of text to compare. */
export interface DocumentPreview {
  before: string;
  after: string;
}

/** In an operation, these fields hold new content. The others say where it goes. */
const contentFields = new Set('with markdown text texts cells rows value fields format'.split(' '));
/** These options are part of the card's title. */
const shownElsewhere = new Set(['to', 'overwrite']);

/** Describes the input of an office script, which is Markdown, a workbook in JSON or a list of operations. */
export function previewDocument(args: readonly string[], input: string): DocumentPreview {
  const options = describeOptions(args);
  const value = parseJson(input);
  if (value === undefined) return { before: '', after: joinLines(options, input.trimEnd()) };
  if (!Array.isArray(value)) return { before: '', after: joinLines(options, describeValue(value)) };
  const operations = value.map(describeOperation);
  const join = (texts: string[]): string => texts.filter(Boolean).join('\n\n');
  return {
    before: join(operations.map(({ before }) => before)),
    after: joinLines(options, join(operations.map(({ after }) => after))),
  };
}

function describeOperation(operation: unknown): DocumentPreview {
  if (!isRecord(operation)) return { before: '', after: describeValue(operation) };
  const { op, find, ...fields } = operation;
  const entries = Object.entries(fields);
  const place = entries
    .filter(([name]) => !contentFields.has(name))
    .map(([name, value]) => `${toWords(name)} ${describeValue(value)}`)
    .join(', ');
  const heading = joinLines(toTitle(String(op)) + (place && `: ${place}`));
  if (String(op).startsWith('delete')) return { before: heading, after: '' };
  const content = entries
    .filter(([name]) => contentFields.has(name))
    .map(([, value]) => describeValue(value))
    .join('\n');
  const before = find === undefined ? '' : describeValue(find);
  // Without content of its own, the operation itself is what is new.
  if (!before && !content) return { before: '', after: heading };
  return { before: joinLines(heading, before), after: joinLines(heading, content) };
}

/** Shows rows of cells as lines, and named values below each other. */
function describeValue(value: unknown): string {
  if (Array.isArray(value)) {
    const isRow = !value.some((item) => typeof item === 'object' && item !== null);
    return value.map(describeValue).join(isRow ? ' | ' : '\n');
  }
  if (typeof value === 'string') return value;
  if (!isRecord(value)) return value === null ? '' : JSON.stringify(value);
  return Object.entries(value)
    .map(([name, inner]) => {
      const text = describeValue(inner);
      return `${toTitle(name)}:${text.includes('\n') ? `\n${text}` : ` ${text}`}`;
    })
    .join('\n');
}

/** Lists what the arguments add to the input, such as a page header or the files to join. */
function describeOptions(args: readonly string[]): string {
  const lines: string[] = [];
  for (let index = 0; index < args.length; index++) {
    const [, name, given] = /^--([\w-]+)(?:=([^]*))?$/.exec(args[index]!) ?? [];
    const next = args[index + 1];
    const hasValue = name !== undefined && given === undefined && next?.startsWith('-') === false;
    const value = hasValue ? next : (given ?? '');
    if (hasValue) index++;
    if (name === undefined) lines.push(args[index]!);
    else if (!shownElsewhere.has(name)) lines.push(toTitle(name) + (value && `: ${value}`));
  }
  return lines.join('\n');
}

function parseJson(text: string): unknown {
  try {
    const value: unknown = JSON.parse(text);
    // A letter that consists of a number is still a letter.
    return typeof value === 'object' && value !== null ? value : undefined;
  } catch {
    return undefined;
  }
}

function joinLines(...texts: string[]): string {
  return texts.filter(Boolean).join('\n');
}

/** Turns "insertRows" into "insert rows". */
function toWords(name: string): string {
  return name.replaceAll(/(?<=[a-z])[A-Z]/g, (letter) => ` ${letter.toLowerCase()}`);
}

function toTitle(name: string): string {
  const words = toWords(name);
  return words.charAt(0).toUpperCase() + words.slice(1);
}
