import { isComposed, isUserMessageInlinePart, type InlinePart } from './inline-parts.ts';
import type { MessagePart } from './parts.ts';

const blockStart = '<nk-agent-content>';
const blockEnd = '</nk-agent-content>';
const blockMarker = /<\/?nk-agent-content>/g;

/** A stretch of the text of all parts laid end to end. A part without text takes one place in it. */
interface Range {
  start: number;
  end: number;
}

/**
 * Wraps what the host tells the agent inside the user's message. Nothing in it can end the block early or
 * begin another.
 */
export function wrapAgentContentText(content: string): string {
  const inert = content.replace(blockMarker, (marker) => marker.replace('<', '&lt;'));
  return `${blockStart}\n${inert}\n${blockEnd}`;
}

/** What stands in each of the host's blocks. */
export function readAgentContentBlocks(parts: readonly MessagePart[]): MessagePart[][] {
  const places = layOut(parts);
  const text = parts.map(textOf).join('');
  return findBlocks(parts).map((block) => {
    // The line breaks next to the markers belong to these.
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

/** What is left when the host's blocks are gone is the user's own. */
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

/**
 * The parts that the composer offers when a message is taken back to be changed: the last text that the
 * user sent, without anything that the host put beside it.
 */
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
 * A block reaches from a start marker to the next end marker. A start marker without an end, and one that
 * another follows first, are words like any others; so is everything that the user typed literally.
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
