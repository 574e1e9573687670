import { expect, test } from 'vitest';
import {
  AGENT_CONTENT_MAX_BYTES,
  AGENT_CONTENT_MAX_PARTS,
  normalizeAgentContentBody,
  normalizeAgentContentInput,
} from './agent-content-records.ts';

const text = (words: unknown) => ({ type: 'text', text: words });
const image = (url: unknown, detail?: string) => ({
  type: 'image_url',
  image_url: { url, ...(detail && { detail }) },
});

test('refuses content that is too large', () => {
  const large = { title: 'x', content: 'é'.repeat(AGENT_CONTENT_MAX_BYTES / 2) };
  expect(() => normalizeAgentContentInput(large)).toThrow('Agent content is too large');
});

test.each([
  [' ', 'Agent content is empty'],
  [[text(' '), text('')], 'Agent content is empty'],
  [[], 'Invalid Agent content part count'],
  [5, 'Invalid Agent content part count'],
  [Array(AGENT_CONTENT_MAX_PARTS + 1).fill(text('a')), 'Invalid Agent content part count'],
  [[text(5)], 'Invalid text content part'],
  [[image('file:///etc/passwd')], 'Invalid image URL'],
  [[image('data:text/html;base64,QUJD')], 'Invalid image URL'],
  [[image('https://example.com/a.png', 'huge')], 'Invalid image detail'],
  [[{ type: 'audio' }], 'Invalid Agent content part type'],
])('the body %j is refused', (body, message) => {
  expect(() => normalizeAgentContentBody(body)).toThrow(message);
});
