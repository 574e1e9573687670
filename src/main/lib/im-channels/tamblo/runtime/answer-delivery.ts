import type { CategoryLogger } from '#shared/logger.ts';
import type { PlatformSendAcknowledgement } from '../../delivery-commands/runtime-delivery-command.ts';
import { detachLocalFiles } from '../../framework/platform-adapter/local-references.ts';
import type { ToolProgressPresentation } from '../../framework/plugins/reply-records.ts';
import { defaultCardTemplateId } from '../cards/ai-card.ts';
import { createAICardForTarget } from '../cards/answer-card.ts';
import { type ToolCardContext, ToolProgressCardManager } from '../cards/tool-progress-cards.ts';
import { postProcessReplyContent } from '../media/reply-media.ts';
import { AnswerCards, answeringConversationOf, type GrowingAnswer } from './answer-cards.ts';
import type { DeliveryScope } from './delivery-scope.ts';
import { reportFailedFiles } from './media-replies.ts';
import { userIdOf } from './reply-context.ts';
import { sendText } from './text-replies.ts';

const toolLaneSuffix = ':tools';

/** Shows a turn in its conversation: the growing answer and, between its parts, the tools that ran. */
export class AnswerDelivery {
  readonly #log: CategoryLogger;
  readonly #answers: AnswerCards;
  readonly #tools = new ToolProgressCardManager();
  /** The calls of each conversation's turn that finished cards list. */
  readonly #listedTools = new Map<string, { turnKey: string; ids: Set<string> }>();

  constructor(log: CategoryLogger) {
    this.#log = log;
    this.#answers = new AnswerCards(log);
  }

  async show(scope: DeliveryScope): Promise<PlatformSendAcknowledgement> {
    const { command, config, target, request } = scope;
    const platformMessageId = await this.#answers.show({
      ...this.#describe(scope),
      text: command.text,
      createCard: async () => {
        await this.#tools.finalizeCard(toolContext(scope));
        const options = { channelId: scope.channelId, request };
        return (await createAICardForTarget(config, target, this.#log, options)) ?? undefined;
      },
    });
    return { accepted: true, platformMessageId, state: 'sent' };
  }

  /** Completes the growing answer, or sends the whole text if none has grown. */
  async finish(scope: DeliveryScope): Promise<PlatformSendAcknowledgement> {
    const { command, media } = scope;
    const answer = this.#describe(scope);
    const { cardId, rest } = await this.#answers.finish({ ...answer, text: command.text });
    await this.#endTools(scope, answer.turnKey);
    const text = rest.trim() ? await answer.prepare(rest.trimStart()) : '';
    const sent = text
      ? await sendText(scope, text)
      : { accepted: true, platformMessageId: cardId, state: 'sent' as const };
    return sent.accepted ? { ...sent, ...reportFailedFiles(media.failedFiles) } : sent;
  }

  /** Leaves the answer as far as it has grown. */
  async abandon(scope: DeliveryScope): Promise<void> {
    const answer = this.#describe(scope);
    await this.#answers.interrupt(answer);
    await this.#answers.finish({ ...answer, text: '' });
    await this.#endTools(scope, answer.turnKey);
  }

  async showTools(
    scope: DeliveryScope,
    { status, steps }: ToolProgressPresentation,
  ): Promise<PlatformSendAcknowledgement> {
    const answer = this.#describe(scope);
    const { conversationId, turnKey } = answer;
    if (this.#answers.isComplete(conversationId, turnKey)) return { accepted: true };
    const context = toolContext(scope);
    const listed = this.#listedTools.get(conversationId);
    const ids = listed?.turnKey === turnKey ? listed.ids : new Set<string>();
    this.#listedTools.set(conversationId, { turnKey, ids });

    let platformMessageId: string | undefined;
    for (const [index, { toolCallId = String(index), toolName, ...step }] of steps.entries()) {
      if (!ids.has(toolCallId)) {
        ids.add(toolCallId);
        await this.#answers.interrupt(answer);
        const tool = { toolCallId, toolName, detail: step.safeDetail ?? '' };
        platformMessageId = await this.#tools.onToolStart(context, tool);
      }
      if (step.state === 'completed' || step.state === 'failed') {
        await this.#tools.onToolComplete(context, toolCallId, step.state === 'failed');
      }
    }
    if (status !== 'running') await this.#tools.finalizeCard(context);
    return { accepted: true, platformMessageId, state: 'sent' };
  }

  async close(): Promise<void> {
    await Promise.allSettled([this.#answers.close(), this.#tools.close(this.#log)]);
  }

  async #endTools(scope: DeliveryScope, turnKey: string): Promise<void> {
    const conversationId = answeringConversationOf(scope.command);
    // A notice during a turn leaves the turn's tools alone.
    if (this.#listedTools.get(conversationId)?.turnKey !== turnKey) return;
    this.#listedTools.delete(conversationId);
    await this.#tools.finalizeCard(toolContext(scope));
  }

  #describe({
    command,
    config,
    accessToken,
    target,
    media,
  }: DeliveryScope): Omit<GrowingAnswer, 'text' | 'createCard'> {
    // Preparing a text sends its files, which must happen only once.
    const prepared = new Map<string, Promise<string>>();
    const prepare = async (text: string): Promise<string> => {
      const known = prepared.get(text) ?? postProcessReplyContent(text, config, media, this.#log);
      prepared.set(text, known);
      // What was not uploaded leads to this computer, where nobody in the chat can open it.
      return detachLocalFiles(await known).text;
    };
    const { lane, logicalMessageId = '' } = command;
    return {
      conversationId: answeringConversationOf(command),
      turnKey: (lane ?? logicalMessageId).replace(new RegExp(`${toolLaneSuffix}$`), ''),
      accessToken,
      prepare,
      atUsers: target.type === 'group' ? target.atUsers : undefined,
    };
  }
}

function toolContext({
  command,
  context,
  accessToken,
  robotCode,
  log,
  request,
}: DeliveryScope): ToolCardContext {
  return {
    conversationId: context.conversationId || command.conversationId,
    userId: userIdOf(context),
    accessToken,
    templateId: defaultCardTemplateId,
    isGroup: !context.isDirect,
    robotCode,
    log,
    request,
  };
}
