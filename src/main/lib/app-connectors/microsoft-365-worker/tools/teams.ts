import type {
  AadUserConversationMember,
  Channel,
  Chat,
  ChatMessage,
  ItemBody,
  Team,
} from '@microsoft/microsoft-graph-types';
import * as z from 'zod';
import { htmlToText } from '#platform/reader-process/html-text.ts';
import type { GraphClient, GraphPage } from '../graph/graph-client.ts';
import { graphPath, quote } from '../graph/graph-path.ts';
import { continueChange } from '../../worker-kit/unfinished-change.ts';
import { field, lines, textToHtml } from './text.ts';
import { formatTime } from './time.ts';
import { createTool, formatPage, limitInput, pageInput, type ToolCall } from './tool.ts';

const channelInput = { team_id: z.string(), channel_id: z.string() };

export const teamsTools = [
  createTool('ms_teams_list_chats', {
    description: 'List the latest Teams chats with their members and last message.',
    shape: { limit: limitInput(20, 50), page: pageInput },
    run: async ({ limit, page }, call) => {
      const found = page
        ? await call.graph.getPage<Chat>(call.openPage(page))
        : await call.graph.getPage<Chat>('/me/chats', {
            $expand: 'members,lastMessagePreview',
            $orderby: 'lastMessagePreview/createdDateTime desc',
            $top: limit,
          });
      const texts = await Promise.all(
        found.items.map(async (chat) =>
          lines(describeChat(chat), await formatPreview(chat), field('id', chat.id)),
        ),
      );
      return formatPage(call, { ...found, items: texts }, (text) => text);
    },
  }),

  createTool('ms_teams_read_chat', {
    description: 'Read the messages of a Teams chat, the newest first.',
    shape: { chat_id: z.string(), limit: limitInput(20, 50), page: pageInput },
    run: ({ chat_id: id, limit, page }, call) =>
      readMessages(call, graphPath`/me/chats/${id}/messages`, { limit, page }),
  }),

  createTool('ms_teams_list_teams', {
    description: 'List the teams of which the user is a member.',
    shape: { page: pageInput },
    run: async ({ page }, call) => {
      const found = page
        ? await call.graph.getPage<Team>(call.openPage(page))
        : await call.graph.getPage<Team>('/me/joinedTeams');
      return formatPage(call, found, ({ displayName, description, id }) =>
        lines(displayName, description !== displayName && description, field('id', id)),
      );
    },
  }),

  createTool('ms_teams_list_channels', {
    description: 'List the channels of a team.',
    shape: { team_id: z.string(), page: pageInput },
    run: async ({ team_id: id, page }, call) => {
      const found = page
        ? await call.graph.getPage<Channel>(call.openPage(page))
        : await call.graph.getPage<Channel>(graphPath`/teams/${id}/channels`);
      return formatPage(call, found, ({ displayName, description, id: channel }) =>
        lines(displayName, description, field('id', channel)),
      );
    },
  }),

  createTool('ms_teams_read_channel', {
    description: 'Read the messages of a channel, the newest first, without their replies.',
    shape: { ...channelInput, limit: limitInput(20, 50), page: pageInput },
    run: ({ team_id: team, channel_id: channel, limit, page }, call) =>
      readMessages(call, graphPath`/teams/${team}/channels/${channel}/messages`, { limit, page }),
  }),

  createTool('ms_teams_read_replies', {
    description: 'Read the replies to a message in a channel.',
    shape: { ...channelInput, message_id: z.string(), limit: limitInput(20, 50), page: pageInput },
    run: ({ team_id: team, channel_id: channel, message_id: message, limit, page }, call) =>
      readMessages(
        call,
        graphPath`/teams/${team}/channels/${channel}/messages/${message}/replies`,
        { limit, page },
      ),
  }),

  createTool('ms_teams_send_chat_message', {
    description: 'Send a Teams message to a chat, or to people by their addresses.',
    shape: {
      chat_id: z.string().optional(),
      to: z.array(z.email()).max(20).optional().describe('Instead of chat_id'),
      text: z.string().min(1),
    },
    run: async ({ chat_id: id, to, text }, { graph }) => {
      if (Boolean(id) === Boolean(to?.length)) throw new Error('Give either chat_id or to');
      const chat = id ?? (await openChat(graph, to ?? []));
      const send = () => graph.post(graphPath`/chats/${chat}/messages`, toMessage(text));
      // Whoever names several people again opens another group.
      await (id ? send() : continueChange(`The chat was opened, with chat_id ${chat}`, send));
      return lines('The message was sent.', field('chat_id', chat));
    },
    describe: async ({ chat_id: id, to, text }, { graph }) => {
      if (!id) return { recipients: to, content: text };
      const chat = await graph.get<Chat>(graphPath`/chats/${id}`, { $expand: 'members' });
      return { recipients: [describeChat(chat)], content: text };
    },
  }),

  createTool('ms_teams_send_channel_message', {
    description: 'Post a message in a channel, or a reply to one.',
    shape: {
      ...channelInput,
      text: z.string().min(1),
      reply_to: z.string().optional().describe('Id of the message that is answered'),
    },
    run: async ({ team_id: team, channel_id: channel, text, reply_to: original }, { graph }) => {
      const messages = graphPath`/teams/${team}/channels/${channel}/messages`;
      const path = original ? messages + graphPath`/${original}/replies` : messages;
      const { id } = await graph.post<ChatMessage>(path, toMessage(text));
      return lines('The message was posted.', field('id', id));
    },
    describe: async ({ team_id: team, channel_id: channel, text }, { graph }) => {
      const [{ displayName: teamName }, { displayName: channelName }] = await Promise.all([
        graph.get<Team>(graphPath`/teams/${team}`, { $select: 'displayName' }),
        graph.get<Channel>(graphPath`/teams/${team}/channels/${channel}`),
      ]);
      return { recipients: [`${teamName} › ${channelName}`], content: text };
    },
  }),
];

