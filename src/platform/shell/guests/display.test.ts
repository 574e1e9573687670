import { expect, it, onTestFinished, vi } from 'vitest';
import { GuestDisplay } from './display.ts';
import type { GuestTarget } from './target.ts';

it('reports a site that does not take an input, once', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const send = vi.fn<() => Promise<object>>(async () => ({}));
  const report = vi.fn<() => void>();
  const target = { on: () => () => {}, send } as unknown as GuestTarget;
  const display = new GuestDisplay(target, async () => {}, report);
  display.insert('taken');
  await vi.advanceTimersByTimeAsync(60_000);
  expect(report).not.toHaveBeenCalled();

  send.mockReturnValue(new Promise(() => {}));
  display.insert('first');
  display.insert('second');
  await vi.advanceTimersByTimeAsync(60_000);
  expect(report).toHaveBeenCalledOnce();
});
