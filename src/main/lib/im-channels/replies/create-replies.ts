import { requireChatIdentityScope, runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { assessOpenToolBudget } from '#main/lib/agent-engines/auxiliary/tool-budget.ts';
import { getChatSessions } from '#main/lib/chat-sessions/chat-sessions.ts';
import type { ChatSessions } from '#main/lib/chat-sessions/create-chat-sessions.ts';
import {
  type AgentTurnEventStream,
  agentTurnEventStream,
} from '#main/lib/chat-sessions/turn-events/agent-turn-event-stream.ts';
import { type ChatWorkspaces, chatWorkspaces } from '#main/lib/data/workspaces/chat-workspaces.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { runtimeInteractionCoordinator } from '#main/lib/permissions/interactions/interaction-coordinator.ts';
import { respondWithSensitiveCheck } from '#main/lib/security/typed-replies.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { channelChanges } from '../framework/identity/loaded-channels.ts';
import { RecentResults } from '../framework/platform-adapter/recent-results.ts';
import type { ChannelStateStore } from '../framework/plugins/channel-plugin.ts';
import { AnswerDelivery } from './answer-delivery.ts';
import type { ReplyChannels } from './channel-access.ts';
import { assertDeliverableFile } from '../framework/media/deliverable-files.ts';
import { LiveReplies } from './live-replies.ts';
import { OpenReplies } from './open-replies.ts';
import { followPresentedFiles } from './presented-files.ts';
import { ImPermissionBridge } from './questions/im-permission-bridge.ts';
import {
  type RecentResolutions,
  type ReplyApprovals,
  TurnQuestions,
} from './questions/turn-questions.ts';
import { ReplyDelivery } from './reply-delivery.ts';
import { ReplyDispatcher } from './reply-dispatcher.ts';
import { followDiscardedInputs, hasAsker, TurnFollower } from './turn-follower.ts';

interface Deps {
  channels: ReplyChannels;
  /** What a channel of the current identity keeps between starts. */
  stateOf: (channelId: string) => ChannelStateStore;
  /** Adds a notice to the task that the user sees in the desktop window. */
  appendImDeliveryNotice: (notice: { subChatId: string; text: string; channelId: string }) => void;
}

/** The parts of the application that the replies follow. */
export interface ReplyEnvironment {
  getChatSessions: () => Pick<ChatSessions, 'sessions' | 'extensions' | 'queue'>;
  turnEvents: Pick<AgentTurnEventStream, 'subscribe'>;
  interactions: ConstructorParameters<typeof TurnQuestions>[0]['interactions'];
  approvals: ReplyApprovals;
  assessBudget: typeof assessOpenToolBudget;
  /** Fires with the id of a channel whose status has changed. */
  onChannelChanged: typeof channelChanges.on;
  uploads: Pick<ChatWorkspaces, 'copyToUploads'>;
  assertDeliverableFile: typeof assertDeliverableFile;
  retryDelaysMs?: readonly number[];
  readingTimeMs?: number;
}

export interface Replies {
  replyDispatcher: ReplyDispatcher;
  imPermissionBridge: ImPermissionBridge;
  /** Follows the turns of the current identity until disposed. */
  start: () => Dispose;
}

/** Connects the services that bring answers and questions to the conversations of the chat platforms. */
export function createReplies(
  { channels, stateOf, appendImDeliveryNotice }: Deps,
  environment = getApplicationEnvironment(),
): Replies {
  const log = createCategoryLogger('ImReplies');
  const { getChatSessions, turnEvents, interactions, approvals } = environment;
  const { onChannelChanged, retryDelaysMs, readingTimeMs = 2000 } = environment;
  const resolutions: RecentResolutions = new RecentResults();
  const openReplies = new OpenReplies(stateOf);
  const delivery = new ReplyDelivery({ channels, onChannelChanged, retryDelaysMs, log });
  const answers = new AnswerDelivery({
    delivery,
    assertDeliverableFile: environment.assertDeliverableFile,
    appendImDeliveryNotice,
    log,
  });
  const live = new LiveReplies({ channels, delivery, log });
  const bridge = new ImPermissionBridge({
    channels,
    delivery,
    hasPendingRequest: (subChatId) => interactions.snapshot(subChatId).length > 0,
    getRecentResolution: (id) => resolutions.get(id),
    readingTimeMs,
    log,
  });
  const dispatcher = new ReplyDispatcher({
    channels,
    delivery,
    live,
    answers,
    openReplies,
    bridge,
    log,
  });
  const follower = new TurnFollower({
    dispatcher,
    live,
    openReplies,
    turnEvents,
    getChatSessions,
  });
  const questions = new TurnQuestions({
    bridge,
    dispatcher,
    live,
    interactions,
    approvals,
    assessBudget: environment.assessBudget,
    getChatId: (subChatId) => getChatSessions().sessions.getRunningTurn(subChatId)?.chatId,
    uploads: environment.uploads,
    stopTask: (subChatId) => getChatSessions().sessions.cancel(subChatId, 'system'),
    log,
  });

  return {
    replyDispatcher: dispatcher,
    imPermissionBridge: bridge,
    start() {
      const { extensions, queue } = getChatSessions();
      const disposals = [
        follower.start(),
        questions.start(requireChatIdentityScope(), resolutions),
        reportInterruptions(dispatcher, { channels, onChannelChanged, log }),
        followPresentedFiles({
          channels,
          dispatcher,
          delivery,
          assertDeliverableFile: environment.assertDeliverableFile,
        }),
        extensions.policies.register(letAskerAnswer),
        followDiscardedInputs(queue, dispatcher),
      ];
      return () => disposeAll(disposals);
    },
  };
}

/** Tells, whenever a channel has connected, the conversations whose answers were cut off or did not arrive. */
function reportInterruptions(
  dispatcher: Pick<ReplyDispatcher, 'reportInterruptedReplies'>,
  {
    channels,
    onChannelChanged,
    log,
  }: Pick<Deps, 'channels'> & Pick<ReplyEnvironment, 'onChannelChanged'> & { log: CategoryLogger },
): Dispose {
  const scope = requireChatIdentityScope();
  return onChannelChanged((channelId) => {
    const report = async (): Promise<void> => {
      if (channels.getStatus(channelId) !== 'connected') return;
      await dispatcher.reportInterruptedReplies(channelId);
    };
    runWithChatIdentityScope(scope, report).catch((error: unknown) => {
      log.warn('Failed to report interrupted replies', { error: errorMessage(error) });
    });
  });
}

function getApplicationEnvironment(): ReplyEnvironment {
  return {
    getChatSessions,
    turnEvents: agentTurnEventStream,
    interactions: runtimeInteractionCoordinator,
    approvals: {
      respond: (response, surface) =>
        respondWithSensitiveCheck(response, { origin: 'im', isUnattended: true, surface }),
    },
    assessBudget: assessOpenToolBudget,
    onChannelChanged: channelChanges.on,
    uploads: chatWorkspaces,
    assertDeliverableFile,
  };
}

/** The person who asked answers in the conversation. The window can still answer first. */
const letAskerAnswer: Parameters<ChatSessions['extensions']['policies']['register']>[0] = (
  policy,
  { source, callerContext },
) =>
  source === 'im' && hasAsker(callerContext) && policy.approvals.answeredBy !== 'none'
    ? { ...policy, approvals: { ...policy.approvals, answeredBy: 'source' } }
    : policy;
