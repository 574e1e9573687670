import type { gmail_v1 as Gmail } from '@googleapis/gmail';
import { mapWithConcurrency } from '#shared/async/map-with-concurrency.ts';
import { errorMessage } from '#shared/errors.ts';
import { assertSuccess } from '../error-text.ts';
import { clamp, type GoogleApi, toReply, withQuery } from '../google-api.ts';
import { compactHtml } from './compact-html.ts';
import {
  buildMessageLink,
  inlinePrefix,
  listAttachments,
  htmlToReadableText,
  readBodyText,
  readDistinctBodies,
  readHeaders,
  readInlineAttachment,
} from './message.ts';

const concurrentReads = 5;
const maxBatchMessages = 20;
const maxBatchThreads = 10;
const maxThreadBodyLength = 2000;
/** Newsletters can be larger than what an agent can read at once. */
const maxBodyLength = 20_000;
/** What a reply can hold of several messages, and what each takes besides its text. */
const maxTotalLength = 90_000;
const headerLength = 500;

interface SearchOptions {
  query?: string;
  labelIds?: string[];
  maxResults?: number;
  pageToken?: string;
}

/** Lists the messages that match, newest first. */
export async function searchGmail(google: GoogleApi, options: SearchOptions): Promise<string> {
  const { query, labelIds, maxResults = 20, pageToken } = options;
  const url = withQuery(`${google.endpoints.gmail}/messages`, {
    q: query,
    labelIds,
    maxResults: clamp(maxResults, 1, 50),
    pageToken,
  });
  const page = await google.json<Gmail.Schema$ListMessagesResponse>(url, 'Gmail search error');
  const ids = (page.messages ?? []).flatMap(({ id }) => id ?? []);
  const found = await mapWithConcurrency(ids, concurrentReads, (id) =>
    fetchMessageMetadata(google, id),
  );
  const messages = found
    .filter((message) => message !== undefined)
    .map((message) => {
      const { date, from, to, subject, isDraft } = readHeaders(message);
      const isUnread = message.labelIds?.includes('UNREAD') || undefined;
      return {
        id: message.id,
        threadId: message.threadId,
        date,
        from,
        to,
        subject,
        isDraft,
        isUnread,
        snippet: message.snippet,
      };
    });
  const threadIds = Array.from(new Set(messages.map(({ threadId }) => threadId ?? '')));
  const unanswered = await mapWithConcurrency(threadIds, concurrentReads, (threadId) =>
    findUnanswered(google, threadId),
  );
  return toReply({
    count: messages.length,
    messages: messages.map((message) => ({
      ...message,
      isUnanswered: unanswered.includes(message.id) || undefined,
    })),
    nextPageToken: page.nextPageToken,
  });
}

/**
 * Returns the id of the last message in the thread if somebody else has written it. A draft answers nobody, and bulk mail
 * expects no answer.
 */
async function findUnanswered(
  google: GoogleApi,
  threadId: string,
): Promise<string | null | undefined> {
  const metadataHeaders = ['List-Unsubscribe', 'Precedence', 'Auto-Submitted'];
  const url = withQuery(`${google.endpoints.gmail}/threads/${encodeURIComponent(threadId)}`, {
    format: 'metadata',
    metadataHeaders,
  });
  const response = await google.send(url);
  if (!response.ok) return undefined;
  const { messages = [] } = (await response.json()) as Gmail.Schema$Thread;
  const last = messages.findLast(({ labelIds }) => !labelIds?.includes('DRAFT'));
  const isOwn = last?.labelIds?.includes('SENT');
  const isBulk = (last?.payload?.headers ?? []).length > 0;
  return isOwn || isBulk ? undefined : last?.id;
}

/** Reads a message without its body. Returns undefined if it has gone since it was listed. */
export async function fetchMessageMetadata(
  google: GoogleApi,
  id: string,
): Promise<Gmail.Schema$Message | undefined> {
  const metadataHeaders = ['Date', 'From', 'To', 'Cc', 'Subject'];
  const url = withQuery(messageUrl(google, id), { format: 'metadata', metadataHeaders });
  const response = await google.send(url);
  if (response.status === 404) return undefined;
  await assertSuccess(response, 'Gmail get message error');
  return (await response.json()) as Gmail.Schema$Message;
}

