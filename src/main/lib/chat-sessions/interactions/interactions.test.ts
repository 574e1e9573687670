import { expect, onTestFinished, test, vi } from 'vitest';
import { silentLogger } from '#shared/logger.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import { type InteractionResolution, InteractionCoordinator } from './interaction-coordinator.ts';
import { readQuestions } from './questions.ts';

function openCoordinator() {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const interactions = new InteractionCoordinator({
    windows: { broadcastToAllWindows: () => {} },
    isRecommendedAutoSelectEnabled: () => true,
    log: silentLogger,
  });
  const answers: unknown[] = [];
  const ask = (...labels: string[]): void => {
    const options = labels.map((label) => ({ label, description: '' }));
    const toolInput = { questions: [{ question: 'Which?', header: 'Colour', options }] };
    const request = {
      subChatId: 'sub-chat',
      kind: 'question' as const,
      toolName: 'Ask',
      toolInput,
    };
    const questions = readQuestions('call', toolInput);
    const note = ({ updatedInput }: InteractionResolution) => answers.push(updatedInput?.answers);
    void interactions.ask({ ...request, questions }, new AbortController().signal).then(note);
  };
  return { interactions, ask, answers };
}

test('questions that nobody answers get the recommended answer, one after the other', async () => {
  const { ask, answers } = openCoordinator();
  runWithTestIdentity(() => {
    ask('Red', 'Blue (Recommended)');
    ask('绿色（推荐）', '黄色');
    ask('Black', 'White');
  });
  await vi.advanceTimersByTimeAsync(60_000);
  expect(answers).toEqual([{ 0: 'Blue (Recommended)' }]);
  await vi.advanceTimersByTimeAsync(600_000);
  expect(answers).toEqual([{ 0: 'Blue (Recommended)' }, { 0: '绿色（推荐）' }]);
});
