import type { gmail_v1 as Gmail } from '@googleapis/gmail';
import { mapWithConcurrency } from '#shared/async/map-with-concurrency.ts';
import { escapeHtml } from '#shared/escape-html.ts';
import {
  clamp,
  type GoogleApi,
  type GoogleRequest,
  toCompactReply,
  toReply,
} from '../google-api.ts';
import { continueChange } from '../../worker-kit/unfinished-change.ts';
import { assertSuccess } from '../error-text.ts';
import { readLocalFile } from '../local-file.ts';
import { toMultipartUpload } from '../multipart-upload.ts';
import { listAttachments, readBodies, readHeader, readHeaders, readPlainText } from './message.ts';
import { buildMimeMessage, type MailAttachment, type MailFields } from './mime-message.ts';
import { fetchAttachment, fetchMessage, fetchMessageMetadata } from './read-mail.ts';

/** A mail as the agent writes it. */
export interface MailInput {
  to?: string;
  cc?: string;
  bcc?: string;
  subject?: string;
  body?: string;
  /** Paths of local files. */
  attachments?: string[];
  /** The message that this one answers. */
  replyToMessageId?: string;
}

/** A message, or a draft that contains one, as the API takes it. */
interface Delivery {
  path: string;
  method?: 'POST' | 'PUT';
  /** Wraps the message for the API. */
  wrap?: (message: Gmail.Schema$Message) => object;
  operation: string;
  failure: string;
}

/** Gmail's limit for a message is 25 MB, and the encoding adds a third. */
const maxAttachmentBytes = 18_000_000;
/** Larger messages must be uploaded as files. */
const maxJsonLength = 4_000_000;
const maxReferences = 10;
const concurrentReads = 5;

export async function sendEmail(google: GoogleApi, input: MailInput): Promise<string> {
  const { to } = input;
  if (!to?.trim()) throw new Error("Missing 'to' field for send_email");
  const message = await composeMail(google, input);
  const sent = await deliver<Gmail.Schema$Message>(google, message, {
    path: '/messages/send',
    operation: 'gmail.send_email',
    failure: 'Gmail API error',
  });
  const { id: messageId, threadId } = sent;
  const { subject = '' } = message;
  return toCompactReply({ status: 'sent', to, subject, messageId, threadId });
}

export async function sendDraft(
  google: GoogleApi,
  { draftId }: { draftId?: string },
): Promise<string> {
  if (!draftId) throw new Error("Missing 'draftId' field for send_draft");
  const response = await google.send(`${google.endpoints.gmail}/drafts/send`, {
    method: 'POST',
    json: { id: draftId },
    operation: 'gmail.send_draft',
  });
  await assertSuccess(response, 'Gmail send_draft API error');
  const { id, threadId } = await readAnswer<Gmail.Schema$Message>(response);
  return toCompactReply({ status: 'sent', draftId, messageId: id, threadId });
}

/** Forwards each message in a mail of its own, with its attachments. */
export async function forwardEmails(
  google: GoogleApi,
  input: { messageIds?: string[]; to?: string; cc?: string; body?: string },
): Promise<string> {
  const { messageIds = [], to, cc, body = '' } = input;
  if (!to?.trim()) throw new Error("Missing 'to' field for forward_emails");
  if (messageIds.length === 0) throw new Error("Missing 'messageIds' field for forward_emails");
  // Everything is read first, so that an unknown message does not stop the forwarding half-way.
  const originals: MailFields[] = [];
  for (const id of messageIds) originals.push(await composeForward(google, id, body));
  const forwarded: object[] = [];
  for (const original of originals) {
    const message = { ...original, to, cc };
    const done = `${forwarded.length} of ${originals.length} messages were forwarded`;
    const sent = await continueChange(done, () =>
      deliver<Gmail.Schema$Message>(google, message, {
        path: '/messages/send',
        operation: 'gmail.forward_emails',
        failure: 'Gmail forward error',
      }),
    );
    forwarded.push({ subject: original.subject, messageId: sent.id });
  }
  return toCompactReply({ status: 'forwarded', to, count: forwarded.length, messages: forwarded });
}

export async function createGmailDraft(google: GoogleApi, input: MailInput): Promise<string> {
  const draft = await deliver<Gmail.Schema$Draft>(google, await composeMail(google, input), {
    path: '/drafts',
    wrap: (message) => ({ message }),
    operation: 'gmail.create_draft',
    failure: 'Gmail create draft error',
  });
  const { id: draftId, message } = draft;
  return toCompactReply({ status: 'draft_created', draftId, messageId: message?.id });
}

/** Replaces the text and the recipients of a draft. Its sender, its attachments and its place in a thread stay. */
export async function updateGmailDraft(
  google: GoogleApi,
  { draftId, ...input }: MailInput & { draftId: string },
): Promise<string> {
  const path = `/drafts/${encodeURIComponent(draftId)}`;
  const current = await google.json<Gmail.Schema$Draft>(
    `${google.endpoints.gmail}${path}?format=full`,
    'Gmail update draft error',
  );
  const old = current.message ?? {};
  const composed = await composeMail(google, input);
  const kept = await fetchAttachments(google, old);
  const message = {
    from: readHeader(old, 'From'),
    inReplyTo: readHeader(old, 'In-Reply-To'),
    references: readHeader(old, 'References'),
    bcc: readHeader(old, 'Bcc'),
    threadId: old.threadId ?? undefined,
    ...composed,
    attachments: [...kept, ...(composed.attachments ?? [])],
  };
  await deliver(google, message, {
    path,
    method: 'PUT',
    wrap: (content) => ({ message: content }),
    operation: 'gmail.update_draft',
    failure: 'Gmail update draft error',
  });
  return toCompactReply({ status: 'draft_updated', draftId });
}

