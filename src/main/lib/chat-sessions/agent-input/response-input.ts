import { annotationAgentInputContext } from '#shared/messages/annotations/compile.ts';
import { normalizeUserMessageAnnotationParts } from '#shared/messages/annotations/normalize.ts';
import { getUserMessageText, isUserMessageInlinePart } from '#shared/messages/inline-parts.ts';
import type { ContentImage, Media } from '#shared/messages/media-parts.ts';
import type { UserMessagePart } from '#shared/messages/parts.ts';
import type { AgentAttachmentInput } from './attachment-input.ts';

type InputItem = { type: 'input_text'; text: string } | ContentImage | AgentAttachmentInput;

/** A user message in the form that application agents receive and send. */
export interface AgentInputMessage {
  type: 'message';
  role: 'user';
  content: InputItem[];
}

/** Converts a user message to at most one input message, keeping the order of its parts. */
export function messagePartsToAgentResponseInput(
  parts: readonly (UserMessagePart | AgentAttachmentInput)[],
): AgentInputMessage[] {
  const messageParts = normalizeUserMessageAnnotationParts(
    parts.filter((part): part is UserMessagePart => !isAttachmentInput(part)),
  );
  const items: InputItem[] = [];
  let run: UserMessagePart[] = [];
  const closeRun = (): void => {
    items.push(...textItems(getUserMessageText(run, 'markdown')));
    run = [];
  };
  for (const part of parts) {
    if (isUserMessageInlinePart(part)) {
      run.push(part);
    } else {
      closeRun();
      items.push(...(isAttachmentInput(part) ? [part] : toItems(part, messageParts)));
    }
  }
  closeRun();
  return items.length > 0 ? [userMessage(items)] : [];
}

function toItems(part: UserMessagePart, parts: readonly UserMessagePart[]): InputItem[] {
  if (part.type === 'data-annotation') return textItems(annotationAgentInputContext(part, parts));
  if (part.type === 'pasted-text-content') return textItems(part.text ?? part.content ?? '');
  if (part.type === 'file-content') return textItems(part.content);
  if (part.type === 'image_url') return [part];
  if (part.type === 'data-image') return nativeAttachment('input_image', part.data);
  return part.type === 'data-file' ? nativeAttachment('input_file', part.data) : [];
}

function nativeAttachment(type: AgentAttachmentInput['type'], media: Media): InputItem[] {
  const { filePath, base64Data, filename, mediaType = 'application/octet-stream' } = media;
  const name = filename ? { filename } : {};
  if (filePath) return [{ type, source: { type: 'path', path: filePath }, ...name }];
  const url = base64Data ? `data:${mediaType};base64,${base64Data}` : media.url;
  return url ? [{ type, source: { type: 'url', url }, ...name }] : [];
}

function isAttachmentInput(part: { type: string }): part is AgentAttachmentInput {
  return part.type === 'input_image' || part.type === 'input_file';
}

function textItems(text: string): InputItem[] {
  return text.trim() === '' ? [] : [{ type: 'input_text', text }];
}

function userMessage(content: InputItem[]): AgentInputMessage {
  return { type: 'message', role: 'user', content };
}
