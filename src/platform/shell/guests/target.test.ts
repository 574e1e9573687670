import { expect, it, onTestFinished, vi } from 'vitest';
import type { BrowserPipe } from '../browser/pipe.ts';
import { closeTarget, GuestTarget } from './target.ts';

it('ends the process of a page that has hung and does not close', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const crash = vi.fn<() => void>();
  const send = async (method: string): Promise<object> => {
    if (method === 'Page.crash') {
      crash();
      target.receive('detached', {});
    }
    return {};
  };
  const ids = { targetId: 'page', sessionId: 'session' };
  const target = new GuestTarget({ send } as unknown as BrowserPipe, ids);
  const closed = closeTarget(target);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(crash).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(10_000);
  await closed;
  expect(crash).toHaveBeenCalledOnce();
});
