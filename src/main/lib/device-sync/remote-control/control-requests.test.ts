import { expect, test } from 'vitest';
import {
  buildBudgetQuestion,
  buildCanUseToolRequest,
  extractRcCard,
  parseControlRequest,
} from './control-requests.ts';

test('a request needs an id and a subtype', () => {
  const flat = { type: 'control_request', requestId: 'a', subtype: 'interrupt' };
  expect(parseControlRequest(flat)).toEqual({
    subtype: 'interrupt',
    requestId: 'a',
    request: flat,
  });
  const nested = { type: 'control_request', request_id: 'a', request: { subtype: 'b', more: 1 } };
  expect(parseControlRequest(nested)?.request).toEqual({ subtype: 'b', more: 1 });
  const faults = [{ requestId: '' }, { subtype: undefined }, { type: 'user' }];
  for (const fault of faults) expect(parseControlRequest({ ...flat, ...fault })).toBeUndefined();
});

test('the request for a tool call shows the best title', () => {
  const read = (...rest: [details?: Record<string, unknown>, display?: { title: string }]) => {
    const { request } = buildCanUseToolRequest('id', 'Bash', {}, ...rest).payload;
    return [request.title, request.display_name];
  };
  expect(read({ title: 1 })).toEqual(['Bash', 'Bash']);
  expect(read({ title: 'Run' })).toEqual(['Run', 'Run']);
  expect(read({ title: 'Run' }, { title: 'Runs a command' })).toEqual([
    'Runs a command',
    'Runs a command',
  ]);
});

test('the question about many tool calls names the last five', () => {
  const recentTools = ['a1', 'b2', 'c3', 'd4', 'e5', 'f6', 'g7'];
  const { question, options } = buildBudgetQuestion({
    recentTools,
    threshold: 50,
    toolCallCount: 100,
  });
  expect(question).toContain('100');
  expect(question).toContain('c3, d4, e5, f6, g7');
  expect(question).not.toContain('b2');
  expect(options).toHaveLength(2);
});

test('a card offers the options that have a label', () => {
  const updatedInput = { grantType: 'once' };
  const rcCard = {
    question: 'Allow?',
    header: null,
    options: [
      { label: 'Yes', approved: true, updatedInput },
      { label: 'Maybe', approved: 'yes', updatedInput },
      { approved: true },
    ],
  };
  expect(extractRcCard({ rcCard })).toEqual({
    question: 'Allow?',
    header: 'Authorization',
    kind: 'connector_pat',
    options: [
      { label: 'Yes', approved: true, updatedInput },
      { label: 'Maybe', approved: false },
    ],
  });
  for (const fault of [{ question: 1 }, { options: {} }, { options: [{}] }])
    expect(extractRcCard({ rcCard: { ...rcCard, ...fault } })).toBeUndefined();
});
