import { isRecord } from '#shared/json.ts';
import type { MessageContent, WhatsAppLibrary } from '../library/whatsapp-library.ts';

type GetContentType = WhatsAppLibrary['getMessageContentType'];

/** Messages of these types hold the real message. */
export const MESSAGE_WRAPPER_KEYS = [
  'deviceSentMessage',
  'ephemeralMessage',
  'viewOnceMessage',
  'viewOnceMessageV2',
  'viewOnceMessageV2Extension',
  'documentWithCaptionMessage',
  'editedMessage',
] as const;

const maxWrappers = 5;

/** Returns the message inside, and how it is wrapped. */
export function getWrappedMessage(
  message: MessageContent,
  getContentType: GetContentType,
): { key: string; message: MessageContent } | undefined {
  for (const key of MESSAGE_WRAPPER_KEYS) {
    const inner = innerMessage(message[key]);
    if (inner) return { key, message: inner };
  }
  const type = getContentType(message);
  const inner = type === undefined ? undefined : innerMessage(message[type]);
  const innerType = inner && getContentType(inner);
  return innerType && innerType !== type ? { key: `${type}.message`, message: inner } : undefined;
}

/** Returns the message without its wrappers. */
export function unwrapMessage(
  message: MessageContent,
  getContentType: GetContentType,
): MessageContent {
  let current = message;
  for (let depth = 0; depth < maxWrappers; depth += 1) {
    const wrapped = getWrappedMessage(current, getContentType);
    if (!wrapped) break;
    current = wrapped.message;
  }
  return current;
}

/** Returns what the user wrote, or a description of what else the message holds. Can be empty. */
export function extractMessageText(message: MessageContent): string {
  const texts = [
    message.conversation,
    field(message.extendedTextMessage, 'text'),
    ...['imageMessage', 'videoMessage', 'documentMessage'].map((type) =>
      field(message[type], 'caption'),
    ),
  ];
  return (
    firstText(...texts) ||
    extractContactText(message) ||
    extractLocationText(message) ||
    extractInteractiveText(message) ||
    ''
  );
}

export function extractContactText(message: MessageContent): string {
  const { contactMessage, contactsArrayMessage } = message;
  if (isRecord(contactMessage)) {
    const name = extractContactName(contactMessage);
    return name ? `Contact: ${name}` : 'Contact';
  }
  const contacts = field(contactsArrayMessage, 'contacts');
  if (!Array.isArray(contacts) || contacts.length === 0) return '';
  const names = contacts.map(extractContactName).filter(Boolean);
  if (names.length > 0) return `Contacts: ${names.join(', ')}`;
  return contacts.length === 1 ? 'Contact' : `${contacts.length} contacts`;
}

export function extractLocationText(message: MessageContent): string {
  const location = message.locationMessage ?? message.liveLocationMessage;
  if (!isRecord(location)) return '';
  const { name, address, comment, caption, degreesLatitude, degreesLongitude } = location;
  const label = [name, address, comment || caption].filter(Boolean).join(' · ');
  const hasCoordinates = [degreesLatitude, degreesLongitude].every(Number.isFinite);
  const coordinates = hasCoordinates
    ? `${degreesLatitude as number}, ${degreesLongitude as number}`
    : '';
  if (label && coordinates) return `Location: ${label} (${coordinates})`;
  return label || coordinates ? `Location: ${label || coordinates}` : 'Location';
}

/** Returns the answer that the user chose, or the text of a message with buttons. */
export function extractInteractiveText(message: MessageContent): string | undefined {
  const {
    buttonsResponseMessage: button,
    listResponseMessage: list,
    templateButtonReplyMessage: template,
    interactiveResponseMessage: interactive,
    buttonsMessage,
    listMessage,
  } = message;
  return firstText(
    field(button, 'selectedDisplayText'),
    field(button, 'selectedButtonId'),
    field(list, 'title'),
    field(field(list, 'singleSelectReply'), 'selectedRowId'),
    field(template, 'selectedDisplayText'),
    field(template, 'selectedId'),
    field(field(interactive, 'nativeFlowResponseMessage'), 'name'),
    field(buttonsMessage, 'contentText'),
    field(listMessage, 'description'),
  );
}

function extractContactName(contact: unknown): string {
  const vcard = field(contact, 'vcard');
  const [, fullName] =
    /^FN[^:\r\n\u2028\u2029]*:(.+)$/m.exec(typeof vcard === 'string' ? vcard : '') ?? [];
  return firstText(field(contact, 'displayName'), fullName?.trim()) ?? '';
}

function innerMessage(value: unknown): MessageContent | undefined {
  const message = field(value, 'message');
  return isRecord(message) ? message : undefined;
}

function field(value: unknown, name: string): unknown {
  return isRecord(value) ? value[name] : undefined;
}

function firstText(...values: unknown[]): string | undefined {
  return values.find((value): value is string => typeof value === 'string' && value !== '');
}
