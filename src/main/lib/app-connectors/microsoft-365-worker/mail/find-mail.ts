import type { Attachment, MailFolder, Message } from '@microsoft/microsoft-graph-types';
import * as z from 'zod';
import { graphPath, quote } from '../graph/graph-path.ts';
import { field, lines, sliceText } from '../tools/text.ts';
import { dateHint, parseRangeEnd, parseTime } from '../tools/time.ts';
import { formatPage, limitInput, pageInput, rooted } from '../tools/tool.ts';
import {
  formatAttachment,
  formatHeader,
  formatMessage,
  headerFields,
  listFields,
  textBodies,
} from './message-text.ts';

const folderNames = new Map([
  ['inbox', 'inbox'],
  ['sent', 'sentitems'],
  ['drafts', 'drafts'],
  ['archive', 'archive'],
  ['trash', 'deleteditems'],
  ['junk', 'junkemail'],
]);

export const folderHint =
  'inbox, sent, drafts, archive, trash, junk, or the id of another folder from the list of folders';

export function toFolderId(folder: string): string {
  return folderNames.get(folder.trim().toLowerCase()) ?? folder;
}

/** Tells whether the service's own name for a folder is given, rather than an id. */
export function isFolderName(folder: string): boolean {
  return Array.from(folderNames.values()).includes(folder);
}

const maxEmptyPages = 5;

interface MailQuery {
  text?: string;
  from?: string;
  to?: string;
  subject?: string;
  since?: string;
  until?: string;
  unread?: boolean;
  has_attachments?: boolean;
}

export const searchMail = rooted({
  description:
    'Find e-mails, the newest first. Without any condition it lists the latest ones. Words are searched in subject, body and people.',
  shape: {
    text: z.string().optional().describe('Words to search for'),
    from: z.string().optional().describe('Name or address of the sender'),
    to: z.string().optional().describe('Name or address of a recipient'),
    subject: z.string().optional(),
    folder: z.string().optional().describe(folderHint),
    since: z.string().optional().describe(dateHint),
    until: z.string().optional().describe(dateHint),
    unread: z.boolean().optional(),
    has_attachments: z.boolean().optional(),
    limit: limitInput(15, 50),
    page: pageInput,
  },
  run: async ({ folder, limit, page, ...query }, call, root) => {
    const path = folder
      ? `${root}${graphPath`/mailFolders/${toFolderId(folder)}/messages`}`
      : `${root}/messages`;
    const search = toSearchText(query);
    const order = search
      ? { $search: search }
      : { $filter: toFilter(query), $orderby: 'receivedDateTime desc' };
    let found = page
      ? await call.graph.getPage<Message>(call.openPage(page))
      : await call.graph.getPage<Message>(path, { ...order, $select: listFields, $top: limit });
    let items = found.items.filter((message) => matches(message, query));
    for (let pages = 1; items.length === 0 && found.next && pages < maxEmptyPages; pages++) {
      found = await call.graph.getPage<Message>(found.next);
      items = found.items.filter((message) => matches(message, query));
    }
    return formatPage(call, { ...found, items }, formatMessage, 'No such e-mail so far.');
  },
});

