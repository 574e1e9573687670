import { expect, it } from 'vitest';
import { type AnswerRecord, resolveTurnFeedbackTargets } from './feedback-targets.ts';

const question = (id: string): AnswerRecord => ({ id, role: 'user' });
const answer = (backendTurnId: string, more: Partial<AnswerRecord> = {}): AnswerRecord => ({
  id: `answer to ${backendTurnId}`,
  role: 'assistant',
  phase: 'completed',
  backendTurnId,
  ...more,
});
const find = (messages: AnswerRecord[], scene?: 'INTERRUPTION') =>
  Array.from(resolveTurnFeedbackTargets('session', messages, scene), ([key, { turnId }]) => [
    key,
    turnId,
  ]);

it.each([
  ['one answer', [answer('t')], [['turn:q', 't']]],
  ['two answers of one turn', [answer('t'), answer('t')], [['turn:q', 't']]],
  ['answers of two turns', [answer('t'), answer('u')], []],
  ['a running answer', [answer('t'), answer('t', { phase: 'running' })], []],
  ['a made up end', [answer('t', { terminalOrigin: 'synthetic' })], []],
  ['a stopped answer', [answer('t', { stopReason: 'cancelled' })], []],
  ['an invalid id', [answer('../t')], []],
])('finds the turn of a question with %s', (_case, answers, expected) => {
  expect(find([question('q'), ...answers])).toEqual(expected);
});

it('finds stopped turns for their own form, and none in a session without a valid id', () => {
  const messages = [
    question('a'),
    answer('t'),
    question('b'),
    answer('u', { stopReason: 'cancelled' }),
  ];
  expect(find(messages, 'INTERRUPTION')).toEqual([['turn:b', 'u']]);
  expect(resolveTurnFeedbackTargets('a b', messages).size).toBe(0);
});
