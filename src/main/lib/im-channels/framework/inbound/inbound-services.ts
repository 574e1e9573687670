import { requireChatIdentityScope, runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { ChatAccount } from '#main/lib/task-tools/delegation.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { channelChanges } from '../identity/loaded-channels.ts';
import { admitMessage } from '../pairing/admission.ts';
import { createPairing } from '../pairing/create-pairing.ts';
import { listPeople } from '../pairing/list-people.ts';
import type { PairingManager } from '../pairing/pairing-manager.ts';
import { endForbiddenTurns, endFormerOwnersTurns } from '../pairing/end-forbidden-turns.ts';
import { PairingRemoval, type SetOwnAccount } from '../pairing/pairing-removal.ts';
import type { SeenRequest } from '../pairing/pending-requests.ts';
import type { InboundMessage } from '../plugins/inbound-message.ts';
import type { ChannelAccess } from '../runtime/channel-manager.ts';
import { AgentChatFacade } from '../sessions/agent-chat-facade.ts';
import { BindingRegistry } from '../sessions/binding-registry.ts';
import { broadcastChannelUiEvent } from '../sessions/channel-ui-events.ts';
import { readSender } from '../sessions/caller-context.ts';
import { ImBindings } from '../sessions/im-bindings.ts';
import { SqliteImChatSessionRepository } from '../sessions/im-chat-repository.ts';
import { ImChatTargets } from '../sessions/im-chat-target.ts';
import { SessionResolver } from '../sessions/session-resolver.ts';
import { BindCommands } from '../slash-commands/bind-commands.ts';
import { SlashCommands } from '../slash-commands/slash-commands.ts';
import { AutoReplies } from './auto-reply-sender.ts';
import { HandledMessages } from './handled-messages.ts';
import type { InboundEnvironment } from './inbound-environment.ts';
import { InboundHandler } from './inbound-handler.ts';
import { QuickReplies } from '../runtime/quick-replies.ts';
import { resumeQueueIfUserStopped } from './resume-queue.ts';
import { registerChannelTools } from './channel-tools.ts';

export interface InboundServicesDeps {
  channels: ChannelAccess;
  /** Returns whether the message answered a question that was waiting for its sender. */
  tryIntercept: (message: InboundMessage) => boolean;
  log: CategoryLogger;
}

export type InboundServices = ReturnType<typeof createInboundServices>;

/** Connects the services that receive messages, decide who may write, and find the chat for each conversation. */
export function createInboundServices(
  { channels, tryIntercept, log }: InboundServicesDeps,
  environment: InboundEnvironment,
) {
  const { getChatSessions, creation, windows, uploads } = environment;
  const getPlugin = (channelId: string) => channels.getPlugin(channelId);
  const broadcast: typeof broadcastChannelUiEvent = (event, payload) =>
    broadcastChannelUiEvent(event, payload, windows);
  const announceMessages = (subChatId: string): void =>
    windows.broadcastChatMessagesInvalidated({ subChatIds: [subChatId], reason: 'external' });

  const repository = new SqliteImChatSessionRepository();
  const chats = new AgentChatFacade({ repository, creation, broadcast, announceMessages, log });
  const bindings = new BindingRegistry({ chats, log });
  const targets = new ImChatTargets({ channels, chats, bindings });
  const quickReplies = new QuickReplies({ channels, log });
  const imBindings = new ImBindings({ chats, bindings, getPlugin, quickReplies, broadcast, log });

  const { pairings, pairingManager } = createPairing({
    channels,
    chats,
    broadcast,
    notify: environment.notifyOfPairingRequest,
    encryption: environment.encryption,
    log,
  });

  const mayUseBoundTask = (message: InboundMessage) => pairingManager.mayUseBoundTask(message);
  const isOwner: PairingManager['isOwner'] = (account) => pairingManager.isOwner(account);
  const sessions = new SessionResolver({ getPlugin, chats, mayUseBoundTask, log });
  const bindCommands = new BindCommands({
    sessions,
    chats,
    repository,
    bindings,
    imBindings,
    isOwner,
    log,
  });
  const commands = new SlashCommands({
    sessions,
    chats,
    createSubChat: environment.createNewSubChat,
    mayUseBoundTask,
    listSkills: environment.listSkills,
    isOwner,
    bindCommands,
    broadcast,
    quickReplies,
    log,
  });
  const mayWrite = (chatId: string): boolean => {
    const { imChatId = chatId } = bindings.getBinding(chatId) ?? {};
    const { channelId } = chats.getImChatSession(imChatId) ?? {};
    if (!channelId) return true;
    if (!channels.mayRun(channelId)) return false;
    // Settings that cannot be read forbid nothing.
    if (!channels.getConfig(channelId)) return true;
    const { needsPairing, isPaired } = pairingManager.checkChatPairingStatus(imChatId);
    return !needsPairing || isPaired;
  };
  const isConnected = (account: ChatAccount): boolean => {
    const { channelId } = account;
    const { config: facet } = getPlugin(channelId) ?? {};
    const config = channels.getConfig(channelId);
    // An organisation's policy, which may not have arrived yet, pauses nothing.
    if (!facet || !config) return channels.mayRun(channelId);
    return facet.isEnabled(facet.normalize(config)) && isOwner(readSender(account)!);
  };
  const pauseSchedules = (): Promise<void> =>
    environment.pauseOrphanedTasks(({ chatAccount, ...payload }) =>
      chatAccount && !isConnected(chatAccount)
        ? { ...payload, chatAccount: { ...chatAccount, isLost: true } }
        : undefined,
    );
  const endTurns = async (): Promise<void> => {
    await endForbiddenTurns(mayWrite, getChatSessions(), environment.inputs);
    await pauseSchedules();
  };
  const setOwnAccount: SetOwnAccount = async (channelId, accountKey, isOwn) => {
    const wasOwn = pairingManager.listOwnAccounts(channelId).includes(accountKey);
    pairingManager.setOwnAccount(channelId, accountKey, isOwn);
    if (!wasOwn || isOwn) return;
    await endFormerOwnersTurns(channelId, isOwner, getChatSessions());
    await pauseSchedules();
  };
  const handled = new HandledMessages({
    getState: (channelId) => channels.getState(channelId),
    hasInput: (inputId) => environment.inputs.getSubmission(inputId) !== null,
  });
  const autoReplies = new AutoReplies({ channels, getChatSessions, log });
  const handler = new InboundHandler({
    handled,
    tryIntercept,
    admit: (message) => admitMessage(message, { getPlugin, pairing: pairingManager, log }),
    isOwner,
    mayBeUnmarkedOwner: (message) => pairingManager.mayBeUnmarkedOwner(message),
    commands,
    sessions,
    uploads,
    submitter: { submit: (request) => getChatSessions().submitter.submit(request) },
    resumeQueueIfUserStopped: (subChatId, isFromOwner) =>
      resumeQueueIfUserStopped(subChatId, isFromOwner, { queue: getChatSessions().queue, log }),
    sendAutoReply: (...reply) => void autoReplies.send(...reply),
    quickReplies,
    log,
  });

  return {
    handleInboundEnvelope: handler.handleInboundEnvelope.bind(handler),
    /** Allows a sender or group to write, and answers the messages that have waited for it. */
    approvePendingRequest(channelId: string, bindingKey: string, seen: SeenRequest): void {
      handler.handleApprovedMessages(pairingManager.approve(channelId, bindingKey, seen));
    },
    handleNewSessionCommand: commands.handleNewSessionCommand.bind(commands),
    unbindImChat: imBindings.unbindImChat.bind(imBindings),
    pairingManager,
    /** Marks a person's account as the user's own, or no longer, which also ends what the agent does for it. */
    setOwnAccount,
    pairingRemoval: new PairingRemoval({
      channels,
      pairings,
      setOwnAccount,
      endTurns,
      log,
    }),
    pairings,
    /** Lists who may write to the agent, and which of the accounts are the user's own. */
    listPeople: (channelId?: string) =>
      listPeople({ channels, pairingManager, repository }, channelId),
    repository,
    chats,
    bindings,
    targets,

    /** Offers the channel tools, and ends what was asked by people who may no longer write, until disposed. */
    start(): Dispose {
      const scope = requireChatIdentityScope();
      const disposals = [
        registerChannelTools({ channels, chats, targets, isOwner, environment }),
        // The user may have deleted the channel, switched it off or closed it to strangers.
        channelChanges.on(() => {
          runWithChatIdentityScope(scope, endTurns).catch((error: unknown) =>
            log.warn('Failed to end forbidden turns', { error: errorMessage(error) }),
          );
        }),
      ];
      return () => disposeAll(disposals);
    },

    /** Forgets everything that belongs to the identity that leaves. */
    invalidateForIdentitySwitch(): void {
      bindings.clearBindings();
      pairingManager.invalidateIdentityCodes();
      handled.clear();
      bindCommands.clear();
    },
  };
}
