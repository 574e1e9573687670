import * as z from 'zod';
import type { googleSubConnectors } from '#shared/app-connectors/google-tools.ts';
import {
  applyGmailLabels,
  archiveGmailMessages,
  batchModifyGmailLabels,
  createGmailLabel,
  listGmailLabels,
  trashGmailMessages,
} from '../mail/labels.ts';
import {
  downloadAllGmailAttachments,
  downloadGmailAttachment,
  getGmailMessage,
  getGmailMessagesBatch,
  getGmailThread,
  listGmailAttachments,
  readGmailThreads,
  searchGmail,
} from '../mail/read-mail.ts';
import {
  createGmailDraft,
  deleteGmailDraft,
  listGmailDrafts,
  updateGmailDraft,
} from '../mail/send-mail.ts';
import { type GoogleTool, tool, writeAction } from './google-tool.ts';

const id = z.string().min(1);
const ids = z.array(id).min(1);
const recipients = z.string().describe('E-mail addresses, separated by commas');
const body = z.string().describe('Plain text');
const attachments = z.array(z.string()).optional().describe('Absolute paths of local files');
const labels = z.array(z.string()).optional().describe('Label ids, from gmail_list_labels');
const maxResults = z.number().int().optional();
const fewIds = ids.max(50);

const markChanges = {
  read: { removeLabelIds: ['UNREAD'] },
  unread: { addLabelIds: ['UNREAD'] },
  starred: { addLabelIds: ['STARRED'] },
  unstarred: { removeLabelIds: ['STARRED'] },
  important: { addLabelIds: ['IMPORTANT'] },
  unimportant: { removeLabelIds: ['IMPORTANT'] },
};

type Mark = keyof typeof markChanges;

export const gmailTools: Record<keyof typeof googleSubConnectors.google_gmail, GoogleTool> = {
  gmail_search: tool(
    'Finds mail, newest first. Returns sender, subject, date and the first words of each message, and whether it is the unanswered end of its thread. Not each of these needs an answer.',
    z.strictObject({
      query: z
        .string()
        .optional()
        .describe('As in Gmail, such as "from:ann has:attachment after:2026/01/31"'),
      labelIds: labels,
      maxResults: maxResults.describe('At most 50, by default 20'),
      pageToken: z.string().optional().describe('The nextPageToken of the previous page'),
    }),
    searchGmail,
  ),
  gmail_read_message: tool(
    'Reads one message with its whole text and the list of its attachments.',
    z.strictObject({
      messageId: id,
      offset: z.number().int().min(0).optional().describe('Where to go on in a long text'),
    }),
    getGmailMessage,
  ),
  gmail_read_messages: tool(
    'Reads up to 20 messages at once.',
    z.strictObject({ messageIds: ids }),
    getGmailMessagesBatch,
  ),
  gmail_read_thread: tool(
    'Reads all messages of one thread.',
    z.strictObject({ threadId: id }),
    getGmailThread,
  ),
  gmail_read_threads: tool(
    'Reads the first 2,000 characters of each message in up to 10 threads.',
    z.strictObject({ thread_ids: ids }),
    readGmailThreads,
  ),
  gmail_list_attachments: tool(
    'Lists the attachments of a message.',
    z.strictObject({ messageId: id }),
    listGmailAttachments,
  ),
  gmail_download_attachment: tool(
    "Saves a message's attachments in the user's downloads folder and returns their paths.",
    z.strictObject({
      message_id: id,
      attachment_id: id.optional().describe('Saves only this one'),
    }),
    (google, { message_id, attachment_id }) =>
      attachment_id === undefined
        ? downloadAllGmailAttachments(google, message_id)
        : downloadGmailAttachment(google, { message_id, attachment_id }),
  ),
  gmail_list_drafts: tool(
    'Lists the drafts.',
    z.strictObject({ maxResults: maxResults.describe('At most 100, by default 20') }),
    listGmailDrafts,
  ),
  gmail_create_draft: tool(
    'Saves a draft, which the user can check and send. To draft a reply, set replyToMessageId.',
    z.strictObject({
      to: recipients,
      cc: recipients.optional(),
      bcc: recipients.optional(),
      subject: z.string().optional().describe('Only a reply can do without one'),
      body,
      replyToMessageId: id.optional(),
      attachments,
    }),
    createGmailDraft,
  ),
  gmail_update_draft: tool(
    'Replaces the recipients, the subject and the text of a draft. Its attachments stay, and new ones are added.',
    z.strictObject({
      draftId: id,
      to: recipients,
      cc: recipients,
      subject: z.string(),
      body,
      attachments,
    }),
    updateGmailDraft,
  ),
  gmail_delete_draft: tool(
    'Deletes a draft for good.',
    z.strictObject({ draftId: id }),
    deleteGmailDraft,
  ),
  gmail_send_draft: tool(
    'Sends a draft as it is.',
    z.strictObject({ draftId: id }),
    writeAction('gmail.send_draft'),
  ),
  gmail_send_email: tool(
    'Sends a new mail.',
    z.strictObject({
      to: recipients,
      cc: recipients.optional(),
      bcc: recipients.optional(),
      subject: z.string(),
      body,
      attachments,
    }),
    writeAction('gmail.send_email'),
  ),
  gmail_reply: tool(
    'Answers a message in its thread. Name the recipients: the replyTo of the message, or else its sender, and for an answer to all also the others.',
    z.strictObject({
      replyToMessageId: id,
      to: recipients,
      cc: recipients.optional(),
      body,
      attachments,
    }),
    writeAction('gmail.send_email'),
  ),
  gmail_forward: tool(
    'Forwards messages with their attachments, each in a mail of its own.',
    z.strictObject({
      messageIds: fewIds,
      to: recipients,
      cc: recipients.optional(),
      body: body.optional(),
    }),
    writeAction('gmail.forward_emails'),
  ),
  gmail_list_labels: tool('Lists the labels with their ids.', z.strictObject({}), listGmailLabels),
  gmail_create_label: tool(
    'Creates a label.',
    z.strictObject({ name: z.string().min(1) }),
    createGmailLabel,
  ),
  gmail_change_labels: tool(
    'Adds labels to messages or removes them.',
    z.strictObject({ message_ids: ids, add_label_ids: labels, remove_label_ids: labels }),
    (google, input) => {
      // The user is asked before messages disappear, but not before they get a label.
      const isRemoval = input.add_label_ids?.some((label) => /^(?:trash|spam)$/i.test(label));
      if (isRemoval) throw new Error('Use gmail_trash for that');
      return batchModifyGmailLabels(google, input);
    },
  ),
  gmail_mark: tool(
    'Marks messages as read, starred or important, or takes the mark away.',
    z.strictObject({ messageIds: ids, as: z.enum(Object.keys(markChanges) as [Mark, ...Mark[]]) }),
    (google, { messageIds, as }) => applyGmailLabels(google, { messageIds, ...markChanges[as] }),
  ),
  gmail_archive: tool(
    'Takes messages out of the inbox. They stay under their labels.',
    z.strictObject({ messageIds: ids }),
    archiveGmailMessages,
  ),
  gmail_trash: tool(
    'Moves messages to the trash or to the spam, from which they disappear after 30 days.',
    z.strictObject({ messageIds: fewIds, isSpam: z.boolean().optional() }),
    trashGmailMessages,
  ),
};
