import { isComposed, isUserMessageInlinePart, type InlinePart } from './inline-parts.ts';
import type { MessagePart } from './parts.ts';

export const blockStart = '<nk-agent-content>';
export const blockEnd = '</nk-agent-content>';
const blockMarker = /<\/?nk-agent-content>/g;

/** A range in the concatenated text of all parts. A part without text counts as one character. */
interface Range {
  start: number;
  end: number;
}

/**
 * Wraps host context for inclusion in a user message. The content cannot close the block early or open another.
 */
export function wrapAgentContentText(content: string): string {
  const inert = content.replace(blockMarker, (marker) => marker.replace('<', '&lt;'));
  return `${blockStart}\n${inert}\n${blockEnd}`;
}

/** Returns the content of each of the host's blocks. */
export function readAgentContentBlocks(parts: readonly MessagePart[]): MessagePart[][] {
  const places = layOut(parts);
  const text = parts.map(textOf).join('');
  return findBlocks(parts).map((block) => {
    // The line breaks next to the markers are part of the markers.
    const lead = /^\r?\n/.exec(text.slice(block.start + blockStart.length))?.[0].length ?? 0;
    const start = block.start + blockStart.length + lead;
    const last = block.end - blockEnd.length;
    const end = last > start && text[last - 1] === '\n' ? last - 1 : last;
    return places.flatMap(([part, range]): MessagePart[] => {
      if (range.start >= end || range.end <= start) return [];
      if (part.type !== 'text') return [part];
      const cut = part.text.slice(Math.max(0, start - range.start), end - range.start);
      return [{ ...part, text: cut }];
    });
  });
}

/** Removes the host's blocks, leaving what the user wrote. */
export function stripAgentContentBlocksFromParts(parts: readonly MessagePart[]): MessagePart[] {
  const blocks = findBlocks(parts);
  return layOut(parts).flatMap(([part, range]) => {
    const own = blocks.filter((block) => block.start < range.end && block.end > range.start);
    if (own.length === 0) return [part];
    if (part.type !== 'text') return [];
    let text = '';
    let position = range.start;
    for (const block of own) {
      if (block.start > position) {
        text += part.text.slice(position - range.start, block.start - range.start);
      }
      position = block.end;
    }
    text += part.text.slice(position - range.start);
    return text === '' ? [] : [{ ...part, text }];
  });
}

/** Returns the parts that the composer offers for editing: the user's last text, without any host context. */
export function getEditableUserMessageParts(parts: readonly MessagePart[]): InlinePart[] {
  const editable = stripAgentContentBlocksFromParts(parts)
    .filter(isUserMessageInlinePart)
    .filter((part) => part.type === 'link' || part.text.trim() !== '' || parts.includes(part))
    .filter(
      (part) => part.type === 'link' || part.literal || !part.text.includes('<system-reminder>'),
    );
  const start = editable.findLastIndex((part) => part.editorBody === 'start');
  if (start < 0) return isComposed(editable) ? editable : editable.slice(-1);
  const length = editable.slice(start + 1).findIndex((part) => part.editorBody !== 'continue');
  return editable.slice(start, length < 0 ? undefined : start + 1 + length);
}

/**
 * Finds the blocks, each from a start marker to the next end marker. Unmatched markers and markers in literal
 * text are ordinary text.
 */
function findBlocks(parts: readonly MessagePart[]): Range[] {
  const blocks: Range[] = [];
  let start: number | undefined;
  for (const [part, range] of layOut(parts)) {
    if (part.type !== 'text' || part.literal) continue;
    for (const marker of part.text.matchAll(blockMarker)) {
      const position = range.start + marker.index;
      if (marker[0] === blockStart) start = position;
      else if (start !== undefined) {
        blocks.push({ start, end: position + blockEnd.length });
        start = undefined;
      }
    }
  }
  return blocks;
}

function layOut(parts: readonly MessagePart[]): [MessagePart, Range][] {
  let end = 0;
  return parts.map((part) => {
    const start = end;
    end += textOf(part).length;
    return [part, { start, end }];
  });
}

function textOf(part: MessagePart): string {
  return part.type === 'text' ? part.text : '\uFFFC';
}
