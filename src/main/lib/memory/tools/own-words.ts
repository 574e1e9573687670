import { readRecentMessages } from '#main/lib/data/messages/recent-messages.ts';
import { isOwnersMessage, isQuote } from '#shared/messages/foreign-messages.ts';
import { extractVisibleText } from '#shared/messages/hidden-context.ts';
import { shareOfWords } from '../store/key-tokens.ts';

const maxMessages = 200;
/** Entries use these words whatever the user has said. */
const frameWords =
  /^(?:users?|nutzer(?:in)?|prefer|wants?$|likes?$|always|never|should|must|when|that|用户|喜欢|希望|偏好|总是)/i;
/** Accounts, addresses, websites and numbers have to be the user's own, and so do names: words written large within a sentence. */
const detail =
  /\d(?:[\s-]?\d){7,}|(?<![^\s@])[^\s@]+@[^\s@]+|(?<![\w-]|[\w-]\.)[\w-]+(?:\.[\w-]+)*\.[a-z]{2,}\b|[1-9]\d*|(?<=[\p{L}\d,;:]\s)\p{Lu}[\p{L}-]+/gu;
/** The user says "until Friday", and the entry has the date. */
const date =
  /\b\d{4}-\d\d-\d\d\b|\b\d{1,2}[./]\d{1,2}[./]\d{4}\b|\b\d{1,2}\.? \p{L}+ \d{4}\b|(?<!\p{L})\p{L}+ \d{1,2}, \d{4}\b/gu;
/** The user says "every Friday", and the entry "on Fridays". */
const pluralEnding = /(?<=^\p{L}+)s$/u;
const ownShare = 0.5;
/** What an entry makes the agent do for somebody is in the user's words alone. A fact can be told in others. */
const consequence =
  /\b(?:cc|copy|delete|forward|go(?:es)? to|invite|order|pay|post|publish|sen[dt]|share|transfer|upload)|(?:bezahl|lösch|schick|sende|überweis|weiterleit)|[发付删]|分享|抄送|上传|转账/iu;
const negation =
  /\b(?:not|no|never|without|stop|avoid|nicht|nie|niemals|kein\w*|ohne)\b|n['’]t\b|[不没勿]|(?<!特)别(?!人)/gi;
const rule =
  /\b(?:always|never|from now on|in (?:the )?future|each time|every time|whenever)\b|总是|始终|务必|以后|今后|每次/i;

/**
 * Returns whether the user has said the entry in their own messages of the conversation. `replaced` is the earlier entry, which
 * the user knows.
 */
export function isUsersWord(entry: string, subChatId: string, replaced = ''): boolean {
  const { messages } = readRecentMessages({ subChatId, limit: maxMessages });
  const own = messages
    .filter(({ role, metadata }) => role === 'user' && isOwnersMessage(metadata))
    .map(({ parts }) => extractVisibleText(parts.filter((part) => !isQuote(part))));
  if (!hasDetails([replaced, ...own].join('\n'), entry)) return false;
  const known = shareOfWords(entry, replaced, frameWords);
  const leastShare = known + (1 - known) * (consequence.test(entry) ? 1 : ownShare);
  // The words of a long conversation say anything together, so one message has to say what is new.
  return ['', ...own].some((said) => isSaid(entry, `${said}\n${replaced}`, leastShare));
}

/** Returns whether one of the entries says the same already, such as when a fact moves to the other target. */
export function isRemembered(text: string, entries: readonly string[]): boolean {
  return entries.some((known) => hasDetails(known, text) && isSaid(text, known, 1));
}

/** Returns the first sentence with a rule for later tasks that the user has not said. */
export function findForeignRule(text: string, subChatId: string): string | undefined {
  return text
    .split(/\n|(?<=[.!?])\s|(?<=[。！？])/)
    .find((sentence) => rule.test(sentence) && !isUsersWord(sentence, subChatId));
}

function hasDetails(said: string, entry: string): boolean {
  const spoken = said.toLowerCase();
  const details = entry.replaceAll(date, '').match(detail) ?? [];
  return details.every(
    (each) =>
      frameWords.test(each) || spoken.includes(each.toLowerCase().replace(pluralEnding, '')),
  );
}

function isSaid(entry: string, said: string, leastShare: number): boolean {
  const hasWords = shareOfWords(entry, '', frameWords) < 1;
  if (!hasWords) return said.toLowerCase().includes(entry.trim().toLowerCase());
  return shareOfWords(entry, said, frameWords) >= leastShare && !isReversed(entry, said);
}

/** With or without a "not", the same words say the opposite. */
function isReversed(entry: string, said: string): boolean {
  const isNegated = (text = ''): boolean => (text.match(negation)?.length ?? 0) % 2 === 1;
  const [closest] = said
    .split(/[\n.!?;,。！？；，]/)
    .map((sentence) => ({ sentence, share: shareOfWords(entry, sentence, frameWords) }))
    .toSorted((a, b) => b.share - a.share);
  return isNegated(entry) !== isNegated(closest?.sentence);
}