export async function fetchMessage(google: GoogleApi, id: string): Promise<Gmail.Schema$Message> {
  return google.json(`${messageUrl(google, id)}?format=full`, 'Gmail get message error');
}

/** A long body is returned in pieces, of which `offset` is the start. */
export async function getGmailMessage(
  google: GoogleApi,
  { messageId, offset = 0 }: { messageId: string; offset?: number },
): Promise<string> {
  const message = await fetchMessage(google, messageId);
  const { id, threadId, labelIds, snippet } = message;
  const { plain, html } = await readDistinctBodies(message);
  return toReply({
    id,
    threadId,
    labelIds,
    ...readHeaders(message),
    snippet,
    body: { plain: cut(plain, offset), html: cut(compactHtml(html), offset) },
    attachments: listAttachments(message),
    link: buildMessageLink(id),
  });
}

export async function listGmailAttachments(
  google: GoogleApi,
  { messageId }: { messageId: string },
): Promise<string> {
  const attachments = listAttachments(await fetchMessage(google, messageId));
  return toReply({ messageId, count: attachments.length, attachments });
}

export async function getGmailThread(
  google: GoogleApi,
  { threadId }: { threadId: string },
): Promise<string> {
  const url = threadUrl(google, threadId);
  const thread = await google.json<Gmail.Schema$Thread>(url, 'Gmail get thread error');
  const found = thread.messages ?? [];
  const length = shareLength(found.length);
  const messages = found.map(async (message) => ({
    id: message.id,
    labelIds: message.labelIds,
    ...readHeaders(message),
    body: cut(await readBodyText(message), 0, length),
  }));
  return toReply({ threadId, messageCount: found.length, messages: await Promise.all(messages) });
}

/** Reads up to 20 messages. One that cannot be read has an `error`. */
export async function getGmailMessagesBatch(
  google: GoogleApi,
  { messageIds }: { messageIds: string[] },
): Promise<string> {
  const ids = messageIds.slice(0, maxBatchMessages);
  const length = shareLength(ids.length);
  const messages = await mapWithConcurrency(ids, concurrentReads, async (id) => {
    try {
      const response = await google.send(`${messageUrl(google, id)}?format=full`);
      if (!response.ok) return { id, error: `HTTP ${response.status}` };
      const message = (await response.json()) as Gmail.Schema$Message;
      const { threadId, labelIds } = message;
      const { date, from, replyTo, to, subject, isDraft } = readHeaders(message);
      const body = cut(await readBodyText(message), 0, length);
      const link = buildMessageLink(message.id);
      return { id, threadId, labelIds, isDraft, date, from, replyTo, to, subject, body, link };
    } catch (error) {
      const details = { id, error: errorMessage(error) };
      google.log.warn('Gmail batch message request skipped', details);
      return details;
    }
  });
  return toReply({ count: messages.length, messages });
}

/** Reads the beginnings of the messages in up to 10 threads. */
export async function readGmailThreads(
  google: GoogleApi,
  { thread_ids }: { thread_ids: string[] },
): Promise<string> {
  const threads: object[] = [];
  for (const threadId of thread_ids.slice(0, maxBatchThreads)) {
    const response = await google.send(threadUrl(google, threadId));
    if (!response.ok) {
      threads.push({ threadId, messages: [{ error: `HTTP ${response.status}` }] });
      continue;
    }
    const thread = (await response.json()) as Gmail.Schema$Thread;
    const messages = (thread.messages ?? []).map(async (message) => {
      const { date, from, to, subject, isDraft } = readHeaders(message);
      const { plain, html } = await readDistinctBodies(message);
      const body = plain.slice(0, maxThreadBodyLength);
      // Many companies write their mail only in HTML.
      const htmlText = html
        ? (await htmlToReadableText(html)).slice(0, maxThreadBodyLength) || undefined
        : undefined;
      const link = buildMessageLink(message.id);
      return { id: message.id, isDraft, date, from, to, subject, body, htmlText, link };
    });
    threads.push({ threadId, messages: await Promise.all(messages) });
  }
  return toReply({ threads, count: threads.length });
}