export async function listGmailDrafts(
  google: GoogleApi,
  { maxResults = 20 }: { maxResults?: number },
): Promise<string> {
  const url = `${google.endpoints.gmail}/drafts?maxResults=${clamp(maxResults, 1, 100)}`;
  const page = await google.json<Gmail.Schema$ListDraftsResponse>(url, 'Gmail list drafts error');
  const drafts = await mapWithConcurrency(page.drafts ?? [], concurrentReads, async (draft) => {
    // Without them, the agent could not tell one draft from another.
    const message = await fetchMessageMetadata(google, draft.message?.id ?? '');
    const { to, subject } = readHeaders(message ?? {});
    return { ...draft, to, subject };
  });
  return toReply({ count: drafts.length, drafts });
}

export async function deleteGmailDraft(
  google: GoogleApi,
  { draftId }: { draftId: string },
): Promise<string> {
  const url = `${google.endpoints.gmail}/drafts/${encodeURIComponent(draftId)}`;
  await assertSuccess(await google.send(url, { method: 'DELETE' }), 'Gmail delete draft error');
  return toCompactReply({ status: 'draft_deleted', draftId });
}

type ComposedMail = MailFields & { threadId?: string };

async function composeMail(google: GoogleApi, input: MailInput): Promise<ComposedMail> {
  const { attachments = [], replyToMessageId, ...fields } = input;
  const files: MailAttachment[] = [];
  let remaining = maxAttachmentBytes;
  for (const file of attachments) {
    const read = await readLocalFile(file, { argument: 'attachments', maxBytes: remaining });
    remaining -= read.content.length;
    files.push(read);
  }
  const reply = replyToMessageId ? await describeReply(google, replyToMessageId) : undefined;
  return { ...reply, ...fields, ...(files.length > 0 && { attachments: files }) };
}

/** Returns what makes mail programs show the message as an answer. */
async function describeReply(google: GoogleApi, messageId: string): Promise<ComposedMail> {
  const original = await fetchMessage(google, messageId);
  const id = readHeader(original, 'Message-ID');
  const earlier = readHeader(original, 'References').split(/\s+/).filter(Boolean);
  const { subject } = readHeaders(original);
  return {
    threadId: original.threadId ?? undefined,
    subject: /^(?:re|回复|答复)\s*[:：]/i.test(subject) ? subject : `Re: ${subject}`,
    inReplyTo: id,
    references: [...earlier, id].slice(-maxReferences).join(' '),
  };
}

async function composeForward(google: GoogleApi, id: string, note: string): Promise<MailFields> {
  const original = await fetchMessage(google, id);
  const { date, from, to, cc, subject } = readHeaders(original);
  const introduction = [
    ...(note ? [note, ''] : []),
    '---------- Forwarded message ---------',
    `From: ${from}`,
    `Date: ${date}`,
    `Subject: ${subject}`,
    `To: ${to}`,
    ...(cc ? [`Cc: ${cc}`] : []),
    '',
  ];
  const { html } = readBodies(original);
  return {
    subject: /^(?:fwd?|转发)\s*[:：]/i.test(subject) ? subject : `Fwd: ${subject}`,
    body: [...introduction, await readPlainText(original)].join('\n'),
    html:
      html && `<div>${escapeHtml(introduction.join('\n')).replaceAll('\n', '<br>')}</div>${html}`,
    attachments: await fetchAttachments(google, original),
  };
}

async function fetchAttachments(
  google: GoogleApi,
  message: Gmail.Schema$Message,
): Promise<MailAttachment[]> {
  const attachments: MailAttachment[] = [];
  for (const { attachmentId, ...attachment } of listAttachments(message)) {
    const { content } = await fetchAttachment(google, message.id ?? '', attachmentId);
    attachments.push({ ...attachment, content });
  }
  return attachments;
}

async function deliver<Answer>(
  google: GoogleApi,
  { threadId, ...fields }: ComposedMail,
  { path, method = 'POST', wrap = (message) => message, operation, failure }: Delivery,
): Promise<Answer> {
  const raw = buildMimeMessage(fields);
  const { gmail, gmailUpload } = google.endpoints;
  const thread = threadId ? { threadId } : {};
  const isLarge = raw.length > maxJsonLength;
  const request: GoogleRequest = isLarge
    ? toMultipartUpload({
        metadata: wrap(thread),
        mimeType: 'message/rfc822',
        content: Buffer.from(raw, 'base64url'),
      })
    : { json: wrap({ raw, ...thread }) };
  const url = isLarge ? `${gmailUpload}${path}?uploadType=multipart` : gmail + path;
  const response = await google.send(url, { ...request, method, operation });
  await assertSuccess(response, failure);
  return readAnswer(response);
}

/** The change is done, so an answer that cannot be read is no failure. */
async function readAnswer<Answer>(response: Response): Promise<Answer> {
  return (await response.json().catch(() => ({}))) as Answer;
}
