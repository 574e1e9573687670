import { isDelegatedByOther } from '#main/lib/task-tools/delegation.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import type { PairingManager } from '../pairing/pairing-manager.ts';
import type { AgentChatFacade } from '../sessions/agent-chat-facade.ts';
import { createDelegateTool } from '../sessions/delegate-tool.ts';
import type { ImChatTargets } from '../sessions/im-chat-target.ts';
import { createSendMediaTool } from '../sessions/send-media-tool.ts';
import { readSender } from '../sessions/caller-context.ts';
import type { InboundEnvironment } from './inbound-environment.ts';
import type { ChannelAccess } from '../runtime/channel-manager.ts';

interface Deps {
  channels: ChannelAccess;
  chats: AgentChatFacade;
  targets: ImChatTargets;
  /** Returns whether the account belongs to the signed-in user. */
  isOwner: PairingManager['isOwner'];
  environment: InboundEnvironment;
}

/**
 * Offers the channel tools to the agents whose chats or tasks are connected to a conversation, and gives the turns of
 * the user's own accounts the owner's rights.
 */
export function registerChannelTools(deps: Deps): Dispose {
  const { channels, chats, targets, isOwner, environment } = deps;
  const { getChatSessions, tools, assertDeliverableFile } = environment;
  const disposals = [
    getChatSessions().extensions.policies.register((policy, { chatId, source, callerContext }) => {
      const { boundToIm } = targets.getChatToolContext(chatId);
      // The user may have taken the mark back while the message was waiting.
      const sender = source === 'im' ? readSender(callerContext) : undefined;
      const isFromOwner = sender && isOwner(sender) && !isDelegatedByOther(callerContext);
      return { ...policy, boundToIm, ...(isFromOwner && { requester: 'owner' as const }) };
    }),
    tools.registerTool(createSendMediaTool({ channels, targets, assertDeliverableFile })),
    tools.registerTool(createDelegateTool({ targets, chats, getChatSessions })),
  ];
  return () => disposeAll(disposals);
}
