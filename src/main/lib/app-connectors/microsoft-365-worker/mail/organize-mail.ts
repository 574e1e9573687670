import type {
  AutomaticRepliesSetting,
  MailboxSettings,
  MailFolder,
  Message,
} from '@microsoft/microsoft-graph-types';
import * as z from 'zod';
import { type BatchRequest, sendBatch, summarizeBatch } from '../graph/batch.ts';
import type { GraphClient } from '../graph/graph-client.ts';
import { graphPath } from '../graph/graph-path.ts';
import { field, lines, textToHtml } from '../tools/text.ts';
import { formatTime, timeHint, toGraphTime } from '../tools/time.ts';
import { createTool, rooted } from '../tools/tool.ts';
import { htmlToText } from '#platform/reader-process/html-text.ts';
import { folderHint, isFolderName, toFolderId } from './find-mail.ts';

const messageIds = z.array(z.string()).min(1).max(100);

export const markMail = rooted({
  description: 'Mark e-mails as read or unread, set or clear their flag, or set their categories.',
  shape: {
    message_ids: messageIds,
    is_read: z.boolean().optional(),
    flag: z.enum(['flagged', 'complete', 'none']).optional(),
    categories: z.array(z.string()).optional().describe('Replace the present ones'),
  },
  run: async ({ message_ids: ids, is_read: isRead, flag, categories }, { graph }, root) => {
    const change: Message = {
      ...(isRead !== undefined && { isRead }),
      ...(flag && { flag: { flagStatus: flag === 'none' ? 'notFlagged' : flag } }),
      ...(categories && { categories }),
    };
    if (Object.keys(change).length === 0) throw new Error('Say what to change');
    const outcomes = await sendBatch(
      graph,
      ids.map((id) => ({ method: 'PATCH', url: root + graphPath`/messages/${id}`, body: change })),
    );
    return summarizeBatch(outcomes, ids, 'E-mails changed');
  },
});

export const moveMail = rooted({
  description: 'Move e-mails to another folder.',
  shape: { message_ids: messageIds, folder: z.string().describe(folderHint) },
  run: async ({ message_ids: ids, folder: name }, { graph }, root) => {
    const folder = toFolderId(name);
    // The user is asked before e-mails disappear, but not before they are moved.
    if (await isEmptiedByItself(graph, root, folder)) {
      throw new Error('Delete the e-mails with the tool for that instead of moving them');
    }
    return move(graph, { root, ids, folder, done: 'E-mails moved' });
  },
});

/**
 * Tells whether the folder is the trash or the junk, or inside one of them. A folder has several ids, so the service's answers
 * are compared.
 */
async function isEmptiedByItself(
  graph: GraphClient,
  root: string,
  folder: string,
): Promise<boolean> {
  if (/^(?:(?:deleted|recoverable)items|junkemail)/i.test(folder)) return true;
  if (isFolderName(folder)) return false;
  const read = (id: string): Promise<MailFolder> =>
    graph.get(root + graphPath`/mailFolders/${id}`, { $select: 'id,parentFolderId' });
  const [top, ...emptied] = await Promise.all(
    ['msgfolderroot', 'deleteditems', 'junkemail'].map(read),
  );
  for (let id = folder; id !== top?.id;) {
    const found = await read(id);
    if (emptied.some(({ id: each }) => each === found.id)) return true;
    if (!found.parentFolderId || found.id === top?.id) return false;
    id = found.parentFolderId;
  }
  return false;
}

export const deleteMail = rooted({
  description: 'Move e-mails or drafts to the trash, or to the junk.',
  shape: { message_ids: messageIds, is_junk: z.boolean().default(false) },
  run: ({ message_ids: ids, is_junk: isJunk }, { graph }, root) =>
    isJunk
      ? move(graph, { root, ids, folder: 'junkemail', done: 'E-mails moved to the junk' })
      : move(graph, { root, ids, folder: 'deleteditems', done: 'E-mails moved to the trash' }),
  describe: async ({ message_ids: ids, is_junk: isJunk }, { graph }, root) => {
    const outcomes = await sendBatch(
      graph,
      ids.map((id) => ({
        method: 'GET',
        url: `${root}${graphPath`/messages/${id}`}?$select=subject`,
      })),
    );
    return {
      titles: outcomes.flatMap((outcome) =>
        outcome.ok ? [(outcome.body as Message).subject || '(no subject)'] : [],
      ),
      content: isJunk ? '→ Junk' : undefined,
    };
  },
});

