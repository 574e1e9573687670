import { expect, it } from 'vitest';
import type { MessagePart } from '#shared/messages/parts.ts';
import type { ShownMessage } from '../conversation/shown-message.ts';
import { buildSteps, type Step } from '../steps/step.ts';
import { AnswerRows, buildHistoryRows } from './build-rows.ts';
import { listProducts } from './products.ts';
import type { Row } from './row.ts';

function answer(...parts: MessagePart[]): ShownMessage {
  return { id: 'a', role: 'assistant', parts, metadata: {}, createdAt: new Date(0) };
}

const text = (words: string): MessagePart => ({ type: 'text', text: words });

function call(toolName: string, more: object = {}): MessagePart {
  const toolCallId = `${toolName}-1`;
  const state = 'output-available';
  return { type: `tool-${toolName}`, toolName, toolCallId, state, input: {}, ...more };
}

function summarise(rows: readonly Row[]): string[] {
  const nameSteps = (steps: readonly Step[]): string =>
    steps
      .map(({ key, children }) => key + (children.length > 0 ? `(${nameSteps(children)})` : ''))
      .join(' ');
  return rows.map((row) => {
    if (row.kind === 'text') return row.text;
    if (row.kind === 'steps') return nameSteps(buildSteps(row.parts));
    if (row.kind === 'products') {
      return listProducts(row.parts)
        .map(({ name }) => name)
        .join(' ');
    }
    return row.kind;
  });
}

it('shows an answer as texts, steps, one plan and the files it made', () => {
  const todos = (content: string) => ({ input: { todos: [{ content, status: 'pending' }] } });
  const file = { input: { file_path: '/w/report.md' }, output: { filePath: '/w/report.md' } };
  const rows = buildHistoryRows([
    answer(
      text('First'),
      call('TodoWrite', todos('old')),
      call('Agent'),
      call('Read', { parentToolUseId: 'Agent-1' }),
      call('Bash'),
      text(' '),
      call('Write', file),
      call('TodoWrite', { ...todos('new'), toolCallId: 'TodoWrite-2' }),
      text('Last'),
      call('Grep', { parentToolUseId: 'Agent-1' }),
      call('Edit', file),
    ),
  ]);
  expect(summarise(rows)).toEqual([
    'First',
    'todos',
    'Agent-1(Read-1 Grep-1) Bash-1 Write-1',
    'Last',
    'Edit-1',
    'report.md',
    'answer-end',
  ]);
  expect(rows[1]).toMatchObject({ parts: [{ toolCallId: 'TodoWrite-2' }] });
});

it('lists no file that the answer removed again', () => {
  const file = (name: string) => ({ input: {}, output: { filePath: `/w/${name}` } });
  const card = (name: string, isRemoved: boolean): MessagePart => ({
    type: 'artifact',
    state: 'output-available',
    artifactId: name + isRemoved,
    disposition: 'unknown',
    mediaType: 'file',
    path: `/w/${name}`,
    metadata: { kind: 'created', isRemoved },
  });
  const parts = [
    call('Write', file('check.py')),
    card('check.py', true),
    call('Edit', file('check.py')),
    card('letter.docx', false),
    card('page.pdf', true),
    card('page.pdf', false),
  ];
  expect(listProducts(parts).map(({ name }) => name)).toEqual(['letter.docx', 'page.pdf']);
});

it('rebuilds only the last row of a streaming answer', () => {
  const long = Array.from({ length: 300 }, (_, index) => `Paragraph ${index} of a long text.`);
  const parts = [call('Read'), text(long.join('\n\n'))];
  const growing = new AnswerRows();
  const before = growing.build(answer(...parts));
  expect(before.length).toBeGreaterThan(4);

  const after = growing.build(answer(parts[0]!, text(`${long.join('\n\n')}\n\nMore`)));
  expect(after).toHaveLength(before.length);
  const changed = after.filter((row, index) => row !== before[index]);
  expect(changed).toEqual([expect.objectContaining({ kind: 'text', isGrowing: true })]);

  const whole = buildHistoryRows([answer(parts[0]!, text(`${long.join('\n\n')}\n\nMore`))]);
  expect(summarise(whole).slice(0, -1)).toEqual(summarise(after).slice(0, -1));
});

it('shows the files of a stopped answer under the one that goes on from it', () => {
  const file = (name: string) => ({ input: {}, output: { filePath: `/w/${name}` } });
  const stopped = answer(call('Write', file('draft.md')));
  const question: ShownMessage = { ...answer(text('go on')), id: 'q', role: 'user' };
  const rows = buildHistoryRows([
    { ...stopped, metadata: { taskStatus: 'cancelled' } },
    question,
    { ...answer(call('Write', file('final.md'))), id: 'b' },
    { ...answer(text('Bye')), id: 'c' },
  ]);
  const products = summarise(rows.filter(({ kind }) => kind === 'products'));
  expect(products).toEqual(['draft.md', 'draft.md final.md']);
});
