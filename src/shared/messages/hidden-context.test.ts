import { expect, test } from 'vitest';
import { wrapAgentContentText as wrap } from './agent-content.ts';
import {
  extractVisibleText,
  isSystemNotification,
  readAgentContentDisplay,
  splitArtifactContextText,
  stripHiddenChatContextBlocks,
} from './hidden-context.ts';
import { renderPageContextBlock } from './page-context.ts';
import type { MessagePart } from './parts.ts';

const page = '<nuvikwork-page-context>Page</nuvikwork-page-context>';
const annotation = '<nuvikwork-annotation-context>{"annotationId": "a"}';
const resource = { resourceType: 'page', resourceId: '7', targetUrl: 'https://docs.example/7' };
const reminder = '<system-reminder>Note</system-reminder>';
const text = (value: string): MessagePart => ({ type: 'text', text: value });

test('splits artifact context into one block per element, including unclosed ones', () => {
  expect(splitArtifactContextText(`Hi${wrap(`${annotation}\n${page}`)}${wrap('Other')}`)).toEqual({
    text: `Hi${wrap('Other')}`,
    blocks: [wrap(annotation), wrap(page)],
  });
});

test('a hidden section ends at the first ordinary line', () => {
  const message = `One\n\n\n${wrap('x')}\n [ Chat Context ] \n- id: 7\n\nTwo\n- kept: yes\n[Other]`;
  expect(stripHiddenChatContextBlocks(message)).toBe('One\n\nTwo\n- kept: yes\n[Other]');
});

test('separates visible text from displayable agent content', () => {
  const parts = [text(`Hi${reminder}`), text(wrap('Quote')), text(wrap(page))];
  expect(extractVisibleText(parts)).toBe('Hi');
  expect(readAgentContentDisplay(parts)).toEqual({ textReferences: ['Quote'], imageParts: [] });
});

test.each<[string, MessagePart[], boolean]>([
  ['page context alone', [text(wrap(page))], true],
  ['page context and a word', [text(`${wrap(page)}Hi`)], false],
  ['a reference to an annotation', [text(wrap(annotation))], false],
  ['a selected online resource', [text(wrap(renderPageContextBlock([resource])))], false],
  ['displayable agent content', [text(wrap('Quote'))], false],
  ['a reminder', [text(reminder)], true],
  ['a reminder that the user typed', [{ type: 'text', text: reminder, literal: true }], false],
  ['a reminder and a file', [text(reminder), { type: 'data-file', data: {} }], false],
  ['the compact command', [text('/compact')], true],
])('classifies %s', (_name, parts, expected) => {
  expect(isSystemNotification({ role: 'user', parts, metadata: {} })).toBe(expected);
});
