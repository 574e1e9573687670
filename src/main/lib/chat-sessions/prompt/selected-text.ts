import { isUtf8 } from 'node:buffer';
import * as z from 'zod';
import { CodedError } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';
import { findMentionTokens } from '#shared/messages/mention-tokens.ts';
import { taggedBlock } from './host-tags.ts';

export const FILE_SELECTION_LIMITS = { base64Characters: 400_000, jsonBytes: 256 * 1024 };

export type FileSelectionErrorCode =
  | 'too-large'
  | 'invalid-base64'
  | 'invalid-utf8'
  | 'invalid-payload';

class FileSelectionPayloadError extends CodedError {
  constructor(code: FileSelectionErrorCode) {
    super(code, { message: `The selected text could not be read (${code}). Select it again.` });
  }
}

const line = z.int().positive().optional();
const fileSelectionSchema = z.object({
  filePath: z.string().min(1),
  text: z.string().min(1),
  startLine: line,
  endLine: line,
});

type FileSelection = z.infer<typeof fileSelectionSchema>;

/** Throws a `FileSelectionPayloadError` unless the payload is the canonical base64 of a valid selection. */
export function decodeFileSelectionPayload(payload: string): FileSelection {
  if (payload.length > FILE_SELECTION_LIMITS.base64Characters)
    throw new FileSelectionPayloadError('too-large');
  if (payload.length % 4 !== 0 || !/^[A-Za-z0-9+/]+={0,2}$/.test(payload)) {
    throw new FileSelectionPayloadError('invalid-base64');
  }
  const bytes = Buffer.from(payload, 'base64');
  if (bytes.length > FILE_SELECTION_LIMITS.jsonBytes)
    throw new FileSelectionPayloadError('too-large');
  if (bytes.toString('base64') !== payload) throw new FileSelectionPayloadError('invalid-base64');
  if (!isUtf8(bytes)) throw new FileSelectionPayloadError('invalid-utf8');
  const selection = fileSelectionSchema.safeParse(parseJson(bytes.toString())).data;
  if (!selection) throw new FileSelectionPayloadError('invalid-payload');
  return selection;
}

function renderFileSelection({
  filePath,
  text,
  startLine,
  endLine = startLine,
}: FileSelection): string {
  const range = startLine === undefined ? undefined : { lines: `${startLine}-${endLine}` };
  return taggedBlock('user-selected-text', { file: filePath, ...range }, text);
}

/** Renders the forms that older messages hold. What cannot be decoded falls back to its label. */
function renderLegacySelection(kind: string, payload: string): string {
  const fields = payload.split(':');
  if (kind === 'quote') {
    const [label = '', ...encoded] = fields;
    return taggedBlock('user-selected-text', {}, decodeText(encoded) ?? label);
  }
  const [file = '', lineNumber, preview, ...encoded] = fields;
  if (preview === undefined) return payload;
  const position = lineNumber && lineNumber !== '0' ? { line: lineNumber } : undefined;
  return taggedBlock('user-selected-code', { file, ...position }, decodeText(encoded) ?? preview);
}

function decodeText(fields: string[]): string | undefined {
  const bytes = Buffer.from(fields.join(':'), 'base64');
  return bytes.length > 0 && isUtf8(bytes) ? bytes.toString() : undefined;
}

/**
 * Swaps each mention of selected text for a placeholder, so that later processing cannot touch the selection.
 * `restore` puts the rendered blocks in their place. Throws if a file selection is malformed.
 */
export function protectSelectedTextMentions(text: string): {
  prompt: string;
  restore: (text: string) => string;
} {
  const blocks: string[] = [];
  /** Holds the text before each block, and lastly the text after them. */
  const gaps: string[] = [];
  let position = 0;
  for (const { kind, body: payload, start, end } of findMentionTokens(text)) {
    const isFile = kind === 'file-selection';
    if (!isFile && !(payload && (kind === 'quote' || kind === 'diff'))) continue;
    gaps.push(text.slice(position, start));
    blocks.push(
      isFile
        ? renderFileSelection(decodeFileSelectionPayload(payload))
        : renderLegacySelection(kind, payload),
    );
    position = end;
  }
  gaps.push(text.slice(position));
  if (gaps.some((gap) => gap.includes('@[file-selection:')))
    throw new FileSelectionPayloadError('invalid-payload');
  let stem = '\uE000selected-text:';
  while ([text, ...blocks].join('\n').includes(stem)) stem += '_';
  const placeholder = (index: number): string => `${stem}${index}\uE001`;
  return {
    prompt: gaps
      .map((gap, index) => (index < blocks.length ? gap + placeholder(index) : gap))
      .join(''),
    restore: (processed) =>
      blocks.reduce(
        (result, block, index) => result.replaceAll(placeholder(index), () => block),
        processed,
      ),
  };
}
