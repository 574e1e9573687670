import { expect, it, onTestFinished, vi } from 'vitest';
import { CodedError } from '#shared/errors.ts';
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

it('asks for the first picture until it comes, and only while somebody sees the site', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const sent: string[] = [];
  let receive = (_frame: object): void => {};
  const target = {
    on(_method: string, listener: typeof receive) {
      receive = listener;
      return () => {};
    },
    async send(method: string) {
      sent.push(method);
      // The site crashes at first.
      if (method === 'Emulation.setDeviceMetricsOverride' && sent.length < 5) {
        throw new CodedError('BROWSER_REFUSED');
      }
    },
  } as unknown as GuestTarget;
  const countStarts = (): number =>
    sent.filter((method) => method === 'Page.startScreencast').length;
  const display = new GuestDisplay(target, async () => {});
  const draw = vi.fn<() => void>();
  const size = { width: 600, height: 400, scale: 1 };
  await expect(display.show(size, draw)).rejects.toThrow('BROWSER_REFUSED');
  expect(countStarts()).toBe(0);
  await vi.advanceTimersByTimeAsync(10_000);
  const starts = countStarts();
  expect(starts).toBeGreaterThan(1);
  receive({ data: '', sessionId: 1 });
  expect(draw).toHaveBeenCalledOnce();
  await vi.advanceTimersByTimeAsync(10_000);
  expect(countStarts()).toBe(starts);

  await display.show({ ...size, width: 500 }, draw);
  await display.hide();
  await vi.advanceTimersByTimeAsync(10_000);
  expect(countStarts()).toBe(starts + 1);
});
