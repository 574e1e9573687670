import type { SubmitMessageInput } from '#shared/chat-session/submit-message.ts';
import { getEditableUserMessageParts } from '#shared/messages/agent-content.ts';
import { isCurrentAnnotation } from '#shared/messages/annotations/records.ts';
import {
  BROWSER_TAB_SELECTION_PART,
  MAX_BROWSER_TABS,
  parseBrowserTabMentions,
} from '#shared/messages/browser-tabs.ts';
import {
  labelOfToken,
  mapMentionTokens,
  type MentionToken,
} from '#shared/messages/mention-tokens.ts';
import type { TextPart } from '#shared/messages/inline-parts.ts';
import type { MessagePart, UserMessagePart } from '#shared/messages/parts.ts';
import { recordOf, toAnnotation, toReference } from '../annotations/reference.ts';
import { emptyDraft, type Attachment, type Draft, type Mention, type Outgoing } from './draft.ts';
import { splitAtMentions, withOwnLabel } from './mentions.ts';

/** A message in the form that is submitted. */
export type OutgoingMessage = Required<
  Pick<SubmitMessageInput, 'userMessageId' | 'prompt' | 'userMessageParts' | 'mode'>
>;

export function toMessage({ userMessageId, mode, ...written }: Outgoing): OutgoingMessage {
  return {
    userMessageId,
    prompt: written.text.trim(),
    userMessageParts: buildMessageParts(written),
    mode,
  };
}

export function buildMessageParts({
  text,
  mentions,
  attachments,
  annotations = [],
  pasted = [],
  skillCreation,
}: Pick<
  Draft,
  'text' | 'mentions' | 'attachments' | 'annotations' | 'pasted' | 'skillCreation'
>): UserMessagePart[] {
  const pieces = splitAtMentions(text.trim(), mentions);
  const words = pieces
    .flatMap((piece): Omit<TextPart, 'type'>[] =>
      typeof piece === 'string' ? splitAtPasted(piece, pasted) : [toMentionText(piece)],
    )
    .map((piece, index): UserMessagePart => ({
      type: 'text',
      ...piece,
      editorBody: index === 0 ? 'start' : 'continue',
    }));
  const marks = annotations.map(({ annotation }): UserMessagePart => ({
    type: 'data-annotation',
    data: toAnnotation(annotation),
  }));
  const requests = skillCreation ? [skillCreation] : [];
  const tokens = pieces.map((piece) => (typeof piece === 'string' ? '' : piece.token));
  const tabs = parseBrowserTabMentions(tokens.join(' ')).slice(0, MAX_BROWSER_TABS);
  const selection: UserMessagePart[] =
    tabs.length > 0 ? [{ type: BROWSER_TAB_SELECTION_PART, data: tabs }] : [];
  return [...words, ...attachments.map(toPart), ...marks, ...requests, ...selection];
}

/** Sets the lines apart that were pasted, also after the user has edited others of them. */
function splitAtPasted(text: string, pasted: readonly string[]) {
  const lines = pasted.flatMap((each) => each.split('\n').map((line) => line.trim()));
  const isPasted = (typed: string): boolean =>
    lines.some((line) => typed === line || (isSentence(line) && typed.includes(line)));
  // Typed text is marked literal, so that it is never parsed as a mention token or other markup.
  const parts: { text: string; literal: true; pasted?: true }[] = [];
  for (const line of text.split(/(?<=\n)/)) {
    const mark = line.trim() !== '' && isPasted(line.trim()) ? { pasted: true as const } : {};
    const last = parts.at(-1);
    if (last && (last.pasted === mark.pasted || line.trim() === '')) last.text += line;
    else parts.push({ text: line, literal: true, ...mark });
  }
  return parts;
}

/** A pasted name or number is a part of what the user says. Chinese says in eight characters what takes English twenty. */
function isSentence(line: string): boolean {
  return new TextEncoder().encode(line).length > 20;
}

function toMentionText({ token, label }: Mention): { text: string; label?: string } {
  return token.startsWith('@[profile-ref:') ? { text: token, label } : { text: token };
}

/** Returns the parts of a message that was written in the composer, with another text. Mentions stay references. */
export function withText(parts: readonly UserMessagePart[], text: string): UserMessagePart[] {
  const { mentions, pasted } = draftOfMessage(parts);
  const others = parts.filter(
    (part) => !isComposedText(part) && part.type !== BROWSER_TAB_SELECTION_PART,
  );
  return [...buildMessageParts({ text, mentions, pasted, attachments: [] }), ...others];
}

/** Returns whether a part holds text that was written in the composer. */
export function isComposedText(part: UserMessagePart): boolean {
  return (part.type === 'text' || part.type === 'link') && part.editorBody !== undefined;
}

function toPart(attachment: Attachment): UserMessagePart {
  const { id, name, path, text, isOwnFile, mediaType, size } = attachment;
  if (path === undefined) return { type: 'pasted-text-content', text };
  return {
    type: mediaType.startsWith('image/') ? 'data-image' : 'data-file',
    data: {
      clientAttachmentId: id,
      filename: name,
      filePath: path,
      mediaType,
      size,
      ...(isOwnFile && { source: { kind: 'local-path', path } }),
    },
  };
}

/** Converts the parts of a sent message back into a draft. */
export function draftOfMessage(parts: readonly MessagePart[]): Draft {
  const mentions: Mention[] = [];
  const nameMention = (token: MentionToken, source: string, given?: string): string => {
    const label = (token.kind === 'profile-ref' && given) || labelOfToken(token);
    const mention = withOwnLabel({ label, token: source }, mentions);
    mentions.push(mention);
    return mention.label;
  };
  const text = getEditableUserMessageParts(parts)
    .flatMap((part) =>
      part.type === 'link' || part.literal
        ? [part.text]
        : mapMentionTokens(
            part.text,
            (words) => words,
            (token, source) => nameMention(token, source, part.label),
          ),
    )
    .join('');
  const pasted = parts.flatMap((part) => (part.type === 'text' && part.pasted ? part.text : []));
  const references = parts.flatMap(referenceOfPart);
  const annotations =
    references.length > 0 ? references.map((reference) => recordOf(reference)) : undefined;
  return {
    ...emptyDraft,
    text,
    mentions,
    attachments: parts.flatMap(toAttachment),
    annotations,
    ...(pasted.length > 0 && { pasted }),
  };
}

function referenceOfPart(part: MessagePart) {
  if (part.type !== 'data-annotation' || !isCurrentAnnotation(part.data)) return [];
  const reference = toReference(part.data);
  return reference ? [reference] : [];
}

function toAttachment(part: MessagePart): Attachment[] {
  if (part.type === 'pasted-text-content') return [pastedText(part.text ?? part.content ?? '')];
  if (part.type !== 'data-image' && part.type !== 'data-file') return [];
  const { clientAttachmentId: id, filename, filePath: path, mediaType, size, source } = part.data;
  if (path === undefined) return [];
  return [
    {
      id: id ?? path,
      name: filename ?? path,
      mediaType: mediaType ?? (part.type === 'data-image' ? 'image/*' : ''),
      size,
      path,
      isOwnFile: source !== undefined,
    },
  ];
}

/** Returns whether a text becomes an attachment, so that it does not bury what else is in the message box. */
export function isLongText(text: string): boolean {
  return text.length > 4000 || text.split('\n').length > 60;
}

export function pastedText(text: string): Attachment {
  return { id: crypto.randomUUID(), name: '', mediaType: 'text/plain', size: text.length, text };
}
