import type { TeamsQuote } from './activity.ts';

/** What Teams puts into the text in place of a quoted message. */
const placeholder = /<(?:quoted|attachment)\b[^<>]*>(?:\s*<\/(?:quoted|attachment)>)?/gi;
const rememberedMessages = 500;

interface KnownMessage {
  text: string;
  timestamp?: string;
  isAssistant?: boolean;
}

/** Remembers the latest messages, because Teams often quotes one without its text. */
export class RecentTeamsMessages {
  readonly #messages = new Map<string, KnownMessage>();

  get(messageId: string): KnownMessage | undefined {
    return this.#messages.get(messageId);
  }

  add(messageId: string | undefined, message: KnownMessage): void {
    if (!messageId || !message.text) return;
    this.#messages.set(messageId, message);
    const [oldest] = this.#messages.keys();
    if (this.#messages.size > rememberedMessages) this.#messages.delete(oldest!);
  }
}

export interface RenderedQuote {
  finalText: string;
  hadQuote: boolean;
  resolution?: string;
}

/** Puts the quoted message before the text, in a form that the agent understands. */
export function resolveAndRenderQuote(
  { quote }: { quote?: TeamsQuote },
  text: string,
  recent: Pick<RecentTeamsMessages, 'get'>,
): RenderedQuote {
  const own = text.replaceAll(placeholder, '').trim();
  if (!quote) return { finalText: own, hadQuote: false };
  const resolved = resolveQuote(quote, recent);
  const block = renderQuote(resolved);
  const finalText = own ? `${block}\n\n${own}` : block;
  return { finalText, hadQuote: true, resolution: resolved.resolution };
}

function resolveQuote(quote: TeamsQuote, recent: Pick<RecentTeamsMessages, 'get'>): TeamsQuote {
  const isComplete = quote.resolution !== 'unresolved' && quote.text;
  const known = !isComplete && quote.messageId ? recent.get(quote.messageId) : undefined;
  if (!known) return quote;
  return {
    ...quote,
    text: known.text,
    timestamp: quote.timestamp || known.timestamp,
    authorName: quote.authorName || (known.isAssistant ? 'Bot' : undefined),
    resolution: 'local-cache',
  };
}

function renderQuote(quote: TeamsQuote): string {
  const { type, messageId = '', authorName, authorId, timestamp = '', resolution, text } = quote;
  const isForwarded = type === 'forwarded';
  const label = isForwarded ? 'Teams forwarded message' : 'Teams quoted message';
  if (resolution === 'unresolved' || !text) {
    return `[${label} unresolved]\nid: ${messageId}\n[/${label} unresolved]`;
  }
  const author = authorName || authorId || (isForwarded ? 'Unknown' : 'sender');
  return [
    `[${label}]`,
    `id: ${messageId}`,
    `${isForwarded ? 'from' : 'author'}: ${author}`,
    `time: ${timestamp}`,
    'text:',
    text,
    `[/${label}]`,
  ].join('\n');
}
