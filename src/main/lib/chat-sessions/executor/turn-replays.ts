import { getChatIdentityScope, waitForChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { SessionModelRouteService } from '#main/lib/agent-engines/session-routes/session-model-route-service.ts';
import type { StoredMessage } from '#main/lib/data/messages/stored-message.ts';
import type { TurnInputParams } from '#main/lib/data/turn-inputs/turn-input.ts';
import type { ReplayTurnInput } from '#shared/chat-session/submit-message.ts';
import { CodedError } from '#shared/errors.ts';
import { getUserMessageText } from '#shared/messages/inline-parts.ts';
import { hasAgentOutput, isSteeredMessage } from '#shared/messages/message.ts';
import type { UserMessagePart } from '#shared/messages/parts.ts';
import type { AgentWorkspaces } from '../executor/engine-sessions.ts';
import { readSessionRecord } from '../turns/session-record.ts';
import type { RunningTurns } from '../turns/running-turns.ts';
import type { TurnDispatcher } from '../turns/turn-dispatcher.ts';
import { readForModel } from '../replay/checkpoint-messages.ts';
import { buildEmptyTurnReplayHistory } from '../replay/empty-replay-history.ts';
import { hasPassedPromptChecks } from '../turns/prompt-approval.ts';
import {
  findLatestReplayTarget,
  getCronReplayContext,
  readReplayContext,
  resolveSubmissionCwd,
} from './replay-target.ts';
import type { ReplayTarget, SessionTranscripts } from '../replay/session-transcripts.ts';

interface Deps {
  dispatcher: Pick<TurnDispatcher, 'executeNow' | 'runSubChatSerial'>;
  turns: Pick<RunningTurns, 'isFree'>;
  routes: Pick<SessionModelRouteService, 'resolveSessionRoute'>;
  transcripts: Pick<SessionTranscripts, 'resolveTurnReplayUserId' | 'canRecoverEmptyTurnReplay'>;
  workspaces: Pick<AgentWorkspaces, 'getChatDirectory'>;
}

/** Runs a conversation's latest turn again. */
export class TurnReplays {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Starts a turn that replaces the message's answer. A refusal changes nothing. */
  replayTurn({ chatId, subChatId, userMessageId, mode }: ReplayTurnInput): Promise<void> {
    const { dispatcher, turns, workspaces } = this.#deps;
    return dispatcher.runSubChatSerial(subChatId, async () => {
      const cwd = resolveSubmissionCwd(subChatId, chatId, workspaces);
      const { target, messages } = findLatestReplayTarget(subChatId, userMessageId);
      if (!turns.isFree(subChatId)) throw new CodedError('SESSION_BUSY');
      const {
        delegation,
        turnInputSource = 'desktop',
        ...context
      } = readReplayContext(chatId, target);
      const cronContext = getCronReplayContext(chatId, target);
      const replay = await this.#planRewind({ subChatId, cwd, message: target }, messages);
      await waitForChatIdentityScope(getChatIdentityScope());
      // Another turn may have come and gone while the transcript was read.
      findLatestReplayTarget(subChatId, userMessageId);
      const parts = target.parts as UserMessagePart[];
      const { runtimeReminders = [] } = { ...context, ...cronContext };
      const turn = dispatcher.executeNow({
        ...context,
        turnInputSource,
        chatId,
        subChatId,
        userMessageId,
        mode,
        prompt: getUserMessageText(parts),
        cwd: '',
        userMessageParts: parts,
        callerContext: { source: 'desktop', ...(delegation && { delegation }) },
        replay,
        ...cronContext,
        runtimeReminders: [...runtimeReminders, ...describeAdditions(target, messages)],
      });
      if (!turn) throw new CodedError('SESSION_BUSY');
    });
  }

  async #planRewind(
    place: Pick<ReplayTarget, 'subChatId' | 'cwd' | 'message'>,
    messages: readonly StoredMessage[],
  ): Promise<TurnInputParams['replay']> {
    const { transcripts } = this.#deps;
    const { subChatId, message } = place;
    const { sessionId } = readSessionRecord(subChatId);
    if (!sessionId || !(await this.#rewindsTranscript(subChatId))) return undefined;
    const index = messages.indexOf(message);
    const target: ReplayTarget = {
      ...place,
      sessionId,
      previousAnswer: messages.slice(0, index).findLast(({ role }) => role === 'assistant'),
      sdkUserMessageUuid: message.metadata.sdkMessageUuid ?? message.id,
    };
    if (await transcripts.canRecoverEmptyTurnReplay(target)) {
      return { history: buildEmptyTurnReplayHistory(messages, message.sequence - 1) };
    }
    // A message without an answer may never have reached the transcript, and must still be replayable.
    if (!messages.slice(index).some(hasAgentOutput)) return undefined;
    return { engineUserId: await transcripts.resolveTurnReplayUserId(target) };
  }

  /** Returns false for the engines that replay in a new session. */
  async #rewindsTranscript(subChatId: string): Promise<boolean> {
    // The turn resolves the route again, and reports a failure where the user is looking.
    const resolved = await this.#deps.routes.resolveSessionRoute(subChatId).catch(() => undefined);
    return resolved?.route.harness === 'dovri-cli';
  }
}

/** Tells the agent what the user had added while it wrote the earlier answer, because that holds for the new one too. */
function describeAdditions(question: StoredMessage, messages: readonly StoredMessage[]): string[] {
  const added = messages.filter(
    ({ sequence, metadata }) =>
      sequence > question.sequence && isSteeredMessage(metadata) && hasPassedPromptChecks(metadata),
  );
  if (added.length === 0) return [];
  const texts = added.map((message) => readForModel(message));
  return [['The user has added to this message:', ...texts].join('\n')];
}
