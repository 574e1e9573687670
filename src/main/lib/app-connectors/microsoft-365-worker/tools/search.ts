import type {
  ChatMessage,
  DriveItem,
  EntityType,
  Event,
  Message,
  SearchHit,
  SearchResponse,
  Site,
} from '@microsoft/microsoft-graph-types';
import * as z from 'zod';
import { formatEvent } from '../calendar/event-text.ts';
import { formatItem } from '../files/read-files.ts';
import { type BatchRequest, sendBatch } from '../graph/batch.ts';
import { quote, withQuery } from '../graph/graph-path.ts';
import { formatMessage } from '../mail/message-text.ts';
import { field, lines } from './text.ts';
import { formatTime } from './time.ts';
import { createTool, limitInput } from './tool.ts';

interface Area {
  title: string;
  entity: EntityType;
  /** Only organisations have it. */
  isEnterprise?: boolean;
  /** Returns the request for a personal account, which has no search across everything. */
  toPersonalPath?: (text: string, limit: number) => string;
  format: (item: never) => string;
}

/** The search names the sender as in an e-mail. */
type FoundChatMessage = Omit<ChatMessage, 'from'> & Pick<Message, 'from'>;

const areas = {
  mail: {
    title: 'E-mails',
    entity: 'message',
    toPersonalPath: (text, limit) =>
      withQuery('/me/messages', {
        $search: `"${text.replaceAll(/["\\]/g, ' ')}"`,
        $top: limit,
      }),
    format: (message: Message) => formatMessage(message),
  },
  events: {
    title: 'Events',
    entity: 'event',
    toPersonalPath: (text, limit) =>
      withQuery('/me/events', { $filter: `contains(subject,${quote(text)})`, $top: limit }),
    format: (event: Event) => formatEvent(event),
  },
  files: {
    title: 'Files',
    entity: 'driveItem',
    toPersonalPath: (text, limit) =>
      withQuery(`/me/drive/root/search(q=${encodeURIComponent(quote(text))})`, { $top: limit }),
    format: (item: DriveItem) => formatItem(item),
  },
  sites: {
    title: 'Sites',
    entity: 'site',
    isEnterprise: true,
    format: ({ displayName, webUrl, id }: Site) => lines(displayName, webUrl, field('id', id)),
  },
  chats: {
    title: 'Teams messages',
    entity: 'chatMessage',
    isEnterprise: true,
    format: ({ from, createdDateTime, chatId, channelIdentity }: FoundChatMessage) =>
      lines(
        `${from?.emailAddress?.name ?? ''} ${formatTime(createdDateTime)}`,
        field('chat_id', chatId),
        field('team_id', channelIdentity?.teamId),
        field('channel_id', channelIdentity?.channelId),
      ),
  },
} satisfies Record<string, Area>;

type AreaName = keyof typeof areas;

const areaNames = Object.keys(areas) as [AreaName, ...AreaName[]];

export const searchTools = [
  createTool('ms_search_everything', {
    description:
      'Search e-mails, events, files, sites and Teams messages at once. For more results from one area, use its own search.',
    shape: {
      text: z.string().min(1),
      areas: z.array(z.enum(areaNames)).optional().describe('Only these'),
      limit: limitInput(5, 25).describe('Results from each area'),
    },
    run: async ({ text, areas: wanted, limit }, { graph, runtime }) => {
      const { isPersonalAccount, isOrganizationMode } = runtime.auth;
      const names = (wanted ?? areaNames).filter(
        (name) => isOrganizationMode || !(areas[name] as Area).isEnterprise,
      );
      if (names.length === 0) throw new Error('These areas need a work account');
      const chosen = names.map((name): Area => areas[name]);
      const requests = chosen.map(({ entity, toPersonalPath }): BatchRequest => {
        if (isPersonalAccount && toPersonalPath) {
          return { method: 'GET', url: toPersonalPath(text, limit) };
        }
        const query = { entityTypes: [entity], query: { queryString: text }, from: 0, size: limit };
        return { method: 'POST', url: '/search/query', body: { requests: [query] } };
      });
      const outcomes = await sendBatch(graph, requests);
      const sections = outcomes.map((outcome, index) => {
        const { title, format } = chosen[index]!;
        if (!outcome.ok) return `## ${title}\nNot searched: ${outcome.error.message}`;
        const items = readItems(outcome.body).map(({ item, summary }) =>
          lines(format(item as never), summary),
        );
        return `## ${title}\n${items.join('\n\n') || 'Nothing found.'}`;
      });
      return sections.join('\n\n');
    },
  }),
];

/** Reads the hits of a search, or a plain list. */
function readItems(body: unknown): { item: unknown; summary?: string }[] {
  const { value = [] } = body as { value?: (SearchResponse & object)[] };
  return value.flatMap((entry) =>
    entry.hitsContainers
      ? entry.hitsContainers.flatMap(({ hits }) => (hits ?? []).map(readHit))
      : [{ item: entry }],
  );
}

/** A hit names the item's id beside the item, and marks the words that were found. */
function readHit({ hitId, resource, summary }: SearchHit): { item: unknown; summary?: string } {
  return {
    item: { id: hitId, ...resource },
    summary: summary?.replaceAll(/<\/?c0>|<ddd\/>/g, '').trim(),
  };
}
