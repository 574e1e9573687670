import type { ContentBlock, MessagesRequest } from './messages.ts';
import { isContextOverflow } from './server-errors.ts';

const minOutputTokens = 256;
/** The Messages API accepts no smaller thinking budget. */
const minThinkingBudget = 1024;

/**
 * Returns the request adapted to the server's rejection, or the same request if the reason is unrelated. Servers
 * do not announce their output limit or their support for thinking; they only reject.
 */
export function concede(request: MessagesRequest, reason: string): MessagesRequest {
  // An overflow message counts the input of this one request, which says nothing about the output limit.
  if (isContextOverflow(reason) || /input tokens/i.test(reason)) return request;
  if (/max_(?:completion_|output_)?tokens/.test(reason)) {
    const numbers = (reason.match(/(?<![\w-])\d+(?![\w-])/g) ?? []).map(Number);
    const possible = numbers.filter((n) => n >= minOutputTokens && n < request.max_tokens);
    return possible.length === 0 ? request : withShorterAnswer(request, Math.max(...possible));
  }
  if (!/thinking|budget_tokens/.test(reason) || !hasThinking(request)) return request;
  const mayAdapt = request.thinking?.type === 'enabled' && reason.includes('adaptive');
  return mayAdapt ? { ...request, thinking: { type: 'adaptive' } } : withoutThinking(request);
}

/** Returns whether the rejection applies to every request to the server, and not only to this conversation. */
export function isGeneral(reason: string): boolean {
  return !reason.includes('signature');
}

function withShorterAnswer(request: MessagesRequest, max_tokens: number): MessagesRequest {
  const { thinking } = request;
  if (thinking?.type !== 'enabled') return { ...request, max_tokens };
  const budget_tokens = Math.min(thinking.budget_tokens, Math.floor(max_tokens / 2));
  if (budget_tokens < minThinkingBudget) return withoutThinking({ ...request, max_tokens });
  return { ...request, max_tokens, thinking: { ...thinking, budget_tokens } };
}

function hasThinking({ thinking, messages }: MessagesRequest): boolean {
  return (
    Boolean(thinking) ||
    messages.some(({ content }) => typeof content !== 'string' && content.some(isThinking))
  );
}

function withoutThinking({ thinking: _thinking, ...request }: MessagesRequest): MessagesRequest {
  const messages = request.messages.map(({ role, content }) => ({
    role,
    content: typeof content === 'string' ? content : content.filter((block) => !isThinking(block)),
  }));
  return { ...request, messages };
}

function isThinking({ type }: ContentBlock): boolean {
  return type === 'thinking' || type === 'redacted_thinking';
}
