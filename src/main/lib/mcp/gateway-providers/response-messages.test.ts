import { text } from 'node:stream/consumers';
import { expect, it } from 'vitest';
import { observeMessages } from './response-messages.ts';

it('observes each message of a stream, however long and in however many chunks, and passes it on', async () => {
  const error = { code: 401, message: 'x'.repeat(5_000_000) };
  const sent = `event: message\r\ndata: ${JSON.stringify({ id: 1, error })}\r\n\r\ndata: {"id":2}\n\n`;
  let at = 0;
  const body = new ReadableStream<Uint8Array>({
    pull(controller) {
      if (at >= sent.length) controller.close();
      else controller.enqueue(Buffer.from(sent.slice(at, (at += 1000))));
    },
  });
  const observed: unknown[] = [];
  const response = await observeMessages(
    new Response(body, { headers: { 'content-type': 'text/event-stream' } }),
    { onError: () => 'account', onMessage: (message) => observed.push(message) },
  );
  expect((await text(response.body!)) === sent).toBe(true);
  expect(observed).toMatchObject([{ id: 1, error: { code: 401 } }, { id: 2 }]);
});
