import { expect, test } from 'vitest';
import { normalizeAgentAttachmentInput } from './attachment-input.ts';
import { messagePartsToAgentResponseInput } from './response-input.ts';

const source = { type: 'path', path: 'C:/a.txt' };
const image = { type: 'image_url', image_url: { url: 'https://a.test/a.png' } } as const;

test.each<[object, string]>([
  [{ source: 'a' }, 'Invalid attachment source'],
  [{ source: { ...source, size: 1 } }, 'Invalid attachment source fields'],
  [{ source: { type: 'path', path: 'a.txt' } }, 'requires an absolute local path'],
  [{ source: { type: 'url', url: 'file:///a' } }, 'requires an absolute local path'],
  [{ source, size: 1 }, 'Invalid attachment input fields'],
  [{ source, filename: 'a'.repeat(181) }, 'Invalid attachment filename'],
  [{ source, filename: '../a' }, 'Invalid attachment filename'],
])('refuses the attachment %j', (input, message) => {
  expect(() => normalizeAgentAttachmentInput({ type: 'input_file', ...input })).toThrow(message);
});

test('converts parts to input items in order and drops blank text', () => {
  const [message] = messagePartsToAgentResponseInput([
    { type: 'text', text: 'See ' },
    { type: 'link', text: 'this', href: 'https://a.test' },
    image,
    { type: 'text', text: ' ' },
    { type: 'data-file', data: { filePath: 'C:/a.txt' } },
  ]);
  const file = normalizeAgentAttachmentInput({ type: 'input_file', source });
  const text = { type: 'input_text', text: 'See [this](https://a.test)' };
  expect(message?.content).toEqual([text, image, file]);
  expect(messagePartsToAgentResponseInput([])).toEqual([]);
});
