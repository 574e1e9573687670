import type { CategoryLogger } from '#shared/logger.ts';
import type { TambloRequest } from '../api/requests.ts';
import { type CardOptions, deliverCard, streamCard } from './card-requests.ts';

/** A card whose text can still change. */
export interface AICard {
  /** Names the card in updates, receipts and button presses. */
  outTrackId: string;
  /** A card can outlive its token, so set the current one before an update. */
  accessToken: string;
  request: TambloRequest;
  conversationId?: string;
  /** In milliseconds. */
  createdAt?: number;
}

/** The template for growing answers that the platform offers to every application. */
export const defaultCardTemplateId = 'StreamingMarkdownCard.schema';

const contentKey = 'content';

/** Shows an empty card to the target. Returns undefined if the platform refuses. */
export async function createAICard({
  templateId,
  ...options
}: CardOptions & { templateId: string }): Promise<AICard | undefined> {
  const outTrackId = await deliverCard(options, templateId, { [contentKey]: '' });
  const { accessToken, request } = options;
  return outTrackId ? { outTrackId, accessToken, request } : undefined;
}

/**
 * Replaces the card's text, which shows as growing unless `finalize` is set. Returns whether the platform took it.
 */
export function streamAICardContent(
  card: AICard,
  markdown: string,
  finalize: boolean,
  log: CategoryLogger,
): Promise<boolean> {
  const update = { key: contentKey, content: markdown, isFinal: finalize };
  return streamCard({ ...card, log }, update);
}

/** Writes the text with which the card stays. Returns whether the platform took it. */
export function finishAICard(
  card: AICard,
  markdown: string,
  log: CategoryLogger,
): Promise<boolean> {
  return streamAICardContent(card, markdown, true, log);
}

/** Returns the mentions that end a group's card. */
export function buildAtSuffix(atUsers: Readonly<Record<string, string>> = {}): string {
  const names = Object.entries(atUsers).map(([staffId, name]) => `@${name || staffId}`);
  return names.length > 0 ? `\n\n${names.join(' ')}` : '';
}
