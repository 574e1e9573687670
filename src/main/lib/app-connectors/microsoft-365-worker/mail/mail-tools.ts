import * as z from 'zod';
import { graphPath } from '../graph/graph-path.ts';
import { createRootedTool, type Microsoft365Tool } from '../tools/tool.ts';
import { saveAttachments } from './attachments.ts';
import { listFolders, readConversation, readMail, searchMail } from './find-mail.ts';
import {
  automaticReplyTools,
  createFolder,
  deleteMail,
  markMail,
  moveMail,
} from './organize-mail.ts';
import {
  createForwardDraft,
  createMailDraft,
  createReplyDraft,
  forwardMail,
  sendDraft,
  sendMail,
  sendReply,
  updateDraft,
} from './send-mail.ts';

const ownMailbox = { shape: {}, toRoot: () => '/me' };

const sharedMailbox = {
  shape: { mailbox: z.email().describe('Address of the shared mailbox') },
  toRoot: ({ mailbox }: { mailbox: string }) => graphPath`/users/${mailbox}`,
};

export const mailTools: Microsoft365Tool[] = [
  createRootedTool('ms_mail_search', searchMail, ownMailbox),
  createRootedTool('ms_mail_read', readMail, ownMailbox),
  createRootedTool('ms_mail_read_conversation', readConversation, ownMailbox),
  createRootedTool('ms_mail_save_attachments', saveAttachments, ownMailbox),
  createRootedTool('ms_mail_list_folders', listFolders, ownMailbox),
  createRootedTool('ms_mail_create_draft', createMailDraft, ownMailbox),
  createRootedTool('ms_mail_draft_reply', createReplyDraft, ownMailbox),
  createRootedTool('ms_mail_draft_forward', createForwardDraft, ownMailbox),
  createRootedTool('ms_mail_update_draft', updateDraft, ownMailbox),
  createRootedTool('ms_mail_send_draft', sendDraft, ownMailbox),
  createRootedTool('ms_mail_send', sendMail, ownMailbox),
  createRootedTool('ms_mail_reply', sendReply, ownMailbox),
  createRootedTool('ms_mail_forward', forwardMail, ownMailbox),
  createRootedTool('ms_mail_mark', markMail, ownMailbox),
  createRootedTool('ms_mail_move', moveMail, ownMailbox),
  createRootedTool('ms_mail_create_folder', createFolder, ownMailbox),
  createRootedTool('ms_mail_delete', deleteMail, ownMailbox),
  ...automaticReplyTools,
];

export const sharedMailboxTools: Microsoft365Tool[] = [
  createRootedTool('ms_shared_mailbox_search', searchMail, sharedMailbox),
  createRootedTool('ms_shared_mailbox_read', readMail, sharedMailbox),
  createRootedTool('ms_shared_mailbox_read_conversation', readConversation, sharedMailbox),
  createRootedTool('ms_shared_mailbox_save_attachments', saveAttachments, sharedMailbox),
  createRootedTool('ms_shared_mailbox_list_folders', listFolders, sharedMailbox),
  createRootedTool('ms_shared_mailbox_draft_reply', createReplyDraft, sharedMailbox),
  createRootedTool('ms_shared_mailbox_send', sendMail, sharedMailbox),
  createRootedTool('ms_shared_mailbox_reply', sendReply, sharedMailbox),
  createRootedTool('ms_shared_mailbox_forward', forwardMail, sharedMailbox),
  createRootedTool('ms_shared_mailbox_mark', markMail, sharedMailbox),
  createRootedTool('ms_shared_mailbox_move', moveMail, sharedMailbox),
  createRootedTool('ms_shared_mailbox_delete', deleteMail, sharedMailbox),
];