async function move(
  graph: GraphClient,
  { root, ids, folder, done }: { root: string; ids: string[]; folder: string; done: string },
): Promise<string> {
  const requests = ids.map((id): BatchRequest => ({
    method: 'POST',
    url: root + graphPath`/messages/${id}/move`,
    body: { destinationId: folder },
  }));
  return summarizeBatch(await sendBatch(graph, requests), ids, done);
}

export const createFolder = rooted({
  description: 'Create a mail folder.',
  shape: {
    name: z.string().min(1),
    parent_id: z.string().optional().describe('The folder in which it is created'),
  },
  run: async ({ name, parent_id: parent }, { graph }, root) => {
    const path = parent
      ? root + graphPath`/mailFolders/${toFolderId(parent)}/childFolders`
      : `${root}/mailFolders`;
    const folder = await graph.post<MailFolder>(path, { displayName: name });
    return lines('The folder was created.', field('id', folder.id));
  },
});

export const automaticReplyTools = [
  createTool('ms_mail_get_automatic_reply', {
    description: 'Show whether incoming e-mails get an automatic reply, such as during a holiday.',
    shape: {},
    run: async (_input, { graph }) => {
      const { automaticRepliesSetting: setting } = await graph.get<MailboxSettings>(
        '/me/mailboxSettings',
        { $select: 'automaticRepliesSetting' },
      );
      if (!setting || setting.status === 'disabled') return 'There is no automatic reply.';
      const { internalReplyMessage: internal, externalReplyMessage: external } = setting;
      const isScheduled = setting.status === 'scheduled';
      return lines(
        'Incoming e-mails get an automatic reply.',
        isScheduled && field('From', formatTime(setting.scheduledStartDateTime)),
        isScheduled && field('Until', formatTime(setting.scheduledEndDateTime)),
        field('To people outside', setting.externalAudience),
        field('Text for colleagues', await htmlToText(internal ?? '', 'about:blank')),
        field('Text for others', await htmlToText(external ?? '', 'about:blank')),
      );
    },
  }),
  createTool('ms_mail_set_automatic_reply', {
    description: 'Switch the automatic reply to incoming e-mails on or off.',
    shape: {
      is_on: z.boolean(),
      text: z.string().optional(),
      text_for_others: z
        .string()
        .optional()
        .describe('For people outside the organisation; otherwise they get the same text'),
      audience: z
        .enum(['all', 'contactsOnly', 'none'])
        .default('all')
        .describe('Who outside the organisation gets a reply'),
      start: z.string().optional().describe(timeHint),
      end: z.string().optional().describe(timeHint),
    },
    run: async (input, { graph }) => {
      const { is_on: isOn, text, start, end } = input;
      if (isOn && !text) throw new Error('Say what the reply shall be');
      if (Boolean(start) !== Boolean(end)) throw new Error('Give both start and end, or neither');
      const status = !isOn ? 'disabled' : start ? 'scheduled' : 'alwaysEnabled';
      const automaticRepliesSetting: AutomaticRepliesSetting = {
        status,
        ...(text && {
          externalAudience: input.audience,
          internalReplyMessage: textToHtml(text),
          externalReplyMessage: textToHtml(input.text_for_others ?? text),
        }),
        ...(start && { scheduledStartDateTime: toGraphTime(start) }),
        ...(end && { scheduledEndDateTime: toGraphTime(end) }),
      };
      await graph.patch('/me/mailboxSettings', { automaticRepliesSetting });
      return isOn ? 'The automatic reply is on.' : 'The automatic reply is off.';
    },
  }),
];
