import { t } from '#main/lib/desktop/language.ts';
import { type MessageItem, MessageItemType } from './ilink/ilink-records.ts';

const mediaTypes: ReadonlySet<number> = new Set([
  MessageItemType.IMAGE,
  MessageItemType.VIDEO,
  MessageItemType.FILE,
]);

/** Returns the text of a message: what the user wrote, or else what the service understood of a voice message. */
export function bodyFromItemList(items: readonly MessageItem[] = []): string {
  for (const { type, text_item: written, voice_item: spoken, ref_msg: quoted } of items) {
    if (type === MessageItemType.TEXT && written?.text !== undefined) {
      const text = String(written.text);
      const quote = describeQuote(quoted);
      return quote ? `${renderQuote(quote)}\n${text}` : text;
    }
    if (type === MessageItemType.VOICE && spoken?.text) return spoken.text;
  }
  return '';
}

/** Returns the message that the user quotes, or "". */
export function quoteFromItemList(items: readonly MessageItem[]): string {
  const { ref_msg: quoted } = items.find(({ type }) => type === MessageItemType.TEXT) ?? {};
  const quote = describeQuote(quoted);
  return quote && renderQuote(quote);
}

function renderQuote(quote: string): string {
  return t('channels.weixin.quotedMessage', { quote });
}

function describeQuote(quoted: MessageItem['ref_msg']): string {
  const { title, message_item: item } = quoted ?? {};
  if (item && mediaTypes.has(item.type)) return '';
  return [title, item && bodyFromItemList([item])].filter(Boolean).join(' | ');
}
