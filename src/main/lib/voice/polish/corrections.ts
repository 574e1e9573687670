import { scanMemoryContent } from '#main/lib/memory/store/threat-scan.ts';
import { cutText } from '#shared/cut-text.ts';
import { maxHotwordLength } from '#shared/voice/voice-words.ts';
import { countVoiceInputHotwordOccurrences, normalizeHotwordKey } from '../words/hotwords.ts';
import type { InputSnapshot } from './learning-jobs.ts';

export const MAX_MEMORIES = 3;
export const MAX_MEMORY_CHARS = 200;
const maxSpanLength = 80;
const maxNameWords = 4;

/** Returns the passage of the inserted text that the user has changed. */
export function getChangedInsertedSpan(insertedText: string, finalText: string): string {
  return getChangedSpans(insertedText, finalText)[0];
}

/** Returns what the user has put in its place. */
export function getChangedFinalSpan(insertedText: string, finalText: string): string {
  return getChangedSpans(insertedText, finalText)[1];
}

/** Describes the corrections that put in a known word, which the speech server has missed although it was told of it. */
export function collectExistingHotwordMissMemories(
  { rawText = '', insertedText, finalText }: InputSnapshot,
  hotwords: readonly string[],
): string[] {
  const memories: string[] = [];
  const used = new Set<string>();
  const span = cleanCandidateText(getChangedInsertedSpan(insertedText, finalText), maxSpanLength);
  for (const hotword of hotwords) {
    if (memories.length >= MAX_MEMORIES) break;
    const word = cleanCandidateText(hotword, maxHotwordLength);
    const key = normalizeHotwordKey(word);
    const isMissed =
      includesLearningText(finalText, word) &&
      !includesLearningText(insertedText, word) &&
      !includesLearningText(rawText, word);
    if (!isMissed || used.has(key) || !isSafeLearnedVoiceHotword(word)) continue;
    const memory = span
      ? `语音输入中“${span}”曾被修正为“${word}”，相似上下文优先使用“${word}”。`
      : `语音输入相似上下文优先使用“${word}”。`;
    used.add(key);
    memories.push(cleanCandidateText(memory, MAX_MEMORY_CHARS));
  }
  return memories;
}

/** Returns whether a word may be learned: a name or a term, but no sentence, number, address or password. */
export function isSafeLearnedVoiceHotword(text: string): boolean {
  return (
    text.length >= 2 &&
    text.length <= maxHotwordLength &&
    /\p{L}/u.test(text) &&
    text.split(' ').length <= maxNameWords &&
    !/\d{5}|[\n!,:;<=>?@\\{|}。！，：；？]|\/\//u.test(text) &&
    !/(?<!\S)(?=\S*\d)(?=\S*[a-z])(?=\S*[A-Z])\S{12}/.test(text) &&
    scanMemoryContent(text) === null
  );
}

/** Returns the text on one line, without control characters, and cut to the length. */
export function cleanCandidateText(text: string, maxLength: number): string {
  return cutText(text.replaceAll(/[\s\p{Cc}\p{Cs}]+/gu, ' ').trim(), maxLength).trim();
}

export function includesLearningText(text: string, word: string): boolean {
  return countVoiceInputHotwordOccurrences(text, word) > 0;
}

function getChangedSpans(insertedText: string, finalText: string): [string, string] {
  const [inserted, final] = [insertedText, finalText].map(normalizeComparableText) as [
    string,
    string,
  ];
  if (inserted === '' || final === '') return ['', ''];
  const shorter = Math.min(inserted.length, final.length);
  let prefix = 0;
  while (prefix < shorter && inserted[prefix] === final[prefix]) prefix++;
  let suffix = 0;
  while (suffix < shorter - prefix && inserted.at(-1 - suffix) === final.at(-1 - suffix)) suffix++;
  const changed = [
    inserted.slice(prefix, inserted.length - suffix),
    final.slice(prefix, final.length - suffix),
  ];
  // A word beside the change is a part of it only if the change begins or ends within that word.
  const cutsFirstWord = changed.some((text) => isAsciiTokenChar(text[0]));
  const cutsLastWord = changed.some((text) => isAsciiTokenChar(text.at(-1)));
  const widen = (text: string): string => {
    let start = prefix;
    let end = text.length - suffix;
    while (cutsFirstWord && start > 0 && isAsciiTokenChar(text[start - 1])) start--;
    while (cutsLastWord && end < text.length && isAsciiTokenChar(text[end])) end++;
    return text.slice(start, end).trim();
  };
  return [widen(inserted), widen(final)];
}

/** Other scripts than the Latin one are not widened: in Chinese every character may be a word. */
function isAsciiTokenChar(character = ''): boolean {
  return /^[\w'-]$/.test(character);
}

function normalizeComparableText(text: string): string {
  return text.normalize('NFC').replaceAll(/\s+/gu, ' ').trim();
}
