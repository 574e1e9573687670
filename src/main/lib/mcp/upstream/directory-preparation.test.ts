import { expect, test } from 'vitest';
import {
  runDirectoryPreparation,
  wrapDirectoryPreparationTransport,
} from './directory-preparation.ts';

test('preparations are bounded, and a cancelled one goes on', async () => {
  const sent: unknown[] = [];
  const send = wrapDirectoryPreparationTransport(async (_url, init) => {
    sent.push(JSON.parse(init?.body as string).id ?? 'cancelled');
    return Response.json({});
  });
  const post = async (message: object): Promise<Response> =>
    send('https://a.example', { body: JSON.stringify({ jsonrpc: '2.0', ...message }) });
  const list = (id: number) => post({ id, method: 'tools/list' });
  const cancel = (requestId: number) =>
    post({ method: 'notifications/cancelled', params: { requestId } });

  let finish = (): void => {};
  const running = runDirectoryPreparation(async () => {
    await Promise.all(Array.from({ length: 64 }, (_, id) => list(id)));
    await new Promise<void>((resolve) => (finish = resolve));
  });
  const refused = await runDirectoryPreparation(() => list(64));
  expect(await refused.json()).toMatchObject({ id: 64, error: { code: -32_000 } });
  // A listing that somebody waits for is not part of the preparation.
  await list(65);
  expect((await cancel(3)).status).toBe(202);
  expect(sent).toEqual([...Array(64).keys(), 65]);
  await cancel(65);
  expect(sent.at(-1)).toBe('cancelled');
  finish();
  await running;
  await runDirectoryPreparation(() => list(66));
  expect(sent.at(-1)).toBe(66);
});
