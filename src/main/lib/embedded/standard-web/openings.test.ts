import { expect, test, vi } from 'vitest';
import { FakeGuests } from '#main/lib/in-app-browser/test/fake-guests.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { silentLogger } from '#shared/logger.ts';
import type { StandardWebManifest } from '#shared/standard-web/manifest.ts';
import type { StandardWebOpening, StandardWebToolCall } from '#shared/standard-web/opening.ts';
import { StandardWebGuestService } from './guest-service.ts';
import { StandardWebTambloAutoLoginError } from './opening-failures.ts';
import { identifyDocument, StandardWebOpenings } from './openings.ts';
import { PageCalls } from './page-calls.ts';
import { BusinessPageTools } from './page-tools.ts';

const manifest: StandardWebManifest = {
  appId: 'plans',
  allowedOrigins: ['https://a.example'],
  urlPatterns: ['https://a.example/plans/:id'],
  open: { type: 'guest' },
  resourceNavigation: { currentResourceGuard: 'handler' },
};
const url = 'https://a.example/plans/1';

async function createWorld({ untilSession = async () => {} } = {}) {
  const sessions = { open: 0 };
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
      async resolveSession() {
        await untilSession();
        sessions.open += 1;
        const release = (): void => void (sessions.open -= 1);
        return { partition: 'sites', session, isCurrent: true, release };
      },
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
  const open = async () =>
    (await openings.open({ kind: 'open', url, source }, owner)) as StandardWebOpening;
  return { openings, owner, guests, prepare, onReleased, unloaded, sessions, open };
}

async function createOpening() {
  const world = await createWorld();
  return { ...world, id: (await world.open()).id };
}

test('a ticket must be admitted, and concurrent requests share one sign-in', async () => {
  const { openings, owner, prepare, id } = await createOpening();
  await expect(openings.navigate(id, owner)).rejects.toThrow('must be admitted');
  openings.admit(id, owner);
  const ticket = openings.tickets.get(id)!;
  const answers = await Promise.all([openings.prepare(ticket), openings.prepare(ticket)]);
  expect(answers[0]).toEqual(answers[1]);
  expect(answers[0].navigationUrl).toBe(url);
  expect(prepare).toHaveBeenCalledTimes(1);
});

test('a refused sign-in is shown, an expired one ends the opening', async () => {
  const { openings, owner, guests, prepare, id } = await createOpening();
  openings.admit(id, owner);
  prepare.mockRejectedValueOnce(new StandardWebTambloAutoLoginError(401, undefined));
  await expect(openings.navigate(id, owner)).rejects.toThrow('could not be opened signed in');
  prepare.mockRejectedValueOnce(new StandardWebTambloAutoLoginError(403, undefined));
  expect(await openings.navigate(id, owner)).toMatchObject({ openingFailure: 'forbidden' });
  expect(guests.opened).toEqual([]);
  expect(await openings.navigate(id, owner)).not.toHaveProperty('openingFailure');
});

test('a sign-in ticket leads to the page once, and the next request gets another', async () => {
  const { openings, owner, guests, prepare, id } = await createOpening();
  openings.admit(id, owner);
  await Promise.all([openings.navigate(id, owner), openings.navigate(id, owner)]);
  const { loads } = guests.of(openings.tickets.get(id)!.record!.descriptor.handle);
  expect(loads.filter((load) => load.url.includes('secret'))).toHaveLength(1);
  await openings.navigate(id, owner);
  expect(prepare).toHaveBeenCalledTimes(2);
});

test('a page that is left while it opens keeps no signed-in session', async () => {
  let begin = (): void => {};
  const started = new Promise<void>((resolve) => (begin = resolve));
  const { open, openings, unloaded, sessions } = await createWorld({ untilSession: () => started });
  const opening = open();
  unloaded.emit({ documentId: 'page' });
  begin();
  await expect(opening).rejects.toThrow('no longer valid');
  expect([sessions.open, openings.tickets.size]).toEqual([0, 0]);
});

test('the agent calls a tool only in the document in which it has found it', async () => {
  const { openings, owner, guests, id } = await createOpening();
  openings.admit(id, owner);
  await openings.navigate(id, owner);
  const ticket = openings.tickets.get(id)!;
  const guest = guests.of(ticket.record!.descriptor.handle);
  const calls = new PageCalls<StandardWebToolCall>();
  calls.listen(1, ({ callId, name }) =>
    calls.answer(1, callId, { content: [{ type: 'text', text: name }] }),
  );
  const tools = new BusinessPageTools({ openings, calls, guests: { sdkDocument: () => guest } });
  const report = (): string => {
    const tool = { name: 'delete', inputSchema: { type: 'object' } };
    tools.report(owner, { ...ticket.record!.descriptor, ticketId: id, tools: [tool] });
    return identifyDocument(ticket);
  };
  const call = (page: string) =>
    tools.call('sub', { page, tool: 'delete', arguments: {} }, new AbortController().signal);
  const first = report();
  expect(await call(first)).toMatchObject({ content: [{ text: 'delete' }] });
  await guest.follow('https://a.example/plans/2');
  const second = report();
  expect(await call(first)).toMatchObject({ isError: true });
  expect(await call(second)).toMatchObject({ content: [{ text: 'delete' }] });
});

test('what could not be cleaned up is tried again, and nothing else', async () => {
  const { openings, onReleased, unloaded, id } = await createOpening();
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
  const { openings, owner, id } = await createOpening();
  const authorize = (target: string, resourceId = '2') =>
    openings.authorizeResourceTarget(id, owner, { url: target, resourceId });
  expect(() => authorize('https://a.example/plans/2')).toThrow('no longer authorized');
  openings.admit(id, owner);
  expect(authorize('https://a.example/plans/2')).toMatchObject({ resourceId: '2' });
  for (const target of ['https://a.example/plans/2?ticket=1', 'https://a.example/plans/3']) {
    expect(() => authorize(target)).toThrow('target rule changed');
  }
});
