import { createPageLogger } from '#renderer/platform/logging/page-logger.ts';
import type { RpcApi } from '#renderer/platform/rpc/rpc-api.ts';
import { errorMessage } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import { mcpAppModelContextStore } from './model-context-store.ts';

type ContentBlock = Readonly<Record<string, unknown>>;

interface Turn {
  prompt: string;
  userMessageParts: { type: 'text'; text: string; literal: true }[];
}

interface ViewMessage {
  serverName: string;
  subChatId: string;
  content: readonly ContentBlock[];
  /** Throws if the view has been closed. */
  assertCurrent?: () => void;
}

/** A mention of a skill gives the agent instructions, which only the user may select. */
const skillMention = '@[skill:';

/** Builds a message from the blocks that a view has sent. Being literal, it cannot hold the host's own markup. */
export function buildTurnOfMessage(content: readonly ContentBlock[]): Turn {
  const texts = content.map(describeBlock).filter((text) => text !== '');
  if (texts.length === 0) texts.push('[MCP App message]');
  const prompt = texts.join('\n\n');
  return { prompt, userMessageParts: [{ type: 'text', text: prompt, literal: true }] };
}

function describeBlock(block: ContentBlock, index: number): string {
  if (isRecord(block) && block.type === 'text' && typeof block.text === 'string') {
    return block.text.trim();
  }
  const type = isRecord(block) && typeof block.type === 'string' ? block.type : undefined;
  const marker = `[${type ?? `unknown-${index + 1}`} block]`;
  try {
    return `${marker}\n${JSON.stringify(block, null, 2)}`;
  } catch {
    return marker;
  }
}

/**
 * Sends a view's message as the user's next one. The result tells the view whether it was sent; the reason of a
 * failure is only logged.
 */
export async function forwardMcpAppMessageToChat(
  { serverName, subChatId, content, assertCurrent }: ViewMessage,
  { chats, agent }: Pick<RpcApi, 'chats' | 'agent'>,
): Promise<{ isError?: true }> {
  const log = createPageLogger('McpApp');
  const subChat = subChatId.slice(-8);
  try {
    assertCurrent?.();
    const turn = buildTurnOfMessage(content);
    if (turn.userMessageParts.some(({ text }) => text.includes(skillMention))) {
      throw new Error('MCP App text cannot select privileged skills');
    }
    const target = await chats.getSubChat.query({ id: subChatId });
    if (!target) throw new Error(`Sub-chat not found: ${subChatId}`);
    assertCurrent?.();
    const { chat, chatId, mode } = target;
    const { worktreePath, additionalDirectories, outputDirectory } = chat;
    const mcpAppModelContext = mcpAppModelContextStore.get(subChatId);
    await agent.submitMessage.mutate({
      ...turn,
      isFromApp: true,
      subChatId,
      chatId,
      cwd: worktreePath ?? '',
      mode: mode === 'plan' ? 'plan' : 'agent',
      ...(additionalDirectories.length > 0 && { userSelectedDirectories: additionalDirectories }),
      ...(typeof outputDirectory === 'string' && { outputDirectory }),
      ...(mcpAppModelContext && { mcpAppModelContext }),
    });
    // The message is sent, so nothing below may report a failure: the view would send it again.
    if (mcpAppModelContext) mcpAppModelContextStore.clearSent(subChatId, mcpAppModelContext);
    const partCount = turn.userMessageParts.length;
    log.info('MCP App ui/message forwarded to chat', { serverName, subChat, partCount });
    return {};
  } catch (error) {
    const fields = { serverName, subChat, error: errorMessage(error) };
    log.error('Failed to forward MCP App ui/message', fields);
    return { isError: true };
  }
}
