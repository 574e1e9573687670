import type { ContentBlock, MessagesRequest } from '#shared/model-api/messages.ts';

const leastAnswer = 256;
/** The Messages API knows no smaller budget for thinking. */
const leastThinking = 1024;

/**
 * What is left to ask after a refusal; the same request when the reason is another. Servers do not announce
 * how much their models write or whether they think: they refuse.
 */
export function concede(request: MessagesRequest, reason: string): MessagesRequest {
  if (reason.includes('max_tokens')) {
    const numbers = (reason.match(/\d+/g) ?? []).map(Number);
    const possible = numbers.filter((n) => n >= leastAnswer && n < request.max_tokens);
    return possible.length === 0 ? request : withShorterAnswer(request, Math.max(...possible));
  }
  if (!/thinking|budget_tokens/.test(reason) || !hasThinking(request)) return request;
  const mayAdapt = request.thinking?.type === 'enabled' && reason.includes('adaptive');
  return mayAdapt ? { ...request, thinking: { type: 'adaptive' } } : withoutThinking(request);
}

/** Whether the reason holds for every request to the server, and not only for this conversation. */
export function isGeneral(reason: string): boolean {
  return !reason.includes('signature');
}

function withShorterAnswer(request: MessagesRequest, max_tokens: number): MessagesRequest {
  const { thinking } = request;
  if (thinking?.type !== 'enabled') return { ...request, max_tokens };
  const budget_tokens = Math.min(thinking.budget_tokens, Math.floor(max_tokens / 2));
  if (budget_tokens < leastThinking) return withoutThinking({ ...request, max_tokens });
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
