import { badgeTypes, sharedPageBadge } from './halvo-format.ts';

interface BadgeValue {
  value: string;
  /** The position after the badge. */
  end: number;
}

// The length is limited because an unclosed badge would otherwise be searched to the end of its line each time.
const typedBadge = new RegExp(String.raw`\[(?:${badgeTypes.join('|')}):([^\]\n]{1,2000})\]`, 'y');
const typedPrefix = new RegExp(String.raw`\[(?:${badgeTypes.join('|')}):|${sharedPageBadge}`, 'y');
const plainBadge = /\[([^\]\n]{1,2000})\]/y;
const bareUrl = /https?:\/\/[^\s"'<>]+/iy;
/** Text in Chinese or Japanese often follows an address without a space. */
const addressEnd = /[ \t\n\r@]|[^\0-\u2E7F]/;

/** Replaces Halvo's references to files, skills and pages with the names that users know, each after its "@". */
export function decodeHalvoInlineBadges(text: string): string {
  let result = '';
  let position = 0;
  for (let at = text.indexOf('@'); at !== -1; at = text.indexOf('@', Math.max(at + 1, position))) {
    const badge = isReferenceBadgeBoundary(text, at) ? parseBadge(text, at + 1) : undefined;
    if (!badge) continue;
    result += text.slice(position, at + 1) + badge.value;
    position = badge.end;
  }
  return result + text.slice(position);
}

/** Returns the address of a shared page at `start`, without the text that follows it. */
function parseShareHtmlBadgeValue(text: string, start: number): BadgeValue | undefined {
  const value = match(bareUrl, text, start)?.[0];
  if (value === undefined) return undefined;
  const suffix = value.toLowerCase().lastIndexOf('.html');
  if (suffix === -1) return { value, end: start + value.length };
  let length = suffix + '.html'.length;
  if (/[?#]/.test(value.charAt(length))) {
    const rest = value.slice(length).search(addressEnd);
    length = rest === -1 ? value.length : length + rest;
  }
  return { value: value.slice(0, length), end: start + length };
}

/** The "@" of an e-mail address begins no badge. */
function isReferenceBadgeBoundary(text: string, at: number): boolean {
  return at === 0 || !/[\w.+-]/.test(text.charAt(at - 1));
}

function parseBadge(text: string, start: number): BadgeValue | undefined {
  if (text.startsWith(sharedPageBadge, start)) {
    return parseShareHtmlBadgeValue(text, start + sharedPageBadge.length);
  }
  const pattern = match(typedPrefix, text, start) ? typedBadge : plainBadge;
  const found = match(pattern, text, start);
  return found && { value: found[1]!, end: start + found[0].length };
}

function match(pattern: RegExp, text: string, start: number): RegExpExecArray | undefined {
  pattern.lastIndex = start;
  return pattern.exec(text) ?? undefined;
}
