import { expect, it, vi } from 'vitest';
import { AccountReader } from './account-reader.ts';

it('shows a slow answer once it is there, without asking again for each who reads it', async () => {
  const answers: ((account: { name: string }) => void)[] = [];
  const onLateAnswer = vi.fn<() => void>();
  const reader = new AccountReader(
    () => new Promise((resolve) => void answers.push(resolve)),
    onLateAnswer,
  );
  expect(await Promise.all([reader.read(1), reader.read(1)])).toEqual(['unknown', 'unknown']);
  answers[0]!({ name: 'Ann' });
  await expect.poll(() => onLateAnswer.mock.calls.length).toBe(1);
  // Two windows show the tool.
  expect([await reader.read(1), await reader.read(1)]).toEqual([{ name: 'Ann' }, { name: 'Ann' }]);
  expect(answers).toHaveLength(1);

  // The user signs in as somebody else, while the old account is still being read.
  reader.forget();
  expect(await reader.read(1)).toBe('unknown');
  reader.forget();
  answers[1]!({ name: 'Ann' });
  const next = reader.read();
  answers[2]!({ name: 'Bob' });
  expect(await next).toEqual({ name: 'Bob' });
  expect(onLateAnswer).toHaveBeenCalledTimes(1);
});
