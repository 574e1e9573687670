import { runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { assessOpenToolBudget } from '#main/lib/agent-engines/auxiliary/tool-budget.ts';
import { t } from '#main/lib/desktop/language.ts';
import type { DefaultRuntimeInteractionCoordinator } from '#main/lib/permissions/interactions/interaction-coordinator.ts';
import type { PendingApprovals } from '#main/lib/permissions/interactions/pending-approvals.ts';
import { describeOutside, type OutsideApproval } from '#main/lib/security/outside-approval.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type { PendingInteraction } from '#shared/chat-session/interactions.ts';
import { errorMessage } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { renderQuotes } from '../../framework/plugins/inbound-envelope.ts';
import type { RecentResults } from '../../framework/platform-adapter/recent-results.ts';
import type { LiveReplies } from '../live-replies.ts';
import type { ReplyDispatcher } from '../reply-dispatcher.ts';
import type { ReplyWatch } from '../reply-watch.ts';
import { type AnswerMaterialDeps, hasMaterial, readAnswerMaterial } from './answer-material.ts';
import { readBudgetChoice, readChoices, readDecision } from './answer-words.ts';
import { type AskedConversation, type GivenAnswer, keyOf } from './asked-conversation.ts';
import type { ImPermissionBridge } from './im-permission-bridge.ts';
import { formatQuestion, formatToolBudgetPrompt } from './question-texts.ts';

export interface ReplyApprovals {
  /** Applies an answer. `decisionSurface` is the id of the channel that it comes from. */
  respond: (...answer: Parameters<PendingApprovals['respond']>) => boolean | Promise<boolean>;
}

interface Deps {
  bridge: ImPermissionBridge;
  dispatcher: Pick<ReplyDispatcher, 'getWatch' | 'sendStandaloneNotice'>;
  live: Pick<LiveReplies, 'continueBelow'>;
  interactions: Pick<
    DefaultRuntimeInteractionCoordinator,
    'disableQuestionAutoSelect' | 'onChanged' | 'onSettled' | 'snapshot'
  >;
  approvals: ReplyApprovals;
  /** Says in a few sentences how a turn with many tool calls gets on, or returns "". */
  assessBudget: typeof assessOpenToolBudget;
  getChatId: AnswerMaterialDeps['getChatId'];
  uploads: AnswerMaterialDeps['uploads'];
  /** Ends the conversation's turn. The messages that wait behind it follow. */
  stopTask: (subChatId: string) => void;
  log: CategoryLogger;
}

/** Every platform shows so much in one card. A longer request is decided in the window. */
export const maxQuestionLength = 2000;

/** How the latest requests were decided. */
export type RecentResolutions = RecentResults<{ approved: boolean }>;

/** Passes everything that the turns of chat platforms wait for to their conversations, one question at a time. */
export class TurnQuestions {
  readonly #deps: Deps;
  /** The request that each conversation of a platform is asked about. Several tasks can share one. */
  readonly #asking = new Map<string, string>();
  /** The open requests whose conversations know that they are decided in the window. */
  readonly #announced = new Set<string>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Answers apply to the turns of this identity. */
  start(scope: LocalIdentityScope, resolutions: RecentResolutions): Dispose {
    const { interactions, bridge } = this.#deps;
    const stopRequests = interactions.onChanged(() => this.#askOpen(scope));
    const stopAnswers = interactions.onSettled(({ interaction, resolution }) => {
      const { subChatId, interactionKey } = interaction;
      this.#announced.delete(interactionKey);
      const [conversation] =
        Array.from(this.#asking).find(([, asked]) => asked === interactionKey) ?? [];
      if (conversation === undefined) return;
      this.#asking.delete(conversation);
      if (resolution.settlementReason === 'resolved')
        resolutions.set(interactionKey, { approved: resolution.approved });
      bridge.clearMatchingInteractions(subChatId, interactionKey);
      this.#askOpen(scope);
    });
    this.#askOpen(scope);
    return () => {
      stopRequests();
      stopAnswers();
      this.#asking.clear();
      this.#announced.clear();
    };
  }

  #askOpen(scope: LocalIdentityScope): void {
    try {
      runWithChatIdentityScope(scope, () => {
        for (const interaction of this.#deps.interactions.snapshot()) this.#askNext(interaction);
      });
    } catch (error) {
      // The user has signed out, and the turns end.
      this.#logFailure(error);
    }
  }

  #askNext(interaction: PendingInteraction): void {
    const watch = this.#deps.dispatcher.getWatch(interaction.subChatId);
    const conversation = watch && keyOf(watch.target);
    if (!conversation || watch.completing) return;
    if (interaction.answeredBy !== 'source') {
      this.#pointToWindow(watch, interaction);
      return;
    }
    if (this.#asking.has(conversation)) return;
    this.#asking.set(conversation, interaction.interactionKey);
    this.#ask(watch, interaction).catch((error: unknown) => this.#logFailure(error));
  }

  /** Tells whoever waits for an answer, once, that the owner has to decide on their computer. */
  #pointToWindow({ target, askerIds }: ReplyWatch, { interactionKey }: PendingInteraction): void {
    // Nobody in the conversation has asked if a task has sent a message into a group.
    const isAwaited = askerIds.length > 0 || target.conversationType === 'direct';
    if (!isAwaited || this.#announced.has(interactionKey)) return;
    this.#announced.add(interactionKey);
    const { opaqueRoute: replyContext, ...place } = target;
    const notice = t('channels.permission.inWindow');
    void this.#deps.dispatcher.sendStandaloneNotice({ ...place, replyContext }, notice);
  }

  #logFailure(error: unknown): void {
    const data = { error: errorMessage(error) };
    this.#deps.log.warn('Failed to ask a question in a conversation', data);
  }

  #ask(watch: ReplyWatch, interaction: PendingInteraction): Promise<void> {
    const { opaqueRoute: replyContext, ...target } = watch.target;
    const { subChatId, askerIds } = watch;
    const toolUseId = interaction.interactionKey;
    const conversation = { subChatId, toolUseId, ...target, replyContext, askerIds };
    if (interaction.kind === 'question') return this.#askQuestions(conversation, interaction);
    if (interaction.kind === 'budget') return this.#askForBudget(conversation, interaction);
    const question = describeOutside(interaction, maxQuestionLength);
    if (question) return this.#askPermission(conversation, question);
    this.#pointToWindow(watch, interaction);
    return Promise.resolve();
  }

  async #askPermission(conversation: AskedConversation, question: OutsideApproval): Promise<void> {
    const { bridge, approvals } = this.#deps;
    const { toolUseId, channelId, subChatId } = conversation;
    const instruction = t('channels.permission.replyOptions');
    const answer = await this.#untilText(conversation, () =>
      bridge.handlePermissionChunk({ ...conversation, ...question, instruction }),
    );
    if (answer === undefined) return;
    const decision = readDecision(answer.text);
    if (decision === 'stop') {
      this.#deps.stopTask(subChatId);
      return;
    }
    const approved = decision === 'allow';
    const quotes = renderQuotes(answer.message ?? {});
    const reason = [quotes, answer.text].filter(Boolean).join('\n\n');
    const message = decision === undefined ? reason : undefined;
    await approvals.respond({ kind: 'approval', toolUseId, approved, message }, channelId);
  }

  async #askQuestions(
    conversation: AskedConversation,
    { questions = [], toolInput }: PendingInteraction,
  ): Promise<void> {
    const { bridge, approvals, interactions } = this.#deps;
    const { toolUseId, channelId } = conversation;
    const answers: Record<string, string | string[]> = {};
    for (const question of questions) {
      const answer = await this.#untilText(
        conversation,
        () => bridge.askText(conversation, formatQuestion(question), { takesFiles: true }),
        question.question,
      );
      if (answer === undefined) return;
      // The recommended answers would also replace this one.
      interactions.disableQuestionAutoSelect(toolUseId);
      const choices = answer.text ? readChoices(question, answer.text) : [];
      const material = await this.#readMaterial(conversation, answer, question.question);
      answers[question.responseKey] = material ? [choices, material].flat() : choices;
    }
    const updatedInput = { ...toolInput, answers };
    await approvals.respond(
      { kind: 'approval', toolUseId, approved: true, updatedInput },
      channelId,
    );
  }

  async #askForBudget(
    conversation: AskedConversation,
    { budget }: PendingInteraction,
  ): Promise<void> {
    const { bridge, approvals, assessBudget } = this.#deps;
    const { toolUseId, subChatId, channelId } = conversation;
    const { limit = 0, recentTools = [] } = budget ?? {};
    const assessment = await assessBudget({ toolUseId, subChatId });
    // Somebody can have answered in the window meanwhile.
    if (this.#asking.get(keyOf(conversation)) !== toolUseId) return;
    let prompt = formatToolBudgetPrompt(limit, limit, recentTools, assessment);
    for (;;) {
      const answer = await bridge.askText(conversation, prompt);
      if (answer === undefined) return;
      this.#continueBelow(conversation);
      const choice = readBudgetChoice(answer.text);
      if (choice) {
        await approvals.respond({ kind: 'budget', toolUseId, choice }, channelId);
        return;
      }
      prompt = t('channels.permission.budgetReplyOptions');
    }
  }

  /** A message that holds nothing answers nothing, so the user is asked again. */
  async #untilText(
    conversation: AskedConversation,
    ask: () => Promise<GivenAnswer | undefined>,
    question = '',
  ): Promise<GivenAnswer | undefined> {
    const options = { takesFiles: question !== '' };
    const { bridge } = this.#deps;
    let answer = await ask();
    while (answer?.text === '' && !hasMaterial(answer, question)) {
      answer = await bridge.askText(conversation, t('channels.permission.askAgain'), options);
    }
    if (answer !== undefined) this.#continueBelow(conversation);
    return answer;
  }

  #readMaterial(
    conversation: AskedConversation,
    answer: GivenAnswer,
    question: string,
  ): Promise<string> {
    const { bridge, getChatId, uploads, log } = this.#deps;
    const explain = (text: string): void => void bridge.sendMessage(conversation, text);
    const { subChatId } = conversation;
    const deps = { getChatId, uploads, explain, log };
    return readAnswerMaterial(answer, { subChatId, question }, deps);
  }

  /** Whoever has answered looks for the result below. */
  #continueBelow({ subChatId }: AskedConversation): void {
    const { dispatcher, live } = this.#deps;
    const watch = dispatcher.getWatch(subChatId);
    if (watch) live.continueBelow(watch);
  }
}
