import { expect, it, onTestFinished, vi } from 'vitest';
import { ConfigClient } from './config-client.ts';

const minute = 60_000;

/** Starts a client of a service whose stream of changes has the given body. */
function follow(openStream: () => BodyInit) {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const fetchValues = vi.fn<() => Response>(() => Response.json({ namespaces: {} }));
  const client = new ConfigClient({
    baseUrl: 'https://config.example',
    clientType: 'test',
    clientVersion: '1.0.0',
    namespaces: ['feature'],
    sse: { enabled: true },
    getAuthToken: async () => 'token',
    fetch: async (input) =>
      new Request(input).url.includes('/changes') ? new Response(openStream()) : fetchValues(),
  });
  onTestFinished(() => void client.stop());
  client.start();
  return fetchValues;
}

it('asks rarely if something on the way cuts every stream', async () => {
  const fetchValues = follow(() => ': connected\n\n');
  await vi.advanceTimersByTimeAsync(60 * minute);
  expect(fetchValues.mock.calls.length).toBeLessThan(200);
});

it('fetches once for changes that arrive together', async () => {
  const changes = new TextEncoder().encode('data: {}\n\n'.repeat(500));
  const fetchValues = follow(
    () => new ReadableStream({ start: (controller) => controller.enqueue(changes) }),
  );
  await vi.advanceTimersByTimeAsync(100);
  expect(fetchValues).toHaveBeenCalledTimes(3);
});
