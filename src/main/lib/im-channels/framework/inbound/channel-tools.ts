import type { Dispose } from '#shared/async/disposable.ts';
import type { AgentChatFacade } from '../sessions/agent-chat-facade.ts';
import { createDelegateTool } from '../sessions/delegate-tool.ts';
import type { ImChatTargets } from '../sessions/im-chat-target.ts';
import { createSendMediaTool } from '../sessions/send-media-tool.ts';
import type { InboundEnvironment } from './inbound-environment.ts';
import type { ChannelAccess } from './inbound-services.ts';

interface Deps {
  channels: ChannelAccess;
  chats: AgentChatFacade;
  targets: ImChatTargets;
  environment: InboundEnvironment;
}

/** Offers the channel tools to the agents whose chats or tasks are connected to a conversation. */
export function registerChannelTools(deps: Deps): Dispose {
  const { channels, chats, targets, environment } = deps;
  const { getChatSessions, tools, assertDeliverableFile } = environment;
  const disposals = [
    getChatSessions().extensions.policies.register((policy, { chatId }) => ({
      ...policy,
      boundToIm: targets.getChatToolContext(chatId).boundToIm,
    })),
    tools.registerTool(createSendMediaTool({ channels, targets, assertDeliverableFile })),
    tools.registerTool(createDelegateTool({ targets, chats, getChatSessions })),
  ];
  return () => disposals.forEach((dispose) => dispose());
}
