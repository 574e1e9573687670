import { AgentCapabilityError } from '#shared/apps/errors.ts';
import type { AgentContentInput } from '#shared/messages/agent-content-records.ts';
import { blockEnd, blockStart, wrapAgentContentText } from '#shared/messages/agent-content.ts';
import { annotationAgentInputContext } from '#shared/messages/annotations/compile.ts';
import { normalizeUserMessageAnnotationParts } from '#shared/messages/annotations/normalize.ts';
import { getUserMessageText, isUserMessageInlinePart } from '#shared/messages/inline-parts.ts';
import type { ContentImage, Media } from '#shared/messages/media-parts.ts';
import type { UserMessagePart } from '#shared/messages/parts.ts';
import { type AgentAttachmentInput, normalizeAgentAttachmentInput } from './attachment-input.ts';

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

/** Returns a copy of `input` followed by one message per content part, each marked as agent content. */
export function responseInputWithContext(
  input: readonly AgentInputMessage[],
  contents: readonly Pick<AgentContentInput, 'content'>[],
): AgentInputMessage[] {
  const parts = contents.flatMap(({ content }) =>
    typeof content === 'string' ? [{ type: 'text', text: content } as const] : content,
  );
  const messages = parts.map((part) => {
    if (part.type === 'text') return userMessage(textItems(wrapAgentContentText(part.text)));
    if (part.type !== 'image_url') {
      throw new AgentCapabilityError('INVALID_REQUEST', 'Invalid Content part');
    }
    return userMessage([...textItems(blockStart), structuredClone(part), ...textItems(blockEnd)]);
  });
  return [...structuredClone(input), ...messages];
}

export function agentResponseInputToMessageParts(
  input: readonly AgentInputMessage[],
): UserMessagePart[] {
  return input.flatMap(({ content }) => content).map(toPart);
}

function toPart(item: InputItem): UserMessagePart {
  if (item.type === 'input_text') return { type: 'text', text: item.text };
  if (item.type === 'image_url') return item;
  const { type, source, filename } = normalizeAgentAttachmentInput(item);
  const location = source.type === 'path' ? { filePath: source.path } : { url: source.url };
  const data = { ...location, filename };
  return type === 'input_image' ? { type: 'data-image', data } : { type: 'data-file', data };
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
