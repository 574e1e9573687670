import { expect, it } from 'vitest';
import type { ToolPart } from '#shared/messages/assistant-parts.ts';
import { describeStep, describeTool } from './describe-step.ts';

it.each([
  ['nk__action', { action: 'update' }, 'Changed this application', undefined],
  ['nk__action', { action: 'open' }, 'Opened a page in this window', undefined],
  ['Local-folder__list_directory_433563c9', {}, 'List directory', 'Local folder'],
])(
  'names what a tool does that was called by its name: %s',
  (toolName, values, action, subject) => {
    const part: ToolPart = {
      type: 'tool-call',
      toolCallId: 'call',
      toolName: 'mcp__nk-builtin__nuvikwork_mcp_tool_call',
      input: { toolName, arguments: values },
      state: 'output-available',
    };
    expect(describeStep({ key: 'call', part, children: [] }, 'done')).toMatchObject({
      action,
      subject,
    });
  },
);

it('names a tool that does not exist', () => {
  expect(describeTool('constructor')).toBe('Constructor');
});

it.each([
  [{ action: 'searchWeb', icon: 'search', subject: 'Lisbon' }, 'Searched the web', 'Lisbon'],
  [{ title: 'Send mail', icon: 'later', subject: 'Work' }, 'Send mail', 'Work'],
  [{ action: 'later' }, 'Other tool', undefined],
  [undefined, 'Other tool', undefined],
])('shows a call as its tool has asked: %j', (display, action, subject) => {
  const part: ToolPart = {
    type: 'tool-call',
    toolCallId: 'call',
    toolName: 'mcp__nk-builtin__other_tool',
    input: {},
    state: 'output-available',
    display,
  };
  expect(describeStep({ key: 'call', part, children: [] }, 'done')).toMatchObject({
    action,
    subject,
  });
});

it.each<[string, string, string?]>([
  ['create "$(id).docx"', 'Ran a command'],
  ['create --header letter.docx', 'Ran a command'],
  ['create \'Angebot Köln.docx\' --header "Acme & Co" < notes.md', 'Wrote', 'Angebot Köln.docx'],
  [`edit letter.docx <<< '[{"op":"replace"}]'`, 'Edited', 'letter.docx'],
  ["edit letter.docx --to out/copy.docx <<'END'\n[]\nEND", 'Wrote', 'copy.docx'],
  ['render letter.docx --pages 1-3 2>&1', 'Read', 'letter.docx'],
  ['render letter.docx --to pages', 'Ran a command'],
  ['render letter.docx --to "Offer 3.pdf"', 'Wrote', 'Offer 3.pdf'],
  ["calculate letter.docx <<'END'\n=1+1\nEND", 'Read', 'letter.docx'],
  ["create letter.docx <<'END'\nDear Ann\nEND", 'Wrote', 'letter.docx'],
  ["create --overwrite letter.docx <<'END'\nDear Ann\nEND", 'Wrote', 'letter.docx'],
  ['read "out/My letter.docx"', 'Read', 'My letter.docx'],
  [
    "create out/1.docx <<'END'\nDear Ann\nEND\nnode /home/skills/docx/scripts/docx.mjs create 2.docx < b.md\n" +
      'node /home/skills/docx/scripts/docx.mjs render 2.docx',
    'Wrote',
    '1.docx, 2.docx',
  ],
  ["create letter.docx <<'END'\nDear Ann\nEND\nrm -r /", 'Ran a command'],
  ["create letter.docx <<'END'\nDear Ann\nEND\nrm -r / <<'END'\nEND", 'Ran a command'],
  ['read letter.docx; rm -r /', 'Ran a command'],
])('names the document of a command that does nothing else: %j', (call, action, subject) => {
  const command = `node /home/skills/docx/scripts/docx.mjs ${call}`;
  const part: ToolPart = {
    type: 'tool-call',
    toolCallId: 'call',
    toolName: 'Bash',
    input: { command, description: 'Write the letter' },
    state: 'output-available',
  };
  expect(describeStep({ key: 'call', part, children: [] }, 'done')).toMatchObject({
    action,
    subject: subject ?? 'Write the letter',
  });
});
