import type { Attachment, Message, Recipient } from '@microsoft/microsoft-graph-types';
import { field, formatSize, lines } from '../tools/text.ts';
import { formatTime } from '../tools/time.ts';

export const listFields =
  'id,subject,from,toRecipients,receivedDateTime,isRead,isDraft,hasAttachments,flag,importance,bodyPreview';
export const headerFields =
  'id,conversationId,subject,from,toRecipients,ccRecipients,bccRecipients,replyTo,receivedDateTime,isDraft,hasAttachments';
/** Answers bodies as plain text. */
export const textBodies = 'outlook.body-content-type="text"';

export function formatRecipient(recipient: Recipient | null | undefined): string {
  const { name, address } = recipient?.emailAddress ?? {};
  if (!address) return name ?? '';
  return name && name !== address ? `${name} <${address}>` : address;
}

export function formatRecipients(recipients: Recipient[] | null | undefined): string {
  return (recipients ?? []).map(formatRecipient).join(', ');
}

/** Formats a message for a list. */
export function formatMessage(message: Message): string {
  const marks = [
    message.isDraft && 'draft',
    message.isRead === false && !message.isDraft && 'unread',
    message.flag?.flagStatus === 'flagged' && 'flagged',
    message.importance === 'high' && 'important',
    message.hasAttachments && 'attachments',
  ].filter(Boolean);
  const preview = message.bodyPreview?.replaceAll(/\s+/g, ' ').trim().slice(0, 160);
  const people = message.isDraft
    ? `to ${formatRecipients(message.toRecipients) || 'nobody yet'}`
    : message.from && `from ${formatRecipient(message.from)}`;
  return lines(
    `${message.subject || '(no subject)'}${marks.length > 0 ? ` [${marks.join(', ')}]` : ''}`,
    [formatTime(message.receivedDateTime), people].filter(Boolean).join(' '),
    preview,
    field('id', message.id),
  );
}

export function formatHeader(message: Message): string {
  return lines(
    field('Subject', message.subject || '(no subject)'),
    field('From', formatRecipient(message.from)),
    field('To', formatRecipients(message.toRecipients)),
    field('Cc', formatRecipients(message.ccRecipients)),
    field('Bcc', formatRecipients(message.bccRecipients)),
    field('Date', formatTime(message.receivedDateTime)),
    message.isDraft && 'This is a draft.',
  );
}

export function formatAttachment({ name, size, id, isInline }: Attachment): string {
  const details = [formatSize(size), isInline && 'inline'].filter(Boolean).join(', ');
  return `- ${name} (${details}) id: ${id}`;
}
