import { expect, it } from 'vitest';
import { extractExternalArtifactReferences } from '#shared/artifacts/external-references.ts';
import {
  splitArtifactContextText,
  stripHiddenChatContextBlocks,
  stripSdkInjectedBlocks,
} from './hidden-context.ts';
import { takeReminders } from './marked-text.ts';
import { findMentionTokens } from './mention-tokens.ts';
import { createPhraseTest } from './search-snippet.ts';

// Each of these texts would take a pattern that searches to the end from each mark longer than the test may run.
it.each<[string, string, (text: string) => unknown, unknown]>([
  ['reminders', '<system-reminder>', (text) => takeReminders(text).reminders, []],
  ['hidden reminders', '<system-reminder>', (text) => stripSdkInjectedBlocks(text).length, 2 ** 20],
  [
    'hidden blocks',
    '<writing-comment>',
    (text) => stripHiddenChatContextBlocks(text).length,
    2 ** 20,
  ],
  [
    'unfinished blocks',
    '<canvas-selection-context ',
    (text) => stripHiddenChatContextBlocks(text).length,
    2 ** 20,
  ],
  [
    'artifact context',
    '<nk-agent-content>\n<nuvikwork-page-context>',
    (text) => splitArtifactContextText(text).blocks,
    [],
  ],
  ['page context', '<nuvikwork-page-context>', extractExternalArtifactReferences, []],
  ['mentions', '@[file:local:', findMentionTokens, []],
  ['links', '[a](b', createPhraseTest('b b'), false],
])('is soon done with a text that repeats the beginning of %s', (_what, mark, read, expected) => {
  expect(read(mark.repeat(2 ** 17).slice(0, 2 ** 20))).toEqual(expected);
});
