import { redactDiagnosticText } from '#main/lib/diagnostics/redaction.ts';
import { parseSkillReference } from '#main/lib/extensions/skill-references/skill-references.ts';
import { cutText } from '#shared/cut-text.ts';
import { fileNameOf } from '#shared/files/file-name.ts';
import { toPlainAnswer } from '#shared/model-api/clean-answer.ts';
import { findMentionTokens, parseSkillMentionReference } from '#shared/messages/mention-tokens.ts';
import { stripProfileReferenceMentions } from '../prompt/reference-mentions.ts';

export const SESSION_TITLE_MAX_CHARS = 60;

/** A title needs only the start of a text, which may be a whole file. */
const maxSearchedForSecrets = 20_000;

/** The command of a plugin, such as "/planner:plan", before the user's own words. */
const pluginCommand = /^\/[^\s/:]+:\S+ (?=\S)/;

const titleLabel = /^(?:title|titel|标题)\s*[:：]\s*/i;
const internalMarker = /system-reminder|nk-agent-(?:content|image)|nuvikwork-\w+-context/i;

/**
 * Replaces file mentions with their names, and removes other mentions and secrets. If no text remains, returns the names
 * of what was mentioned.
 */
export function cleanMentionsForTitle(
  prompt: string,
  { maxLength = 50, ellipsis = false } = {},
): string {
  const text = stripProfileReferenceMentions(prompt);
  const capabilities = new Set<string>();
  const tasks = new Set<string>();
  let words = '';
  let position = 0;
  for (const { kind, body, start, end } of findMentionTokens(text)) {
    words += text.slice(position, start);
    position = end;
    const lastWord = body.slice(body.lastIndexOf(':') + 1).trim();
    if (kind === 'file' || kind === 'folder') words += fileNameOf(lastWord);
    else if (kind === 'skill') {
      const { runtimeName } = parseSkillMentionReference(body);
      capabilities.add(parseSkillReference(runtimeName)?.name ?? runtimeName);
    } else if (kind === 'plugin' || kind === 'mcp-server') capabilities.add(lastWord);
    else if (kind === 'task' && body.indexOf(':') > 0) {
      tasks.add(body.slice(body.indexOf(':') + 1).trim());
    }
  }
  const names = [capabilities, tasks].map((found) => [...found].filter(Boolean).join(', '));
  const ownWords = withoutSecrets(words + text.slice(position)).replace(pluginCommand, '');
  const title = ownWords || names.find(Boolean) || '';
  if (title.length <= maxLength) return title;
  return cut(title, maxLength) + (ellipsis ? '...' : '');
}

/** Returns the model's answer as a title, or null if it is empty or contains markup or hidden context. */
export function normalizeGeneratedSessionTitle(answer: unknown): string | null {
  if (typeof answer !== 'string' || internalMarker.test(answer)) return null;
  const [line = ''] = toPlainAnswer(answer).split('\n');
  const title = oneLine(
    oneLine(line.replace(titleLabel, ''))
      .replace(/^["'“]/, '')
      .replace(/["'”]$/, ''),
  );
  if (title.includes('```') || /<\/?[a-z][^<>]*>/i.test(title)) return null;
  if (title.length <= SESSION_TITLE_MAX_CHARS) return title || null;
  const start = cut(title, SESSION_TITLE_MAX_CHARS);
  const lastBlank = start.lastIndexOf(' ');
  return lastBlank > SESSION_TITLE_MAX_CHARS * 0.75 ? start.slice(0, lastBlank) : start;
}

/** Returns the start of the text on one line. Call it before `cut`, which could leave an unrecognisable part of a secret. */
export function withoutSecrets(text: string): string {
  return oneLine(redactDiagnosticText(cutText(text, maxSearchedForSecrets)));
}

export function oneLine(text: string): string {
  return text.replaceAll(/\s+/g, ' ').trim();
}

/** Truncates the text, leaving no space at its new end. */
export function cut(text: string, length: number): string {
  return cutText(text, length).trim();
}
