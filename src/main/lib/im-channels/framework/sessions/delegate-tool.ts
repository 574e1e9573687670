import * as z from 'zod';
import type { ChatSessions } from '#main/lib/chat-sessions/create-chat-sessions.ts';
import {
  type BuiltinTool,
  defineBuiltinTool,
} from '#main/lib/host-tools/registry/builtin-tool-registry.ts';
import { everybody } from '#main/lib/host-tools/registry/tool-declaration.ts';
import { textResult } from '#main/lib/host-tools/registry/tool-results.ts';
import { delegate, describeSender } from '#main/lib/task-tools/delegation.ts';
import { cutText } from '#shared/cut-text.ts';
import { CodedError } from '#shared/errors.ts';
import { channelToolNames } from '#shared/im-channels/tool-names.ts';
import type { ImTurnCallerContext } from './caller-context.ts';
import type { AgentChatFacade } from './agent-chat-facade.ts';
import type { ImChatTargets } from './im-chat-target.ts';

interface Deps {
  targets: ImChatTargets;
  chats: Pick<AgentChatFacade, 'getChatExecutionTarget'>;
  getChatSessions: () => Pick<ChatSessions, 'sessions' | 'submitter'>;
}

const inputSchema = z.object({
  text: z.string().trim().min(1).max(20_000).describe('The complete request'),
});

const description =
  'Hands a request to the agent of the connected chat-app conversation. It works in that conversation, and its ' +
  'answer goes to the people there.';
const isolationNote =
  'Automatic replies back to the source task and reading its details are not available. Include all necessary ' +
  'context in the request; do not use this as a question-and-return workflow.';

/** Creates the tool by which a task starts work in the conversation that it is bound to. */
export function createDelegateTool({ targets, chats, getChatSessions }: Deps): BuiltinTool {
  return defineBuiltinTool({
    name: channelToolNames.delegate,
    title: 'askChatApp',
    icon: 'chat',
    subject: ({ text }) => text,
    findRecipient: ({ chatId }) => targets.nameTarget(chatId),
    audience: everybody,
    needsApproval: true,
    description: `${description}\n${isolationNote}`,
    input: inputSchema,
    isVisible: ({ boundToIm }) => boundToIm,
    async run({ text }, call) {
      const { sessions, submitter } = getChatSessions();
      const turn = sessions.getRunningTurn(call.subChatId);
      const { chat, target } = targets.resolveBoundImChatTarget(call.chatId, true);
      const subChatId = chats.getChatExecutionTarget(chat.chatId)?.latestSubChatId;
      if (!turn || !subChatId) throw new CodedError('MCP_CONVERSATION_UNAVAILABLE');
      const isDirect = target.conversationType === 'direct';
      const callerContext: ImTurnCallerContext = {
        source: 'im',
        text: cutText(text, 100),
        senderName: '',
        // In a group nobody has asked, so only the desktop user may answer the turn's questions.
        senderId: (isDirect && chat.storedContext.fromId) || '',
        hasImage: false,
        hasFile: false,
        channelId: target.channelId,
        conversationId: target.conversationId,
        conversationType: target.conversationType,
        replyContext: target.opaqueRoute,
        deliveryPurpose: 'proactive',
        delegation: delegate(turn),
      };
      const { queued } = await submitter.submit({
        chatId: chat.chatId,
        subChatId,
        source: 'im',
        prompt: text,
        callerContext,
        userMessageMetadata: describeSender(turn),
      });
      return textResult(JSON.stringify({ success: true, queued }));
    },
  });
}