async function readMessages(
  call: ToolCall,
  path: string,
  { limit, page }: { limit: number; page?: string },
): Promise<string> {
  const found: GraphPage<ChatMessage> = page
    ? await call.graph.getPage(call.openPage(page))
    : await call.graph.getPage(path, { $top: limit });
  const messages = found.items.filter(({ messageType }) => messageType === 'message');
  const texts = await Promise.all(messages.map(formatMessage));
  return formatPage(call, { ...found, items: texts }, (text) => text, 'No messages on this page.');
}

async function formatMessage(message: ChatMessage): Promise<string> {
  const { from, createdDateTime, deletedDateTime, attachments, id } = message;
  const sender = from?.user?.displayName ?? from?.application?.displayName ?? 'Somebody';
  const files = (attachments ?? [])
    .filter(({ contentType }) => contentType === 'reference')
    .map(({ name, contentUrl }) => `File: ${name} ${contentUrl}`);
  return lines(
    `${sender}, ${formatTime(createdDateTime)}`,
    deletedDateTime ? '(deleted)' : await readBody(message),
    ...files,
    field('id', id),
  );
}

async function readBody({ body }: { body?: ItemBody | null }): Promise<string> {
  const content = body?.content ?? '';
  return body?.contentType === 'html' ? htmlToText(content, 'about:blank') : content;
}

async function formatPreview({ lastMessagePreview: last }: Chat): Promise<string | undefined> {
  if (!last) return undefined;
  const text = (await readBody(last)).replaceAll(/\s+/g, ' ').slice(0, 160);
  return `${formatTime(last.createdDateTime)} ${last.from?.user?.displayName ?? ''}: ${text}`;
}

function describeChat({ topic, members }: Chat): string {
  // In a fixed order, because the user is asked again before a message goes to others than shown.
  const names = (members ?? []).flatMap(({ displayName }) => displayName || []).toSorted();
  return topic ? `${topic} (${names.join(', ')})` : names.join(', ');
}

/** Returns the id of the chat with one person, which may exist already, or of a new one with several. */
async function openChat(graph: GraphClient, addresses: readonly string[]): Promise<string> {
  const { id: ownId } = await graph.get<{ id: string }>('/me', { $select: 'id' });
  const members = [ownId, ...addresses].map((user) => ({
    '@odata.type': '#microsoft.graph.aadUserConversationMember',
    roles: ['owner'],
    'user@odata.bind': `${graph.baseUrl}/users(${quote(user)})`,
  })) satisfies (AadUserConversationMember & Record<string, unknown>)[];
  const chatType = addresses.length === 1 ? 'oneOnOne' : 'group';
  const chat = await graph.post<Chat>('/chats', { chatType, members });
  return chat.id ?? '';
}

/** Microsoft Teams drops the line breaks of a plain text. */
function toMessage(text: string): Pick<ChatMessage, 'body'> {
  return { body: { contentType: 'html', content: textToHtml(text) } };
}
