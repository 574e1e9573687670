import { expect, test } from 'vitest';
import {
  AGENT_CONTENT_MAX_BYTES,
  AGENT_CONTENT_MAX_PARTS,
  normalizeAgentContent,
  normalizeAgentContentBody,
  normalizeAgentContentInput,
} from './agent-content-records.ts';

const text = (words: unknown) => ({ type: 'text', text: words });
const image = (url: unknown, detail?: string) => ({
  type: 'image_url',
  image_url: { url, ...(detail && { detail }) },
});

test('content of an application passes as it is, and cannot change afterwards', () => {
  const content = [text(' '), image('data:image/svg+xml;base64,QUJD', 'low')];
  const record = {
    id: 'a',
    title: 'x'.repeat(8192),
    content,
    version: '1',
    createdAt: '2026-01-01',
    updatedAt: '2026-01-02T10:00:00Z',
  };
  const normalized = normalizeAgentContent(record);
  expect(normalized).toEqual(record);
  expect(Object.isFrozen((normalized.content[1] as { image_url: object }).image_url)).toBe(true);
  expect(() => normalizeAgentContent({ ...record, updatedAt: 'soon' })).toThrow('timestamps');
  expect(() => normalizeAgentContent({ ...record, owner: 'me' })).toThrow(TypeError);
  expect(() => normalizeAgentContent({ ...record, title: 'x'.repeat(8193) })).toThrow('title');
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
