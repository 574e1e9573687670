import { extractExternalArtifactReferences } from '#shared/artifacts/external-references.ts';
import {
  blockEnd,
  blockStart,
  readAgentContentBlocks,
  stripAgentContentBlocksFromParts,
  wrapAgentContentText,
} from './agent-content.ts';
import { getUserMessageText, isUserMessageInlinePart } from './inline-parts.ts';
import { replaceMarkedText, takeReminders } from './marked-text.ts';
import type { ImagePart } from './media-parts.ts';
import type { Message } from './message.ts';
import type { MessagePart } from './parts.ts';

const HIDDEN_CHAT_CONTEXT_HEADERS = new Set(['chat context', 'page context', 'selection context']);

const artifactTag = 'nuvikwork-(?:page|annotation)-context';
const artifactStart = new RegExp(`<${artifactTag}>`);
const artifactBlock = new RegExp(`^${blockStart}\\r?\\n(<${artifactTag}>[^]*?)\\n?${blockEnd}$`);
const artifactElement = new RegExp(`<(${artifactTag})>[^]*?(?:</\\1>|(?=<${artifactTag}>)|$)`, 'g');
const hiddenTags = ['nk-agent-content', 'canvas-selection-context', 'writing-comment'];
const listEntry = /^\s*-\s+[\w-]+\s*:/;
const displayableTypes = new Set<MessagePart['type']>([
  'data-image',
  'data-file',
  'data-annotation',
  'image_url',
  'pasted-text-content',
  'file-content',
]);

/** Removes the reminders that the host or the agent SDK added to a text. */
export function stripSdkInjectedBlocks(text: string): string {
  return takeReminders(text).rest;
}

/** Takes page and annotation context out of a text. Each element is returned as its own agent content block. */
export function splitArtifactContextText(text: string): { text: string; blocks: string[] } {
  const blocks: string[] = [];
  const rest = replaceMarkedText(text, blockStart, blockEnd, (block) => {
    const [, body] = artifactBlock.exec(block) ?? [];
    if (body === undefined) return block;
    for (const [element] of body.matchAll(artifactElement)) {
      blocks.push(wrapAgentContentText(element.trimEnd()));
    }
    return '';
  });
  return { text: rest, blocks };
}

/** Returns the text without the blocks and bracketed sections that only the model should see. */
export function stripHiddenChatContextBlocks(text: string): string {
  const visible = hiddenTags.reduce(
    (rest, tag) => replaceMarkedText(rest, `<${tag}`, `</${tag}>`),
    text,
  );
  const kept: string[] = [];
  let isHidden = false;
  for (const line of visible.split(/\r?\n/)) {
    const header = /^\[([^\]]*)\]$/.exec(line.trim())?.[1]?.trim().toLowerCase() ?? '';
    const continuesSection: boolean = isHidden && (line.trim() === '' || listEntry.test(line));
    isHidden = HIDDEN_CHAT_CONTEXT_HEADERS.has(header) || continuesSection;
    if (!isHidden) kept.push(line);
  }
  return kept
    .join('\n')
    .replaceAll(/\n{3,}/g, '\n\n')
    .trim();
}

/** Returns the agent content that a page can show. Artifact context is left out. */
export function readAgentContentDisplay(parts: readonly MessagePart[]): {
  textReferences: string[];
  imageParts: ImagePart[];
} {
  const blocks = readAgentContentBlocks(parts).filter(
    (block) =>
      block.every(({ type }) => type === 'text' || type === 'data-image') &&
      !artifactStart.test(textsOf(block).join('')),
  );
  return {
    textReferences: blocks.map((block) => textsOf(block).join('').trim()).filter(Boolean),
    imageParts: blocks.flat().filter((part) => part.type === 'data-image'),
  };
}

/** Returns the user's own words. Text that was typed literally is never treated as markup. */
export function extractVisibleText(parts: readonly MessagePart[]): string {
  const inline = stripAgentContentBlocksFromParts(parts)
    .filter(isUserMessageInlinePart)
    .map((part) =>
      part.type === 'text' && !part.literal
        ? { ...part, text: stripSdkInjectedBlocks(part.text) }
        : part,
    );
  const isRich = inline.some(({ type, editorBody }) => type === 'link' || editorBody === 'start');
  if (isRich) return getUserMessageText(inline, 'markdown').trim();
  return inline
    .map(({ text }) => text.trim())
    .filter(Boolean)
    .join('\n');
}

/** Returns true for a user message that holds only hidden context or a control command. */
export function isSystemNotification({ role, parts, metadata }: Omit<Message, 'id'>): boolean {
  if (role !== 'user') return false;
  if (metadata.isSystemNotification === true || metadata.hiddenControlCommand) return true;
  const visibleText = extractVisibleText(parts);
  if (/^\/compact(?:\s|$)/.test(visibleText)) return true;
  const texts = textsOf(parts);
  if (texts.length === 0 || visibleText !== '') return false;
  if (stripAgentContentBlocksFromParts(parts).some(({ type }) => displayableTypes.has(type))) {
    return false;
  }
  const { textReferences, imageParts } = readAgentContentDisplay(parts);
  if (textReferences.length > 0 || imageParts.length > 0) return false;
  return !texts.flatMap((text) => splitArtifactContextText(text).blocks).some(hasReference);
}

/** Tests whether an artifact context block names an annotation, a page or an online resource. */
function hasReference(block: string): boolean {
  return (
    /"(?:annotationId|pageId)"\s*:/.test(block) ||
    extractExternalArtifactReferences(block).length > 0
  );
}

function textsOf(parts: readonly MessagePart[]): string[] {
  return parts.flatMap((part) => (part.type === 'text' ? [part.text] : []));
}
