import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { TambloRequest } from '../api/requests.ts';
import { type AICard, createAICard, finishAICard, streamAICardContent } from './ai-card.ts';
import type { CardTarget } from './card-requests.ts';

/** What a conversation's card of tool calls needs to be created and updated. */
export interface ToolCardContext {
  conversationId: string;
  userId: string;
  accessToken: string;
  templateId: string;
  isGroup: boolean;
  robotCode: string;
  log: CategoryLogger;
  request: TambloRequest;
}

type UpdateContext = Pick<ToolCardContext, 'conversationId' | 'accessToken' | 'log'>;

interface ToolEntry {
  toolCallId: string;
  toolName: string;
  detail: string;
  completed: boolean;
  failed: boolean;
}

interface ToolProgressCard {
  card: AICard;
  tools: ToolEntry[];
}

/** Lists the tool calls of a turn on one card for each conversation, until the card is finalised. */
export class ToolProgressCardManager {
  readonly #activeCards = new Map<string, ToolProgressCard>();
  /** Keeps the updates of a conversation in order. A failed one does not stop the next. */
  readonly #queues = new KeyedMutex();

  /** Adds a call to the card, which is created with the first one. Returns the card's id, if there is a card. */
  onToolStart(
    context: ToolCardContext,
    tool: Pick<ToolEntry, 'toolCallId' | 'toolName' | 'detail'>,
  ): Promise<string | undefined> {
    const { conversationId, log } = context;
    return this.#queues.run(conversationId, async () => {
      const active = this.#activeCards.get(conversationId) ?? (await this.#create(context));
      if (!active) return undefined;
      if (!active.tools.some(({ toolCallId }) => toolCallId === tool.toolCallId)) {
        active.tools.push({ ...tool, completed: false, failed: false });
        await this.#redraw(active, context);
        log.debug('Tool progress AI Card updated (tool started)', describe(active, tool));
      }
      return active.card.outTrackId;
    });
  }

  onToolComplete(context: UpdateContext, toolCallId: string, failed = false): Promise<void> {
    const { conversationId, log } = context;
    return this.#queues.run(conversationId, async () => {
      const active = this.#activeCards.get(conversationId);
      if (!active) return;
      const tool = active.tools.find((entry) => entry.toolCallId === toolCallId);
      if (!tool) {
        log.debug('Tool not found in card for completion', { toolCallId });
        return;
      }
      if (tool.completed && tool.failed === failed) return;
      tool.completed = true;
      tool.failed = failed;
      await this.#redraw(active, context);
      const record = { ...describe(active, tool), failed };
      log.debug('Tool progress AI Card updated (tool completed)', record);
    });
  }

  /** Marks every call as completed. The next call of the conversation starts a new card. */
  finalizeCard({ conversationId, accessToken, log }: UpdateContext): Promise<void> {
    return this.#queues.run(conversationId, async () => {
      const active = this.#activeCards.get(conversationId);
      if (!active) return;
      this.#activeCards.delete(conversationId);
      const { card, tools } = active;
      for (const tool of tools) tool.completed = true;
      card.accessToken = accessToken;
      await finishAICard(card, renderTools(tools), log);
      const record = { outTrackId: card.outTrackId, conversationId, tools: tools.length };
      log.debug('Tool progress AI Card finalized', record);
    });
  }

  /** Finalises all cards. */
  async close(log: CategoryLogger): Promise<void> {
    const open = Array.from(this.#activeCards, ([conversationId, { card }]) =>
      this.finalizeCard({ conversationId, accessToken: card.accessToken, log }),
    );
    await Promise.allSettled(open);
  }

  async #create(context: ToolCardContext): Promise<ToolProgressCard | undefined> {
    const card = await createAICard({ ...context, target: targetOf(context) });
    if (!card) return undefined;
    const active = { card, tools: [] };
    this.#activeCards.set(context.conversationId, active);
    return active;
  }

  async #redraw({ card, tools }: ToolProgressCard, context: UpdateContext): Promise<void> {
    card.accessToken = context.accessToken;
    await streamAICardContent(card, renderTools(tools), false, context.log);
  }
}

function targetOf({ isGroup, conversationId, userId }: ToolCardContext): CardTarget {
  return isGroup ? { type: 'group', openConversationId: conversationId } : { type: 'user', userId };
}

function renderTools(tools: readonly ToolEntry[]): string {
  return tools
    .map(({ toolName, detail, completed, failed }) => {
      const mark = failed ? '❌' : completed ? '✅' : '⏳';
      // Line breaks and back quotes would end the code span.
      const shown = detail.replace(/[`\s]+/g, ' ').trim();
      return `${mark} **${toolName}**${shown && ` \`${shown}\``}`;
    })
    .join('\n\n');
}

function describe(
  { card }: ToolProgressCard,
  { toolCallId, toolName }: Pick<ToolEntry, 'toolCallId' | 'toolName'>,
): Record<string, string> {
  return { outTrackId: card.outTrackId, toolCallId, toolName };
}
