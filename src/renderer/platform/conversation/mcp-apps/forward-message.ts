import { isRecord } from '#shared/json.ts';
import { sanitizePrompt } from '#shared/market-bridge/prefill.ts';

type ContentBlock = Readonly<Record<string, unknown>>;

interface ViewMessage {
  serverName: string;
  subChatId: string;
  content: readonly ContentBlock[];
  /** Whether the user has just clicked in the view. */
  isUserAction: boolean;
}

interface Host {
  suggestText: (text: string) => void;
  warn: (message: string, details: unknown) => void;
}

/** A longer text could hide a part of itself in the message box. */
const maxLength = 4000;

/** Builds a text from the blocks that a view has sent. */
export function buildTextOfMessage(content: readonly ContentBlock[]): string {
  const texts = content.map(describeBlock).filter((text) => text !== '');
  return texts.join('\n\n') || '[MCP App message]';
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
 * Puts a view's message into the message box, so that nothing is sent that the user has not read. The result tells the
 * view whether it was taken; the reason of a refusal is only logged.
 */
export function forwardMcpAppMessageToChat(
  { serverName, subChatId, content, isUserAction }: ViewMessage,
  { suggestText, warn }: Host,
): { isError?: true } {
  const text = buildTextOfMessage(content);
  if (isUserAction && text.length <= maxLength) {
    suggestText(sanitizePrompt(text));
    return {};
  }
  const error = isUserAction ? 'The message is too long' : 'The user has not clicked in the view';
  const fields = { serverName, subChat: subChatId.slice(-8), error };
  warn('Refused a message of an MCP App', fields);
  return { isError: true };
}
