import path from 'node:path';
import { pathToFileURL } from 'node:url';
import { expect, it, onTestFinished, vi } from 'vitest';

interface Tools {
  save_expenses(input: { items: object[] }): Promise<object>;
}

it('does not invent the date of a receipt that has none', async () => {
  let stored: unknown;
  const data = {
    read: async () => stored,
    update: async (_key: string, change: (known: unknown) => unknown) => (stored = change(stored)),
  };
  vi.stubGlobal('nuvikwork', { data, views: { open: async () => {} } });
  onTestFinished(() => void vi.unstubAllGlobals());
  const service = pathToFileURL(path.resolve('resources/apps/expenses/dist/service.mjs')).href;
  const { tools } = (await import(service)) as { tools: Tools };
  const taxi = { what: 'Taxi', amount: 34.2, currency: 'GBP', receipt: 'IMG_2042.png' };
  const train = { ...taxi, what: 'Train', date: '2026-11-12', receipt: 'IMG_2043.png' };
  expect(await tools.save_expenses({ items: [taxi, train] })).toMatchObject({
    added: 1,
    incomplete: ['Taxi'],
  });
  expect(await tools.save_expenses({ items: [{ ...taxi, date: '2026-11-13' }, train] })).toEqual(
    expect.objectContaining({ added: 1, alreadyListed: ['Train'], incomplete: [] }),
  );
});
