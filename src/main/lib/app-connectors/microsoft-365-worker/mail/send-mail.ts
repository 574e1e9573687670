import path from 'node:path';
import type { Attachment, Message, Recipient } from '@microsoft/microsoft-graph-types';
import * as z from 'zod';
import type { CallDescription } from '#shared/app-connectors/worker-protocol.ts';
import { graphPath } from '../graph/graph-path.ts';
import { describeInput } from '../tools/describe-call.ts';
import { listLoadedSites } from '../tools/loaded-sites.ts';
import { rooted, type ToolCall } from '../tools/tool.ts';
import { attachFiles, attachmentsInput, checkAttachments } from './attachments.ts';
import {
  type Draft,
  draftForward,
  draftMessage,
  draftReply,
  forwardInput,
  messageInput,
  replyInput,
  toMessage,
} from './compose.ts';
import { formatRecipient, headerFields, textBodies } from './message-text.ts';

const draftCreated = ({ id }: Draft): string =>
  `The draft is saved and has not been sent.\nid: ${id}`;

/** Everybody who works in a shared mailbox reads its drafts. */
async function describeDraft(input: {
  body?: string;
  is_html?: boolean;
  mailbox?: string;
}): Promise<CallDescription> {
  const { body = '', is_html: isHtml, mailbox } = input;
  const readers = [...(mailbox ? [mailbox] : []), ...(isHtml ? listLoadedSites(body) : [])];
  return { ...describeInput(input), readers };
}

export const createMailDraft = rooted({
  description: 'Write an e-mail and save it as a draft, without sending it.',
  shape: { ...messageInput, to: messageInput.to.optional() },
  run: async (input, { graph }, root) => draftCreated(await draftMessage(graph, root, input)),
  describe: describeDraft,
});

export const createReplyDraft = rooted({
  description: 'Write a reply and save it as a draft, without sending it.',
  shape: replyInput,
  run: async (input, { graph }, root) => draftCreated(await draftReply(graph, root, input)),
  describe: describeDraft,
});

export const createForwardDraft = rooted({
  description: 'Prepare the forwarding of an e-mail as a draft, without sending it.',
  shape: forwardInput,
  run: async (input, { graph }, root) => draftCreated(await draftForward(graph, root, input)),
  describe: describeDraft,
});

export const updateDraft = rooted({
  description: 'Change a draft. What you leave out stays as it is.',
  shape: {
    draft_id: z.string(),
    to: messageInput.to.optional(),
    cc: messageInput.cc,
    bcc: messageInput.bcc,
    subject: z.string().optional(),
    body: z.string().optional().describe('Replaces the whole text'),
    is_html: messageInput.is_html,
    attachments: attachmentsInput.describe('Absolute paths of more files to attach'),
  },
  run: async ({ draft_id: id, attachments, ...values }, { graph }, root) => {
    const draft = root + graphPath`/messages/${id}`;
    await checkAttachments(attachments);
    const { isDraft } = await graph.get<Message>(draft, { $select: 'isDraft' });
    if (!isDraft) throw new Error('This e-mail is not a draft');
    const change = toMessage(values);
    if (Object.keys(change).length > 0) await graph.patch(draft, change);
    await attachFiles(graph, draft, attachments);
    return 'The draft is changed and has not been sent.';
  },
  describe: describeDraft,
});

export const sendDraft = rooted({
  description: 'Send a draft as it is.',
  shape: { draft_id: z.string() },
  run: async ({ draft_id: id }, call, root) => send(call, root + graphPath`/messages/${id}`),
  describe: async ({ draft_id: id }, { graph }, root) => {
    const draft = root + graphPath`/messages/${id}`;
    const select = { $select: `${headerFields},body` };
    const message = await graph.get<Message>(draft, select, { prefer: textBodies });
    const files = message.hasAttachments
      ? await graph.getAll<Attachment>(`${draft}/attachments`, { $select: 'id,name' })
      : [];
    return {
      recipients: toNames(message.toRecipients, message.ccRecipients, message.bccRecipients),
      titles: [message.subject ?? ''],
      content: message.body?.content?.trim(),
      attachments: files.map(({ name }) => name ?? ''),
    };
  },
});

export const sendMail = rooted({
  description: 'Write an e-mail and send it.',
  shape: messageInput,
  run: async (input, call, root) => {
    const draft = await draftMessage(call.graph, root, input);
    return send(call, draft.path);
  },
});

export const sendReply = rooted({
  description: 'Reply to an e-mail and send the reply.',
  shape: replyInput,
  run: async (input, call, root) => {
    const draft = await draftReply(call.graph, root, input);
    return send(call, draft.path);
  },
  describe: async (input, { graph, runtime }, root): Promise<CallDescription> => {
    const original = await graph.get<Message>(root + graphPath`/messages/${input.message_id}`, {
      $select: headerFields,
    });
    const { replyTo, from, toRecipients, ccRecipients } = original;
    const sender = replyTo?.length ? replyTo : from ? [from] : [];
    const own = runtime.auth.accountHint?.toLowerCase();
    const others = [...(toRecipients ?? []), ...(ccRecipients ?? [])].filter(
      ({ emailAddress }) => emailAddress?.address?.toLowerCase() !== own,
    );
    return {
      recipients: toNames(sender, input.reply_all ? others : []),
      titles: [input.subject ?? `Re: ${original.subject ?? ''}`],
      content: input.body,
      attachments: input.attachments?.map((file) => path.basename(file)),
    };
  },
});

export const forwardMail = rooted({
  description: 'Forward an e-mail with its attachments.',
  shape: forwardInput,
  run: async (input, call, root) => {
    const draft = await draftForward(call.graph, root, input);
    return send(call, draft.path);
  },
  describe: async ({ message_id: id, to, cc = [], body, attachments = [] }, { graph }, root) => {
    const message = root + graphPath`/messages/${id}`;
    const { subject, hasAttachments } = await graph.get<Message>(message, {
      $select: headerFields,
    });
    const files = hasAttachments
      ? await graph.getAll<Attachment>(`${message}/attachments`, { $select: 'id,name' })
      : [];
    return {
      recipients: [...to, ...cc],
      titles: [`Fw: ${subject ?? ''}`],
      content: body,
      attachments: [
        ...files.map(({ name }) => name ?? ''),
        ...attachments.map((file) => path.basename(file)),
      ],
    };
  },
});

async function send({ graph }: ToolCall, draft: string): Promise<string> {
  try {
    await graph.post(`${draft}/send`);
  } catch (error) {
    const reason = error instanceof Error ? error.message : String(error);
    throw new Error(`${reason}. The e-mail is among the drafts, unless it was sent after all`, {
      cause: error,
    });
  }
  return 'The e-mail was sent.';
}

function toNames(...lists: (Recipient[] | null | undefined)[]): string[] {
  return lists.flatMap((list) => (list ?? []).map(formatRecipient));
}
