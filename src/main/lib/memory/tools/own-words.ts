import { readRecentMessages } from '#main/lib/data/messages/recent-messages.ts';
import type { StoredMessage } from '#main/lib/data/messages/stored-message.ts';
import { isOwnersMessage, isQuote } from '#shared/messages/foreign-messages.ts';
import { extractVisibleText } from '#shared/messages/hidden-context.ts';
import { isToolPart } from '#shared/messages/message-accumulator.ts';
import type { MessagePart } from '#shared/messages/parts.ts';
import { builtinToolPrefix } from '#shared/mcp/tool-names.ts';
import { shareOfWords } from '../store/key-tokens.ts';

const maxMessages = 200;
/** Entries use these words whatever the user has said. */
const frameWords =
  /^(?:users?|prefer|wants?$|likes?$|always|never|should|must|when|that|用户|喜欢|希望|偏好|总是)/;
/** Where something goes has to be the user's own word for word: addresses, websites, accounts and telephone numbers. */
const destination = /[^\s@]+@[^\s@]+|\b[\w-]+(?:\.[\w-]+)*\.[a-z]{2,}\b|\d(?:[\s-]?\d){7,}/gi;
/** The user says "until Friday", and the entry has the date. */
const date = /\b\d{4}-\d\d-\d\d\b|\b\d{1,2}[./]\d{1,2}[./]\d{4}\b/g;
const ownShare = 0.5;
const negation =
  /\b(?:not|no|never|without|stop|avoid|nicht|nie|niemals|kein\w*|ohne)\b|n['’]t\b|[不没勿]|(?<!特)别(?!人)/gi;
const rule =
  /\b(?:always|never|from now on|in (?:the )?future|each time|every time|whenever)\b|总是|始终|务必|以后|今后|每次/i;
/** These tools show the agent nothing that others have written. A connector's tool can have such a name, too. */
const silentTools = new RegExp(
  `^(?:${builtinToolPrefix})?(?:memory|memory_search|memory_get|AskUserQuestion|TodoWrite|Thinking|Write|Edit)$`,
);

/** The conversations whose agent has read foreign text since the application started. An answer is stored with a delay. */
const readers = new Set<string>();

export function noteToolUse(subChatId: string, toolName: string): void {
  if (!silentTools.test(toolName)) readers.add(subChatId);
}

/** Says whose words an entry is made of. */
export interface Origin {
  /** True if the user has said it in the conversation. */
  isUsers: boolean;
  /** True if a file, page, message or program may have suggested it. */
  mayBeForeign: boolean;
}

/** Compares an entry with what was said in the conversation. `replaced` is the earlier entry, which the user knows. */
export function findOrigin(entry: string, subChatId: string, replaced = ''): Origin {
  const { messages } = readRecentMessages({ subChatId, limit: maxMessages });
  const own = messages
    .filter(({ role, metadata }) => role === 'user' && isOwnersMessage(metadata))
    .map(({ parts }) => extractVisibleText(parts.filter((part) => !isQuote(part))));
  const isUsers = isSaid(entry, own, replaced);
  const mayBeForeign = !isUsers && (readers.has(subChatId) || messages.some(hasForeignText));
  return { isUsers, mayBeForeign };
}

/** Returns the first sentence with a rule for later tasks that a file, page, message or program may have suggested. */
export function findForeignRule(text: string, subChatId: string): string | undefined {
  return text
    .split(/\n|(?<=[.!?])\s|(?<=[。！？])/)
    .find((sentence) => rule.test(sentence) && findOrigin(sentence, subChatId).mayBeForeign);
}

/** The words of a long conversation say anything together, so one message has to say it. */
function isSaid(entry: string, messages: string[], replaced: string): boolean {
  const spoken = [replaced, ...messages].join('\n').toLowerCase();
  const destinations = entry.toLowerCase().replaceAll(date, '').match(destination) ?? [];
  if (!destinations.every((each) => spoken.includes(each))) return false;
  return ['', ...messages].some((said) => {
    const known = `${said}\n${replaced}`;
    return shareOfWords(entry, known, frameWords) >= ownShare && !isReversed(entry, known);
  });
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

function hasForeignText({ role, parts, metadata }: StoredMessage): boolean {
  if (role === 'user') {
    return !isOwnersMessage(metadata) || parts.some((part) => isQuote(part) || !isTyped(part));
  }
  return parts.some((part) => isToolPart(part) && !silentTools.test(part.toolName));
}

function isTyped({ type }: MessagePart): boolean {
  return type === 'text' || type === 'link';
}
