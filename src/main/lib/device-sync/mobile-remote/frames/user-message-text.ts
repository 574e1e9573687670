import { sha256Hex } from '#main/lib/system/digest.ts';
import type { PromptBlock } from '#shared/cloud-sessions/protocol.ts';
import { fileNameOf } from '#shared/files/file-name.ts';
import { decodeBrowserTabLabel, encodeBrowserTabLabel } from '#shared/messages/browser-tabs.ts';
import {
  decodeImageAttachmentMentionPath,
  decodeLocalImageAttachmentMention,
} from '#shared/messages/image-mentions.ts';
import { findMentionTokens, type MentionToken } from '#shared/messages/mention-tokens.ts';
import type { MessagePart } from '#shared/messages/parts.ts';
import { artifactUri, mediaTypeOf } from './frame-records.ts';
import { truncateForOutbound } from './outbound-text.ts';
import { cleanMessageBody, type ProjectionContext } from './projection-context.ts';

export interface AttachedFile {
  filePath?: string;
  filename?: string;
  mediaType?: string;
  /** The token in the text that stands for the file. */
  mention?: string;
}

/** Returns the files and pictures that are attached to a message. */
export function attachedFiles(parts: readonly MessagePart[]): AttachedFile[] {
  return parts.flatMap((part) =>
    part.type === 'data-file' || part.type === 'data-image' ? part.data : [],
  );
}

const safeId = /^[\w.-]+$/;
/** These tokens name what the user has chosen, and hold no paths. */
const publicKinds = new Set<MentionToken['kind']>(['skill', 'mcp-server', 'plugin', 'tool']);

/** Returns what the user has written as text and references to files, in the order of the text. */
export function projectUserMessageText(
  text: string,
  context: ProjectionContext,
  images: readonly AttachedFile[] = [],
  files: readonly AttachedFile[] = [],
): PromptBlock[] {
  const blocks: PromptBlock[] = [];
  const seenFiles = new Set<string>();
  let position = 0;
  const addText = (end: number): void => {
    if (end === position) return;
    const part = cleanUserMessageText(text.slice(position, end), context);
    blocks.push({ type: 'text', text: truncateForOutbound(part) });
  };
  for (const token of findMentionTokens(text)) {
    const isFile = token.kind === 'file';
    const attachment = isFile
      ? findFile(text.slice(token.start, token.end), token.body, files)
      : findImage(token, images);
    const block = attachment && referenceBlock(attachment, context);
    if (!block) continue;
    addText(token.start);
    position = token.end;
    if (isFile && seenFiles.has(block.uri)) continue;
    if (isFile) seenFiles.add(block.uri);
    blocks.push(block);
  }
  addText(text.length);
  return blocks;
}

function findFile(
  mention: string,
  body: string,
  files: readonly AttachedFile[],
): AttachedFile | undefined {
  const [, filePath] = /^(?:local|external):(.+)$/s.exec(body) ?? [];
  if (filePath === undefined) return undefined;
  return (
    files.find((file) => file.mention === mention || file.filePath === filePath) ?? { filePath }
  );
}

function findImage(
  { kind, body }: MentionToken,
  images: readonly AttachedFile[],
): AttachedFile | undefined {
  const filePath = kind === 'image' ? decodeImageAttachmentMentionPath(body) : undefined;
  if (!filePath) return undefined;
  const { ordinal } = decodeLocalImageAttachmentMention(body) ?? {};
  const image =
    ordinal === undefined
      ? images.find((candidate) => candidate.filePath === filePath)
      : images[ordinal];
  return image?.filePath === filePath ? image : { filePath };
}

/** Names the file. Only one in the workspace can be asked for; the URI of any other says nothing but that it is the same. */
export function referenceBlock(
  { filePath, filename, mediaType }: AttachedFile,
  context: ProjectionContext,
): (PromptBlock & { uri: string }) | undefined {
  if (!filePath) return undefined;
  const path = context.toWorkspaceRelative(filePath);
  const uri =
    path === undefined
      ? `urn:nuvikwork:attachment:${sha256Hex(context.sessionId + filePath).slice(0, 32)}`
      : artifactUri(context, path);
  const name = cleanMessageBody(filename || fileNameOf(filePath), context);
  const mimeType = mediaType ?? mediaTypeOf(filePath);
  return { type: 'resource_link', name, uri, ...(mimeType && { mimeType }) };
}

/** Returns the text without the paths in its mentions. */
export function cleanUserMessageText(text: string, context: ProjectionContext): string {
  let result = '';
  let position = 0;
  for (const token of findMentionTokens(text)) {
    if (publicKinds.has(token.kind)) continue;
    result += text.slice(position, token.start) + cleanMention(token, context);
    position = token.end;
  }
  return cleanMessageBody(result + text.slice(position), context);
}

function cleanMention({ kind, body }: MentionToken, context: ProjectionContext): string {
  const clean = (label: string): string => cleanMessageBody(label, context);
  if (kind === 'folder') {
    const [, path = ''] = /^[^:]*:(.*)$/s.exec(body) ?? [];
    const name = clean(path.split(/[/\\]/).findLast(Boolean) ?? '');
    return name === '' ? '' : `@[folder:external:${name}]`;
  }
  if (kind === 'browser-tab') {
    const [, tab = '', window = '', encoded = ''] = /^([^:]*):([^:]*):(.*)$/s.exec(body) ?? [];
    const label = decodeBrowserTabLabel(encoded, '');
    const title = Buffer.from(clean(label.title)).toString();
    const isKnown =
      safeId.test(tab) && /^\d+$/.test(window) && Number.isSafeInteger(Number(window));
    if (!isKnown) return title;
    return `@[browser-tab:${tab}:${window}:${encodeBrowserTabLabel({ ...label, title })}]`;
  }
  if (kind === 'task') {
    const [, id = '', label = ''] = /^([^:]*):(.*)$/s.exec(body) ?? [];
    return safeId.test(id) ? `@[task:${id}:${clean(label)}]` : clean(label);
  }
  return `${kind}:${body}`;
}
