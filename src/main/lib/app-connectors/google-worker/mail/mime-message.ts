import { randomUUID } from 'node:crypto';
import { encodeAddresses, encodeHeaderText } from './header-text.ts';

export interface MailAttachment {
  filename: string;
  mimeType: string;
  content: Uint8Array;
  /** By this id, the HTML body shows a picture. */
  contentId?: string;
}

export interface MailFields {
  /** By default the user's main address. */
  from?: string;
  to?: string;
  cc?: string;
  bcc?: string;
  subject?: string;
  body?: string;
  /** The same text with its layout, for programs that show HTML. */
  html?: string;
  /** The `Message-ID` of the message that this one answers. */
  inReplyTo?: string;
  references?: string;
  attachments?: readonly MailAttachment[];
}

/** A longer line may be cut on its way, so the body is encoded. */
const maxLineLength = 900;

/** Returns the mail as the API takes it. Throws if a header value has more than one line. */
export function buildMimeMessage(fields: MailFields): string {
  return encodeMessage(buildLines(fields));
}

function buildLines(fields: MailFields): string[] {
  const { from, to = '', cc, bcc, subject = '', body = '', inReplyTo, references } = fields;
  const { attachments = [], html } = fields;
  const text = html
    ? toMultipart('alternative', [toTextPart(body), toHtmlPart(html)])
    : toTextPart(body);
  return [
    ...(from ? [header('From', from, encodeAddresses)] : []),
    header('To', to, encodeAddresses),
    ...(cc ? [header('Cc', cc, encodeAddresses)] : []),
    ...(bcc ? [header('Bcc', bcc, encodeAddresses)] : []),
    header('Subject', subject, encodeHeaderText),
    ...(inReplyTo ? [header('In-Reply-To', inReplyTo)] : []),
    ...(references ? [header('References', references)] : []),
    'MIME-Version: 1.0',
    ...(attachments.length > 0
      ? toMultipart('mixed', [text, ...attachments.map(toAttachmentPart)])
      : text),
  ];
}

function header(name: string, value: string, encode = (text: string) => text): string {
  if (/[\r\n]/.test(value)) throw new Error(`The mail header "${name}" must be a single line`);
  return `${name}: ${encode(value)}`;
}

function toTextPart(body: string): string[] {
  const type = 'Content-Type: text/plain; charset=UTF-8';
  const isPlain = /^[\x20-\x7e\t\r\n]*$/.test(body);
  if (isPlain && body.split('\n').every((line) => line.length < maxLineLength)) {
    return [type, '', body];
  }
  return [type, 'Content-Transfer-Encoding: base64', '', toBase64Lines(Buffer.from(body))];
}

function toHtmlPart(html: string): string[] {
  const type = 'Content-Type: text/html; charset=UTF-8';
  return [type, 'Content-Transfer-Encoding: base64', '', toBase64Lines(Buffer.from(html))];
}

function toMultipart(kind: 'mixed' | 'alternative', parts: readonly string[][]): string[] {
  const boundary = randomUUID();
  return [
    `Content-Type: multipart/${kind}; boundary="${boundary}"`,
    '',
    ...parts.flatMap((part) => [`--${boundary}`, ...part]),
    `--${boundary}--`,
  ];
}

function toAttachmentPart({ filename, mimeType, content, contentId }: MailAttachment): string[] {
  const safeName = filename.replaceAll(/["\\\p{Cc}]/gu, '_');
  const fullName = encodeURIComponent(safeName).replaceAll(/['()*!]/g, (character) => {
    return `%${character.codePointAt(0)!.toString(16)}`;
  });
  // An attached mail may not be encoded under its own type, and programs then show it empty.
  const isMail = mimeType.startsWith('message/');
  const type = isMail ? 'application/octet-stream' : mimeType.replaceAll(/[^\w./+-]/g, '');
  return [
    // Older programs read the name from the type.
    `Content-Type: ${type}; name="${encodeHeaderText(safeName)}"`,
    `Content-Disposition: attachment; filename*=UTF-8''${fullName}`,
    ...(contentId ? [header('Content-ID', contentId)] : []),
    'Content-Transfer-Encoding: base64',
    '',
    toBase64Lines(content),
  ];
}

function toBase64Lines(content: Uint8Array): string {
  return Buffer.from(content)
    .toString('base64')
    .replaceAll(/(.{76})(?=.)/g, '$1\r\n');
}

function encodeMessage(lines: string[]): string {
  return Buffer.from(lines.join('\r\n')).toString('base64url');
}
