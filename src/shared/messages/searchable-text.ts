import { isRecord } from '#shared/json.ts';
import { isUserMessageInlinePart } from './inline-parts.ts';
import type { MessagePart } from './parts.ts';

const maxToolTextLength = 64_000;

/** Returns the text of a message that search indexes: what was written, and the tools' inputs and outputs. */
export function extractSearchableTextFromParts(parts: readonly MessagePart[]): string {
  return listSearchableTexts(parts).join('\n');
}

/** Returns the lines of that text, which can be very long. */
export function listSearchableTexts(parts: readonly MessagePart[]): string[] {
  return parts
    .flatMap((part): unknown[] => {
      if (isUserMessageInlinePart(part)) {
        return part.type === 'link' ? [part.text, part.href] : [part.text];
      }
      return part.type.startsWith('tool-') ? toolTexts(part).map(truncateToolText) : [];
    })
    .filter((text): text is string => typeof text === 'string' && text !== '');
}

/** A huge log would make every save and index update of its message slow. Written text is never cut. */
function truncateToolText(text: unknown): unknown {
  return typeof text === 'string' ? text.slice(0, maxToolTextLength) : text;
}

function toolTexts(part: Record<string, unknown>): unknown[] {
  const input = isRecord(part.input) ? part.input : {};
  const output = isRecord(part.output) ? part.output : {};
  const result = isRecord(part.result) ? part.result : {};
  const todos = Array.isArray(input.todos) ? input.todos : [];
  return [
    input.command,
    input.file_path,
    input.path,
    input.pattern,
    input.query,
    output.stdout,
    output.stderr,
    output.content,
    output.result,
    result.result,
    ...todos.map((todo: unknown) => isRecord(todo) && todo.content),
  ];
}
