import * as z from 'zod';
import { pickTexts } from './card-texts.ts';

export const featuredKinds = ['skill', 'connector', 'expertKit'] as const;
export type FeaturedKind = (typeof featuredKinds)[number];

const featuredPaths: Record<FeaturedKind, string> = {
  skill: '/skills',
  connector: '/connectors',
  expertKit: '/expert-kits',
};

const maxSearchLength = 255;

const inputSchema = z.strictObject({
  kind: z.enum(featuredKinds),
  tagId: z.uuid().optional(),
  search: z
    .string()
    .refine((text) => Array.from(text).length <= maxSearchLength)
    .optional(),
  configId: z.uuid().optional(),
});

export interface FeaturedListRequest {
  kind: FeaturedKind;
  path: string;
  tagId?: string;
  configId?: string;
  isSearch: boolean;
}

/** Returns the request for a featured list of an industry. Throws for invalid input. */
export function featuredListPath(
  basePath: string,
  client: string,
  locale: string | undefined,
  input: unknown,
): FeaturedListRequest {
  const { kind, tagId, search, configId } = inputSchema.parse(input);
  const query = new URLSearchParams({
    client,
    ...(tagId !== undefined && { tag_id: tagId }),
    ...(search !== undefined && { search }),
    ...(locale !== undefined && { locale }),
  });
  const path = `${basePath}${featuredPaths[kind]}?${query}`;
  return { kind, path, tagId, configId, isSearch: !!search?.trim() };
}

const text = z.string().nullish();
const count = z.number().nullish();

const cardSchema = z.looseObject({
  id: z.string().min(1),
  externalRef: text,
  iconUrl: text,
  author: text,
  authorName: text,
  providerName: text,
  configured: z.boolean().nullish(),
  connectionStatus: text,
  publisher: text,
  skillCount: count,
  connectorCount: count,
  commandCount: count,
});

/** Returns a function that turns a card of the market into one that a page shows in the locale. */
export function featuredCard(kind: FeaturedKind, locale: string) {
  return (raw: unknown) => {
    const card = cardSchema.parse(raw);
    return present({ ...displayCard(card, locale), kind, ...describe(kind, card) });
  };
}

/** Returns what the cards of all kinds show. */
function displayCard(card: z.infer<typeof cardSchema>, locale: string) {
  return { id: card.id, iconUrl: card.iconUrl, ...pickTexts(card, locale) };
}

function describe(kind: FeaturedKind, card: z.infer<typeof cardSchema>): object {
  const { providerName, configured, connectionStatus, externalRef } = card;
  const { publisher, skillCount, connectorCount, commandCount } = card;
  switch (kind) {
    case 'skill':
      return { authorName: card.authorName || card.author || undefined };
    case 'connector': {
      const isOpen = connectionStatus === 'not_connected';
      return {
        providerName,
        configured,
        connectionStatus: isOpen ? 'notConnected' : connectionStatus,
      };
    }
    case 'expertKit':
      return {
        externalRef: externalRef ?? '',
        publisher,
        skillCount,
        connectorCount,
        commandCount,
      };
  }
}

/** Leaves out what the card does not say. */
function present<Card extends object>(card: Card): Card {
  return Object.fromEntries(
    Object.entries(card).filter(([, value]) => value !== undefined && value !== null),
  ) as Card;
}