/** Returns the search text for conditions on words or people. The service has no order for such a search. */
function toSearchText(query: MailQuery): string | undefined {
  const { text, from, to, subject } = query;
  if (!text && !from && !to && !subject) return undefined;
  const conditions = [
    text?.replaceAll(/["\\:()]/g, ' ').trim(),
    from && `from:${toPhrase(from)}`,
    to && `recipients:${toPhrase(to)}`,
    subject && `subject:${toPhrase(subject)}`,
    query.since && `received>=${toDay(parseTime(query.since))}`,
    query.until && `received<=${toDay(parseRangeEnd(query.until))}`,
  ].filter(Boolean);
  return `"${conditions.join(' AND ')}"`;
}

/** A search by words knows only days, and not whether an e-mail was read. */
function matches(
  { receivedDateTime: received, isRead, hasAttachments }: Message,
  { since, until, unread, has_attachments: wantsAttachments }: MailQuery,
): boolean {
  const time = Date.parse(received ?? '');
  return (
    !(since && time < parseTime(since).getTime()) &&
    !(until && time >= parseRangeEnd(until).getTime()) &&
    (unread === undefined || isRead === !unread) &&
    (wantsAttachments === undefined || hasAttachments === wantsAttachments)
  );
}

function toDay(date: Date): string {
  return date.toISOString().slice(0, 10);
}

/** Several words belong together only in quotes, which must be escaped within the search text. */
function toPhrase(text: string): string {
  const words = text.replaceAll(/["\\]/g, ' ').trim();
  return /^[\p{L}\p{N}@._-]+$/u.test(words) ? words : `\\"${words}\\"`;
}

function toFilter({ since, until, unread, has_attachments: hasAttachments }: MailQuery) {
  const conditions = [
    until && `receivedDateTime lt ${parseRangeEnd(until).toISOString()}`,
    unread !== undefined && `isRead eq ${!unread}`,
    hasAttachments !== undefined && `hasAttachments eq ${hasAttachments}`,
  ].filter(Boolean);
  if (conditions.length === 0 && !since) return undefined;
  // The property that orders the result must come first.
  const start = since ? parseTime(since).toISOString() : '1900-01-01T00:00:00Z';
  return [`receivedDateTime ge ${start}`, ...conditions].join(' and ');
}

export const readMail = rooted({
  description: 'Read an e-mail with its full text and the list of its attachments.',
  shape: {
    message_id: z.string(),
    offset: z.int().min(0).optional().describe('Where to go on in a long text'),
  },
  run: async ({ message_id: id, offset }, { graph }, root) => {
    const path = root + graphPath`/messages/${id}`;
    const message = await graph.get<Message>(
      path,
      { $select: `${headerFields},body` },
      { prefer: textBodies },
    );
    const text = message.body?.content?.trim() ?? '';
    // The service does not count the pictures within the text.
    const hasFiles = message.hasAttachments || text.includes('cid:');
    const attachments = hasFiles
      ? await graph.getAll<Attachment>(`${path}/attachments`, {
          $select: 'id,name,size,contentType,isInline',
        })
      : [];
    return lines(
      formatHeader(message),
      field('Conversation', message.conversationId),
      attachments.length > 0 && `Attachments:\n${attachments.map(formatAttachment).join('\n')}`,
      `\n${sliceText(text, offset)}`,
    );
  },
});

export const readConversation = rooted({
  description:
    'Read all e-mails of a conversation, the oldest first, each without the text that it quotes.',
  shape: {
    conversation_id: z.string().describe('From an e-mail that was read'),
    offset: z.int().min(0).optional().describe('Where to go on in a long text'),
  },
  run: async ({ conversation_id: id, offset }, { graph }, root) => {
    const messages = await graph.getAll<Message>(
      `${root}/messages`,
      {
        $filter: `conversationId eq ${quote(id)}`,
        $select: `${headerFields},uniqueBody`,
        $top: 50,
      },
      { prefer: textBodies, maxItems: 200 },
    );
    // The service refuses to order what it filters by conversation.
    const ordered = messages.toSorted((a, b) =>
      (a.receivedDateTime ?? '').localeCompare(b.receivedDateTime ?? ''),
    );
    const texts = ordered.map((message) =>
      lines(
        formatHeader(message),
        message.hasAttachments && 'Has attachments.',
        field('id', message.id),
        `\n${message.uniqueBody?.content?.trim() ?? ''}`,
      ),
    );
    return sliceText(texts.join('\n\n---\n\n') || 'The conversation is empty.', offset);
  },
});

export const listFolders = rooted({
  description: 'List the mail folders with the number of e-mails in each.',
  shape: {
    parent_id: z.string().optional().describe('Lists the folders inside this one'),
    page: pageInput,
  },
  run: async ({ parent_id: parent, page }, call, root) => {
    const path = parent
      ? root + graphPath`/mailFolders/${toFolderId(parent)}/childFolders`
      : `${root}/mailFolders`;
    const found = page
      ? await call.graph.getPage<MailFolder>(call.openPage(page))
      : await call.graph.getPage<MailFolder>(path, { $top: 100 });
    return formatPage(call, found, (folder) =>
      lines(
        `${folder.displayName}: ${folder.totalItemCount} e-mails, ${folder.unreadItemCount} unread`,
        Boolean(folder.childFolderCount) && `${folder.childFolderCount} folders inside`,
        field('id', folder.id),
      ),
    );
  },
});
