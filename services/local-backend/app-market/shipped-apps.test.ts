import path from 'node:path';
import { pathToFileURL } from 'node:url';
import { expect, onTestFinished, test, vi } from 'vitest';
import { findShippedPackages } from '../extension-market/package-store.ts';

interface Service {
  tools: Record<string, (input: object) => Promise<object>>;
}

/** Loads the service of an application that we offer, over records in memory. */
async function loadTools(name: string): Promise<Service['tools']> {
  const records = new Map<string, unknown>();
  vi.stubGlobal('nuvikwork', {
    data: {
      read: async (key: string) => records.get(key),
      async update(key: string, change: (value: unknown) => unknown) {
        // The change is made twice after a conflict.
        change(records.get(key));
        records.set(key, change(records.get(key)));
        return records.get(key);
      },
    },
    views: { open: async () => {} },
  });
  const file = path.join(findShippedPackages('apps'), name, 'dist/service.mjs');
  const service = (await import(pathToFileURL(file).href)) as Service;
  return service.tools;
}

test('the expenses count a receipt once and add up exactly', async () => {
  const { save_expenses: save, list_expenses: list } = await loadTools('expenses');
  const lunch = { what: 'Lunch', date: '2026-03-02', amount: 0.1, currency: 'EUR', trip: 'Oslo' };
  const items = [lunch, { ...lunch, what: 'Coffee', amount: 0.2, receipt: 'a.jpg' }, { what: '?' }];
  expect(await save!({ items })).toMatchObject({
    added: 2,
    incomplete: ['?'],
    notClaimed: { EUR: 0.3 },
  });
  const again = { ...lunch, what: 'lunch' };
  expect(await save!({ items: [again, { id: 'gone', claimed: true }] })).toMatchObject({
    added: 0,
    alreadyListed: ['lunch'],
    unknownIds: ['gone'],
  });

  const { expenses } = (await list!({ trip: 'oslo' })) as { expenses: { id: string }[] };
  await save!({ items: [{ id: expenses[0]!.id, claimed: true }] });
  expect(await list!({})).toMatchObject({
    expenses: [{ what: 'Coffee' }],
    notClaimed: { byTrip: [{ trip: 'Oslo', total: { EUR: 0.2 } }], withoutReceipt: 0 },
  });
});

test('the follow-ups count a promise once, and say what was not saved', async () => {
  vi.stubEnv('TZ', 'Pacific/Kiritimati');
  vi.useFakeTimers({ now: Date.parse('2026-03-01T20:00:00Z'), toFake: ['Date'] });
  onTestFinished(() => {
    vi.unstubAllEnvs();
    vi.useRealTimers();
  });
  const { save_follow_ups: save, list_follow_ups: list } = await loadTools('follow-ups');
  const figures = { what: 'Send the figures', who: 'Ann' };
  const unknown = { id: 'gone', what: 'Book the room' };
  expect(await save!({ items: [figures, unknown, { done: true }] })).toEqual({
    saved: 1,
    notSaved: [unknown, { done: true }],
    open: 1,
  });
  expect(await save!({ items: [{ ...figures, who: 'ann' }] })).toEqual({ saved: 1, open: 1 });
  // It is already the next day where the user is.
  expect(await list!({})).toMatchObject({ today: '2026-03-02', items: [{ who: 'ann' }] });
});
