import type { ItemBody, Message, Recipient } from '@microsoft/microsoft-graph-types';
import * as z from 'zod';
import { escapeHtml } from '#shared/escape-html.ts';
import type { GraphClient } from '../graph/graph-client.ts';
import { graphPath } from '../graph/graph-path.ts';
import { textToHtml } from '../tools/text.ts';
import { attachFiles, attachmentsInput, checkAttachments } from './attachments.ts';

const addresses = z.array(z.email());

export const messageInput = {
  to: addresses.min(1),
  cc: addresses.optional(),
  bcc: addresses.optional(),
  subject: z.string(),
  body: z.string(),
  is_html: z.boolean().default(false).describe('The body is HTML rather than plain text'),
  attachments: attachmentsInput,
};

export const replyInput = {
  message_id: z.string(),
  body: z.string().describe('Your text; the quoted e-mail follows it'),
  reply_all: z.boolean().default(false),
  subject: z.string().optional().describe('Replaces the usual subject'),
  is_html: messageInput.is_html,
  attachments: attachmentsInput,
};

export const forwardInput = {
  message_id: z.string(),
  to: addresses.min(1),
  cc: addresses.optional(),
  body: z.string().default('').describe('Your text above the forwarded e-mail'),
  is_html: messageInput.is_html,
  attachments: attachmentsInput.describe('More files to attach; those of the e-mail stay'),
};

export interface MessageValues {
  to?: string[];
  cc?: string[];
  bcc?: string[];
  subject?: string;
  body?: string;
  is_html?: boolean;
}

export function toRecipients(list: readonly string[]): Recipient[] {
  return list.map((address) => ({ emailAddress: { address } }));
}

/** Returns only the properties that have a value, so that a change leaves the others alone. */
export function toMessage({ to, cc, bcc, subject, body, is_html: isHtml }: MessageValues): Message {
  return {
    ...(to && { toRecipients: toRecipients(to) }),
    ...(cc && { ccRecipients: toRecipients(cc) }),
    ...(bcc && { bccRecipients: toRecipients(bcc) }),
    ...(subject !== undefined && { subject }),
    ...(body !== undefined && {
      body: { contentType: isHtml ? 'html' : 'text', content: body } as const,
    }),
  };
}

export interface Draft {
  id: string;
  /** Its path. */
  path: string;
}

/** Creates a draft with its attachments. Leaves none behind if that fails. */
export async function createDraft(
  graph: GraphClient,
  root: string,
  create: () => Promise<Message>,
  { attachments, change }: { attachments?: string[]; change?: (draft: Message) => Message } = {},
): Promise<Draft> {
  await checkAttachments(attachments);
  const message = await create();
  const id = message.id ?? '';
  const path = root + graphPath`/messages/${id}`;
  try {
    if (change) await graph.patch(path, change(message));
    await attachFiles(graph, path, attachments);
  } catch (error) {
    await graph
      .forCleanUp()
      .delete(path)
      .catch(() => {});
    throw error;
  }
  return { id, path };
}

export function draftMessage(
  graph: GraphClient,
  root: string,
  { attachments, ...values }: MessageValues & { attachments?: string[] },
): Promise<Draft> {
  const create = (): Promise<Message> => graph.post(`${root}/messages`, toMessage(values));
  return createDraft(graph, root, create, { attachments });
}

export function draftReply(
  graph: GraphClient,
  root: string,
  input: z.output<z.ZodObject<typeof replyInput>>,
): Promise<Draft> {
  const { message_id: id, reply_all: isForAll, subject, attachments } = input;
  const action = isForAll ? 'createReplyAll' : 'createReply';
  return createDraft(
    graph,
    root,
    () => graph.post(`${root + graphPath`/messages/${id}`}/${action}`),
    {
      attachments,
      change: ({ body }) => ({ ...toMessage({ subject }), body: putAbove(body, input) }),
    },
  );
}

export function draftForward(
  graph: GraphClient,
  root: string,
  input: z.output<z.ZodObject<typeof forwardInput>>,
): Promise<Draft> {
  const { message_id: id, to, cc, attachments } = input;
  const create = (): Promise<Message> =>
    graph.post(root + graphPath`/messages/${id}/createForward`);
  return createDraft(graph, root, create, {
    attachments,
    change: ({ body }) => ({ ...toMessage({ to, cc }), body: putAbove(body, input) }),
  });
}

/** Puts the user's text above the quoted e-mail. The service's own way to do so loses line breaks. */
function putAbove(
  quoted: ItemBody | null | undefined,
  { body, is_html: isHtml }: { body: string; is_html: boolean },
): ItemBody {
  const content = quoted?.content ?? '';
  const html = `<div>${isHtml ? body : textToHtml(body)}</div><br>`;
  const rest = quoted?.contentType === 'text' ? `<pre>${escapeHtml(content)}</pre>` : content;
  const start = /<body[^<>]*>/i.exec(rest);
  const position = start ? start.index + start[0].length : 0;
  return { contentType: 'html', content: rest.slice(0, position) + html + rest.slice(position) };
}
