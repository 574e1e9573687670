import { expect, test, vi } from 'vitest';
import { FakeGuests } from '#main/lib/in-app-browser/test/fake-guests.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { silentLogger } from '#shared/logger.ts';
import type { StandardWebManifest } from '#shared/standard-web/manifest.ts';
import type { StandardWebOpening } from '#shared/standard-web/opening.ts';
import { StandardWebGuestService } from './guest-service.ts';
import { StandardWebTambloAutoLoginError } from './opening-failures.ts';
import { StandardWebOpenings } from './openings.ts';

const manifest: StandardWebManifest = {
  appId: 'plans',
  allowedOrigins: ['https://a.example'],
  urlPatterns: ['https://a.example/plans/:id'],
  open: { type: 'guest' },
  resourceNavigation: { currentResourceGuard: 'handler' },
};
const url = 'https://a.example/plans/1';

async function createWorld() {
  const guests = new FakeGuests();
  const session = await guests.session();
  const closed = new Emitter();
  const unloaded = new Emitter<{ documentId: string }>();
  const page = { onUnloaded: unloaded.on };
  const window = { id: 1, isClosed: false, page, onClosed: closed.on };
  const owner = { window, page, isCurrent: true } as never;
  const prepared = { url: `${url}?ticket=secret`, usesSignOn: true };
  const prepare = vi.fn<() => Promise<typeof prepared>>(async () => prepared);
  const onReleased = vi.fn<(ticketId: string) => void>();
  const openings = new StandardWebOpenings({
    guests: new StandardWebGuestService({
      guests,
      resolveSession: async () => ({
        partition: 'sites',
        session,
        isCurrent: true,
        release: () => {},
      }),
      notify: () => {},
      log: silentLogger,
    }),
    navigation: { prepare },
    captureSource: (_owner, target) => ({ target, assertCurrent: () => {} }),
    readSnapshot: () => null,
    listBusinessApps: () => [{ manifest }],
    localApps: { registrations: [], origins: [] },
    isResourceNavigationEnabled: () => true,
    notify: () => {},
    onReleased,
    getLanguage: () => 'en',
    log: silentLogger,
  });
  const source = { chatId: 'chat', subChatId: 'sub' };
  const { id } = (await openings.open({ kind: 'open', url, source }, owner)) as StandardWebOpening;
  return { openings, owner, guests, prepare, onReleased, unloaded, id };
}

test('a ticket must be admitted, and concurrent requests share one sign-in', async () => {
  const { openings, owner, prepare, id } = await createWorld();
  await expect(openings.navigate(id, owner)).rejects.toThrow('must be admitted');
  openings.admit(id, owner);
  const ticket = openings.tickets.get(id)!;
  const answers = await Promise.all([openings.prepare(ticket), openings.prepare(ticket)]);
  expect(answers[0]).toEqual(answers[1]);
  expect(answers[0].navigationUrl).toBe(url);
  expect(prepare).toHaveBeenCalledTimes(1);
});

test('a refused sign-in is shown, an expired one ends the opening', async () => {
  const { openings, owner, guests, prepare, id } = await createWorld();
  openings.admit(id, owner);
  prepare.mockRejectedValueOnce(new StandardWebTambloAutoLoginError(401, undefined));
  await expect(openings.navigate(id, owner)).rejects.toThrow('could not be opened signed in');
  prepare.mockRejectedValueOnce(new StandardWebTambloAutoLoginError(403, undefined));
  expect(await openings.navigate(id, owner)).toMatchObject({ openingFailure: 'forbidden' });
  expect(guests.opened).toEqual([]);
});

test('what could not be cleaned up is tried again, and nothing else', async () => {
  const { openings, onReleased, unloaded, id } = await createWorld();
  onReleased.mockImplementationOnce(() => {
    throw new Error('Busy');
  });
  const ticket = openings.tickets.get(id)!;
  const others = vi.fn<() => void>();
  ticket.cleanup.push(others);
  await expect(openings.release(id)).rejects.toThrow('cleanup is incomplete');
  unloaded.emit({ documentId: 'page' });
  await openings.release(id);
  expect([onReleased.mock.calls.length, others.mock.calls.length]).toEqual([2, 1]);
  expect(openings.tickets.size).toBe(0);
});

test('a guest moves only to resources of its application, and never with a credential', async () => {
  const { openings, owner, id } = await createWorld();
  const authorize = (target: string, resourceId = '2') =>
    openings.authorizeResourceTarget(id, owner, { url: target, resourceId });
  expect(() => authorize('https://a.example/plans/2')).toThrow('no longer authorized');
  openings.admit(id, owner);
  expect(authorize('https://a.example/plans/2')).toMatchObject({ resourceId: '2' });
  for (const target of ['https://a.example/plans/2?ticket=1', 'https://a.example/plans/3']) {
    expect(() => authorize(target)).toThrow('target rule changed');
  }
});
