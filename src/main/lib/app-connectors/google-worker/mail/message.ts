import type { gmail_v1 as Gmail } from '@googleapis/gmail';
import { escapeHtml } from '#shared/escape-html.ts';
import { htmlToText } from '#platform/reader-process/html-text.ts';
import { compactHtml } from './compact-html.ts';
import { decodeAddresses, decodeHeaderText, decodeText } from './header-text.ts';

type Part = Gmail.Schema$MessagePart;

export interface MessageHeaders {
  date: string;
  from: string;
  to: string;
  cc: string;
  subject: string;
  /** Where the sender wants answers, if not at their own address. */
  replyTo?: string;
  /** True for a mail that the user has not sent yet. It stands in its thread like an answer. */
  isDraft?: true;
}

export interface MessageBodies {
  plain: string;
  html: string;
}

interface AttachmentInfo {
  attachmentId: string;
  filename: string;
  mimeType: string;
  size?: number;
  /** By this id, the HTML body shows a picture. */
  contentId?: string;
}

/** Starts the ids of attachments that have none at Google. */
export const inlinePrefix = 'part:';

const pieceLength = 8;
const maxComparedLength = 50_000;
const minSharedPart = 0.8;

const addressHeaders = new Set(['from', 'to', 'cc', 'bcc', 'reply-to']);

export function readHeader(message: Gmail.Schema$Message, name: string): string {
  return findHeader(message.payload ?? {}, name);
}

export function readHeaders(message: Gmail.Schema$Message): MessageHeaders {
  const { internalDate, labelIds } = message;
  const receivedAt = internalDate ? new Date(Number(internalDate)).toISOString() : '';
  return {
    date: readHeader(message, 'Date') || receivedAt,
    from: readHeader(message, 'From'),
    to: readHeader(message, 'To'),
    cc: readHeader(message, 'Cc'),
    subject: readHeader(message, 'Subject'),
    replyTo: readHeader(message, 'Reply-To') || undefined,
    isDraft: labelIds?.includes('DRAFT') || undefined,
  };
}

/** Returns the whole text in both forms. One that the sender has not written stays empty. */
export function readBodies({ payload }: Gmail.Schema$Message): MessageBodies {
  const plain = listTexts(payload, false);
  const html = listTexts(payload, true);
  return {
    plain: plain.some(({ isHtml }) => isHtml) ? '' : plain.map(({ text }) => text).join('\n'),
    html: html.some(({ isHtml }) => isHtml)
      ? html.map(({ text, isHtml }) => (isHtml ? text : `<pre>${escapeHtml(text)}</pre>`)).join('')
      : '',
  };
}

/**
 * Returns the plain body, and the HTML body only if that says something else. In automatic mail, the plain form is often
 * just a notice that the mail cannot be shown.
 */
export async function readDistinctBodies(message: Gmail.Schema$Message): Promise<MessageBodies> {
  const { plain, html } = readBodies(message);
  const isRepetition = plain && html && repeats(await htmlToReadableText(html), plain);
  return { plain, html: isRepetition ? '' : html };
}

/** Returns the text for the agent, with the structure of a mail that is written in HTML. */
export async function readBodyText(message: Gmail.Schema$Message): Promise<string> {
  const { plain, html } = await readDistinctBodies(message);
  return [plain, compactHtml(html)].filter(Boolean).join('\n\n');
}

/** Returns the text as a person reads it. */
export async function readPlainText(message: Gmail.Schema$Message): Promise<string> {
  const { plain, html } = await readDistinctBodies(message);
  return [plain, html && (await htmlToReadableText(html))].filter(Boolean).join('\n\n');
}

/** Returns the text of an HTML body as a person reads it. */
export function htmlToReadableText(html: string): Promise<string> {
  return htmlToText(html, 'https://mail.google.com/');
}

/** Whether most of the text is in the other one too. Line breaks, marks and addresses differ between the forms. */
function repeats(text: string, other: string): boolean {
  const known = new Set(listPieces(other));
  const pieces = listPieces(text);
  const found = pieces.filter((piece) => known.has(piece)).length;
  return found >= pieces.length * minSharedPart;
}

