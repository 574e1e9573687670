import { expect, test } from 'vitest';
import type { MessagePart } from '#shared/messages/parts.ts';
import { formatMessageBodyForExport } from './message-body.ts';
import { sanitizeExportValue } from './part-text.ts';

test('message parts are formatted as Markdown and as plain text', () => {
  const parts: MessagePart[] = [
    { type: 'text', text: 'Hello' },
    { type: 'text', text: '' },
    { type: 'text', text: '', content: [{ text: 'One' }, { text: 'Two' }] } as MessagePart,
    { type: 'data-image', data: { url: 'https://a.example/b.png', mediaType: 'image/png' } },
    { type: 'data-file', data: { filePath: '/a/b.pdf' } },
    { type: 'file-content', filePath: '/a/c.txt', content: 'inside' },
    { type: 'pasted-text-content', content: 'Pasted' },
    { type: 'permission-result', id: '1', toolName: 'AutoReview', approved: false, command: 'ls' },
    { type: 'error', errorText: 'Broken' },
  ];
  expect(formatMessageBodyForExport(parts, 'text')).toBe(
    `Hello
One
Two
[attachment: image https://a.example/b.png (image/png)]
[attachment: file /a/b.pdf]
[attached file content: /a/c.txt]
[pasted text]
Pasted
[auto review denied: ls]
[error: Broken]
`,
  );
  expect(formatMessageBodyForExport(parts.slice(3, 5), 'markdown')).toBe(
    '> Attachment: image `https://a.example/b.png` (image/png)\n\n> Attachment: file `/a/b.pdf`\n\n',
  );
});

test('tool calls and thoughts are exported as text', () => {
  const call = { toolCallId: 'call', state: 'output-available' } as const;
  const parts: MessagePart[] = [
    { ...call, type: 'tool-Thinking', toolName: 'Thinking', input: { text: 'Read it first.' } },
    {
      ...call,
      type: 'tool-Read',
      toolName: 'Read',
      input: { file_path: 'a.md', limit: 2 },
      output: '```\ncode\n```',
    },
    {
      ...call,
      type: 'tool-nuvikwork_mcp_tool_call',
      toolName: 'nuvikwork_mcp_tool_call',
      input: { toolName: 'mail__send', arguments: { to: ['ann', 'bob'], body: { text: 'Hi' } } },
      output: { sent: true, ids: [{ id: 1 }] },
    },
  ];
  expect(formatMessageBodyForExport(parts, 'markdown')).toBe(`**Thinking**

\`\`\`
Read it first.
\`\`\`

**Tool: Read**

\`\`\`\`
file_path: a.md
limit: 2

\`\`\`
code
\`\`\`
\`\`\`\`

**Tool: mail__send**

\`\`\`
to: ann
  bob
body: text: Hi

sent: true
ids: id: 1
\`\`\`

`);
});

test('one composer input is exported as a single text', () => {
  const parts: MessagePart[] = [
    { type: 'text', text: 'See ', editorBody: 'start' },
    { type: 'link', text: 'this', href: 'https://a.example/', editorBody: 'continue' },
    { type: 'data-file', data: { filename: 'b.pdf' } },
  ];
  expect(formatMessageBodyForExport(parts, 'markdown')).toBe(
    'See [this](https://a.example/)\n\n> Attachment: file `b.pdf`\n\n',
  );
});

test('binary data is omitted', () => {
  const url = (length: number): string => 'data:'.padEnd(length, 'x');
  expect(
    sanitizeExportValue([{ base64Data: 'a', deep: { long: url(257), short: url(256) } }]),
  ).toEqual([{ base64Data: '[data omitted]', deep: { long: '[data omitted]', short: url(256) } }]);
});
