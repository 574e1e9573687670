/** Says which reference of which message an attached file is bound to. */
interface LocalFileAttachmentPath {
  subChatId: string;
  messageId: string;
  partIndex: number;
  referenceIndex: number;
  sourceId: string;
}

export const attachmentPathPrefix = 'session-attachments/';

const maxLength = 1500;
const maxIndex = 100_000;
const pathPattern =
  /^session-attachments\/([\w-]+)\/([\w-]+)\/(\d{1,6})\/(\d{1,6})\/([\da-f]{64})$/;

export function buildLocalFileAttachmentPath(fields: LocalFileAttachmentPath): string {
  const { subChatId, messageId, partIndex, referenceIndex, sourceId } = fields;
  const indexes = [partIndex, referenceIndex];
  if (!/^[\da-f]{64}$/.test(sourceId)) throw new Error('Invalid attachment source');
  if (!indexes.every((index) => Number.isSafeInteger(index) && index >= 0 && index <= maxIndex)) {
    throw new Error('Invalid attachment position');
  }
  const ids = [subChatId, messageId].map((id) => Buffer.from(id).toString('base64url'));
  return attachmentPathPrefix + [...ids, ...indexes, sourceId].join('/');
}

/** Returns undefined for anything but a path exactly as it is built. */
export function parseLocalFileAttachmentPath(value: unknown): LocalFileAttachmentPath | undefined {
  const match = typeof value === 'string' && value.length <= maxLength && pathPattern.exec(value);
  if (!match) return undefined;
  const fields = {
    subChatId: Buffer.from(match[1]!, 'base64url').toString(),
    messageId: Buffer.from(match[2]!, 'base64url').toString(),
    partIndex: Number(match[3]),
    referenceIndex: Number(match[4]),
    sourceId: match[5]!,
  };
  if (Math.max(fields.partIndex, fields.referenceIndex) > maxIndex) return undefined;
  return buildLocalFileAttachmentPath(fields) === value ? fields : undefined;
}
