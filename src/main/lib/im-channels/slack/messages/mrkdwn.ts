import slackify from 'slackify-markdown';
import {
  hasLongParagraph,
  invisibleBlank,
  limitNesting,
} from '#shared/messages/markdown-limits.ts';

/**
 * Mentions of a person, channel links and links, each with an optional label. Special mentions such as `<!channel>` are
 * left out: a text that the agent quotes, or somebody else's command, must not call everybody in the user's name.
 */
const slackToken = /^<(?:[@#][A-Z0-9]+|(?:https?:\/\/|mailto:|tel:)[^<>|\s]+)(?:\|[^<>]*)?>$/;
const anyToken = /(<[^<>]*>)/;
const entities = { '&amp;': '&', '&lt;': '<', '&gt;': '>' } as const;
const fence = '```';
export const codeBlock = /^[ \t]*(`{3,})[^]*?(?:^[ \t]*\1|$(?![^]))/gm;
/** Matches the comment that the library puts between two lists, or before some blocks of code. Slack would show it. */
const separator = /\n[> ]*\n[> ]*<!---->(?=\n)/g;

/** Escapes a line for Slack, except for the tokens in angle brackets that Slack itself interprets. */
export function escapeSlackMrkdwnLine(line: string): string {
  if (!/[&<>]/.test(line)) return line;
  return line
    .split(anyToken)
    .map((part) => (slackToken.test(part) ? part : escapeSlackText(part)))
    .join('');
}

export function unescapeSlackText(text: string): string {
  return text.replace(/&(?:amp|lt|gt);/g, (entity) => entities[entity as keyof typeof entities]);
}

/** Converts Markdown to Slack's own format. */
export function toSlackMrkdwn(markdown: string): string {
  if (hasLongParagraph(markdown.replaceAll(codeBlock, ''))) return escapeSlackText(markdown);
  // The library escapes plain text only, so that markup in code would be interpreted.
  const source = limitNesting(markdown).replaceAll(codeBlock, (code) =>
    code.replaceAll(/&(?=(?:amp|lt|gt);)/g, '&amp;'),
  );
  const converted = slackify(source).replaceAll(invisibleBlank, '');
  const text = unescapeSlackText(converted.replaceAll(separator, ''));
  const lines = text.trimEnd().split('\n');
  return fenceTables(lines.map(escapeSlackMrkdwnLine)).join('\n');
}

/** Slack has no tables in its text format. In a code block, the columns of a table at least stay aligned. */
function fenceTables(lines: string[]): string[] {
  let isInCode = false;
  let isInTable = false;
  const fenced: string[] = [];
  for (const line of [...lines, '']) {
    if (line.startsWith(fence)) isInCode = !isInCode;
    const isRow = !isInCode && line.startsWith('|');
    if (isRow !== isInTable) fenced.push(fence);
    isInTable = isRow;
    fenced.push(line);
  }
  return fenced.slice(0, -1);
}

/** Escapes everything, so that no part of the text is interpreted. */
export function escapeSlackText(text: string): string {
  return text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;');
}
