import { cardLocales, type CardText, translateCard } from './card-texts.ts';
import { optimizeMarkdownStyle } from './markdown-style.ts';

interface MarkdownElement extends Partial<CardText> {
  tag: 'markdown';
  content: string;
  text_size?: 'notation';
}

interface CollapsibleElement {
  tag: 'collapsible_panel';
  expanded: boolean;
  header: { title: MarkdownElement };
  elements: MarkdownElement[];
}

export type CardElement = MarkdownElement | CollapsibleElement;

export interface CardContent {
  config: { wide_screen_mode: true; update_multi: true; locales: typeof cardLocales };
  elements: CardElement[];
}

interface CompleteCardOptions {
  text: string;
  reasoningText?: string;
  reasoningElapsedMs?: number;
  elapsedMs?: number;
  isError?: boolean;
  isAborted?: boolean;
}

/** The platform refuses a card with a picture that was not uploaded to it, so other pictures become links. */
const foreignImage =
  /!\[([^[\]\n]*)\]\((?!img_)((?:(?!!\[)[^)\s])+)(?:[^\S\n](?:(?!!\[)[^)\n])*)?\)/g;

export function buildCardContent(
  state: string,
  options: Partial<CompleteCardOptions> = {},
): CardContent {
  const { text = '', reasoningText } = options;
  switch (state) {
    case 'thinking':
      return buildThinkingCard();
    case 'streaming':
      return buildStreamingCard(text, reasoningText);
    case 'complete':
      return buildCompleteCard({ ...options, text });
    default:
      throw new Error(`Unknown card state: ${state}`);
  }
}

function buildThinkingCard(): CardContent {
  return createCard([notation((t) => t('channels.feishu.card.thinking'))]);
}

/** Shows the answer so far, or the reasoning while there is no answer yet. */
export function buildStreamingCard(text: string, reasoningText?: string): CardContent {
  if (text) return createCard([answerElement(text)]);
  if (!reasoningText) return createCard([]);
  const reasoning = replaceForeignImages(reasoningText);
  return createCard([notation((t) => t('channels.feishu.card.reasoningThinking', { reasoning }))]);
}

function buildCompleteCard(options: CompleteCardOptions): CardContent {
  const { text, reasoningText, reasoningElapsedMs, elapsedMs, isError, isAborted } = options;
  const elements: CardElement[] = [];
  if (reasoningText) elements.push(reasoningPanel(reasoningText, reasoningElapsedMs));
  if (text.trim()) elements.push(answerElement(text));
  // A card that was not seen growing took no time.
  if (elapsedMs !== undefined && elapsedMs >= 1000) {
    const duration = formatDuration(elapsedMs);
    const key = isAborted ? 'aborted' : isError ? 'failed' : 'done';
    elements.push(notation((t) => t(`channels.feishu.card.${key}`, { duration })));
  }
  return createCard(elements);
}

function createCard(elements: CardElement[]): CardContent {
  return {
    config: { wide_screen_mode: true, update_multi: true, locales: cardLocales },
    elements,
  };
}

function answerElement(text: string): MarkdownElement {
  return { tag: 'markdown', content: optimizeMarkdownStyle(replaceForeignImages(text)) };
}

function notation(read: Parameters<typeof translateCard>[0]): MarkdownElement {
  return { tag: 'markdown', ...translateCard(read), text_size: 'notation' };
}

function reasoningPanel(reasoningText: string, elapsedMs: number | undefined): CollapsibleElement {
  const title = notation((t) =>
    elapsedMs === undefined
      ? t('channels.feishu.card.reasoning')
      : t('channels.feishu.card.reasoningFor', { duration: formatDuration(elapsedMs) }),
  );
  const content = replaceForeignImages(reasoningText);
  return {
    tag: 'collapsible_panel',
    expanded: false,
    header: { title },
    elements: [{ tag: 'markdown', content, text_size: 'notation' }],
  };
}

function replaceForeignImages(markdown: string): string {
  return markdown.replaceAll(foreignImage, (_image, label: string, url: string) =>
    label ? `[${label}](${url})` : url,
  );
}

function formatDuration(milliseconds: number): string {
  const seconds = milliseconds / 1000;
  if (seconds < 60) return `${seconds.toFixed(1)}s`;
  return `${Math.floor(seconds / 60)}m ${Math.round(seconds % 60)}s`;
}