function listPieces(text: string): string[] {
  const letters = text
    .replaceAll(/https?:\/\/\S+/g, '')
    .replaceAll(/[^\p{L}\p{N}]+/gu, '')
    .slice(0, maxComparedLength);
  const count = Math.max(letters.length - pieceLength + 1, Math.min(letters.length, 1));
  return Array.from({ length: count }, (_, start) => letters.slice(start, start + pieceLength));
}

export function listAttachments({ payload }: Gmail.Schema$Message): AttachmentInfo[] {
  return Array.from(walkParts(payload)).flatMap((part) => {
    const { partId, filename, mimeType, body } = part;
    const { attachmentId, size } = body ?? {};
    if (!attachmentId && !filename) return [];
    return {
      attachmentId: attachmentId ?? inlinePrefix + partId,
      filename: decodeHeaderText(filename || 'attachment'),
      mimeType: mimeType ?? 'application/octet-stream',
      size: size ?? undefined,
      contentId: /^<[^<>\s]{1,200}>$/.exec(findHeader(part, 'Content-ID'))?.[0],
    };
  });
}

/** Returns the content of a small attachment, which the message itself contains. */
export function readInlineAttachment(
  { payload }: Gmail.Schema$Message,
  attachmentId: string,
): Buffer | undefined {
  const parts = Array.from(walkParts(payload));
  const part = parts.find(({ partId }) => inlinePrefix + partId === attachmentId);
  return part && Buffer.from(part.body?.data ?? '', 'base64url');
}

/** Returns the message's address in Gmail's web pages. */
export function buildMessageLink(id: string | null | undefined): string {
  return `https://mail.google.com/mail/u/0/#all/${encodeURIComponent(id ?? '')}`;
}

function findHeader({ headers }: Part, name: string): string {
  const wanted = name.toLowerCase();
  const found = headers?.find((header) => header.name?.toLowerCase() === wanted);
  const decode = addressHeaders.has(wanted) ? decodeAddresses : decodeHeaderText;
  // A long header can have several lines.
  return decode((found?.value ?? '').replaceAll(/\r?\n(?=[ \t])/g, ''));
}

/** Lists the texts that a mail program shows below each other, such as those before and after a picture. */
function listTexts(
  part: Part | undefined,
  prefersHtml: boolean,
): { text: string; isHtml: boolean }[] {
  const { mimeType, filename, parts = [] } = part ?? {};
  // The text of an attached message belongs to somebody else.
  if (!part || filename || mimeType?.startsWith('message/')) return [];
  const isHtml = mimeType === 'text/html';
  if (isHtml || mimeType === 'text/plain') {
    const text = decodeBody(part);
    return text.trim() ? [{ text, isHtml }] : [];
  }
  const texts = parts.map((child) => listTexts(child, prefersHtml)).filter(({ length }) => length);
  if (mimeType !== 'multipart/alternative') return texts.flat();
  const preferred = texts.find((found) => found.some((text) => text.isHtml) === prefersHtml);
  return preferred ?? texts[0] ?? [];
}

function* walkParts(part: Part | undefined): Generator<Part> {
  if (!part) return;
  yield part;
  for (const child of part.parts ?? []) yield* walkParts(child);
}

/** Gmail converts most bodies to UTF-8 but leaves the original character set in the part's header. */
function decodeBody(part: Part): string {
  const bytes = Buffer.from(part.body?.data ?? '', 'base64url');
  try {
    // Japanese mail may consist of ASCII characters with escape codes between them.
    const charset = bytes.includes(0x1b) ? 'iso-2022-jp' : 'utf-8';
    return new TextDecoder(charset, { fatal: true }).decode(bytes);
  } catch {
    const type = findHeader(part, 'Content-Type');
    const [, charset = 'utf-8'] = /charset="?([^";\s]+)/i.exec(type) ?? [];
    return decodeText(bytes, charset) ?? bytes.toString();
  }
}
