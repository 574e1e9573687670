import { expect, test } from 'vitest';
import type { TrackingEvent } from '#main/lib/observability/tracking-transport.ts';
import { trackBrowserCalls } from './call-tracking.ts';

test.each([
  ['success', async () => ({ content: [] })],
  ['failure', async () => ({ content: [], isError: true })],
  ['failure', async () => Promise.reject(new Error('No browser'))],
  ['cancelled', async () => Promise.reject(new Error('Stopped')), AbortSignal.abort()],
] as const)(
  'records that a call of a browser tool ended in %s',
  async (result, call, signal = new AbortController().signal) => {
    const events: TrackingEvent[] = [];
    const tracked = trackBrowserCalls(call, (event) => events.push(event));
    await tracked('open_tab', {}, signal).catch(() => {});
    const fields = { connector: 'browser', tool_name: 'open_tab' };
    expect(events).toEqual([
      { event_type: 'browser_computer_call_execution_start', ...fields },
      {
        event_type: 'browser_computer_call_finish',
        ...fields,
        result,
        duration_ms: expect.any(Number),
      },
    ]);
  },
);
