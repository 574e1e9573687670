import { text } from 'node:stream/consumers';
import { gzipSync } from 'node:zlib';
import { expect, it, onTestFinished } from 'vitest';
import { startServer } from '#test/http-servers.ts';
import { createTestNetworkRuntime } from '#test/network.ts';
import { limitBody } from './limit-body.ts';

const refusal = { code: 'BODY_TOO_LARGE' };

it.each<[string, string, (response: Response) => Promise<unknown>]>([
  ['text', 'text/html', (response) => response.text()],
  ['bytes', 'image/png', (response) => response.arrayBuffer()],
  ['an event', 'text/event-stream', (response) => text(response.body!)],
])('no endless answer fills the memory as %s', async (_what, type, read) => {
  const endless = new ReadableStream({
    pull: (controller) => controller.enqueue(Buffer.alloc(99)),
  });
  const response = new Response(endless, { headers: { 'content-type': type } });
  await expect(read(limitBody(response, 9999))).rejects.toMatchObject(refusal);
});

it.each<[string, string, (response: Response) => Promise<unknown>]>([
  ['JSON', 'application/json', (response) => response.json()],
  ['an event', 'Text/Event-Stream', (response) => text(response.body!)],
])('refuses %s with very many values before anybody parses it', async (_what, type, read) => {
  const respond = (line: string): Response => {
    // A quote in another line of an event does not make the values a text.
    const lines = type === 'application/json' ? line : `:"\ndata: ${line}`;
    return limitBody(new Response(lines, { headers: { 'content-type': type } }));
  };
  await expect(read(respond(`[${'{},'.repeat(1_000_000)}0]`))).rejects.toMatchObject(refusal);
  const long = JSON.stringify(String.raw`\"{},`.repeat(1_000_000));
  await expect(read(respond(long))).resolves.toBeDefined();
});

it('an event stream may go on for ever', async () => {
  const events = Array.from({ length: 999 }, () => 'data: 1\n\n');
  const response = new Response(new Blob(events).stream().pipeThrough(new TransformStream()), {
    headers: { 'content-type': 'text/event-stream; charset=utf-8' },
  });
  expect(await text(limitBody(response, 99_999).body!)).toBe(events.join(''));
});

it('limits what a few compressed kilobytes become', async () => {
  const megabyte = gzipSync(Buffer.alloc(2 ** 20, ' '));
  const port = await startServer((_request, response) => {
    response.writeHead(200, { 'content-encoding': 'gzip' });
    response.end(Buffer.concat(Array.from({ length: 99 }, () => megabyte)));
  });
  const network = createTestNetworkRuntime();
  onTestFinished(() => network.reset());
  const response = await network.getFetch()(`http://127.0.0.1:${port}/`);
  await expect(response.json()).rejects.toMatchObject(refusal);
});