export async function downloadGmailAttachment(
  google: GoogleApi,
  { message_id, attachment_id }: { message_id: string; attachment_id: string },
): Promise<string> {
  const { content, size } = await fetchAttachment(google, message_id, attachment_id);
  const known = await describeAttachment(google, message_id, attachment_id, size);
  const saved = await saveAttachment(google, { ...known, content, size });
  return toReply({ message_id, attachment_id, ...saved });
}

/** Saves every attachment, so that nobody has to copy the ids, which are very long. */
export async function downloadAllGmailAttachments(
  google: GoogleApi,
  messageId: string,
): Promise<string> {
  const known = listAttachments(await fetchMessage(google, messageId));
  if (known.length === 0) throw new Error('The message has no attachments');
  const attachments: object[] = [];
  for (const { attachmentId, filename, mimeType } of known) {
    const { content, size } = await fetchAttachment(google, messageId, attachmentId);
    attachments.push(await saveAttachment(google, { filename, mimeType, content, size }));
  }
  return toReply({ message_id: messageId, attachments });
}

async function saveAttachment(
  google: GoogleApi,
  attachment: { filename: string; mimeType: string; content: Buffer; size: number },
): Promise<object> {
  const { filename, mimeType, content, size } = attachment;
  const download = { prefix: 'gmail-attachment', filename, content };
  const saved = await google.downloads.saveGoogleDownload(download);
  return {
    filename,
    mime_type: mimeType,
    size,
    file_path: saved.filePath,
    temp_file_path: saved.tempFilePath,
    copied_to_downloads: saved.copiedToDownloads,
  };
}

export async function fetchAttachment(
  google: GoogleApi,
  messageId: string,
  attachmentId: string,
): Promise<{ content: Buffer; size: number }> {
  if (attachmentId.startsWith(inlinePrefix)) {
    const inline = readInlineAttachment(await fetchMessage(google, messageId), attachmentId);
    if (!inline) throw new Error(`The message has no attachment ${attachmentId}`);
    return { content: inline, size: inline.length };
  }
  const url = `${messageUrl(google, messageId)}/attachments/${encodeURIComponent(attachmentId)}`;
  const { data, size } = await google.json<Gmail.Schema$MessagePartBody>(
    url,
    'Gmail attachment error',
    { isTransfer: true },
  );
  const content = Buffer.from(data ?? '', 'base64url');
  return { content, size: size ?? content.length };
}

/** The content is worth saving even if its name cannot be read. */
async function describeAttachment(
  google: GoogleApi,
  messageId: string,
  attachmentId: string,
  size: number,
): Promise<{ filename: string; mimeType: string }> {
  const message = await fetchMessage(google, messageId).catch(() => undefined);
  const known = message ? listAttachments(message) : [];
  return (
    known.find((attachment) => attachment.attachmentId === attachmentId) ??
    // Gmail issues new ids each time a message is read.
    known.find((attachment) => attachment.size === size) ?? {
      filename: 'attachment',
      mimeType: 'application/octet-stream',
    }
  );
}

function messageUrl(google: GoogleApi, id: string): string {
  return `${google.endpoints.gmail}/messages/${encodeURIComponent(id)}`;
}

function threadUrl(google: GoogleApi, id: string): string {
  return `${google.endpoints.gmail}/threads/${encodeURIComponent(id)}?format=full`;
}

/** Returns how much of each message fits, so that the newest one, which comes last, is never missing. */
function shareLength(count: number): number {
  return clamp(maxTotalLength / Math.max(count, 1) - headerLength, 200, maxBodyLength);
}

function cut(text: string, offset = 0, length = maxBodyLength): string {
  const end = offset + length;
  const piece = text.slice(offset, end);
  return end < text.length ? `${piece}\n[Cut at character ${end} of ${text.length}]` : piece;
}
