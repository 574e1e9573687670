import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { FakeGuest, FakeGuests } from '#main/lib/in-app-browser/test/fake-guests.ts';
import type { ShellWindow } from '#platform/shell/api.ts';
import { silentLogger } from '#shared/logger.ts';
import type { StandardWebNotice } from '#shared/standard-web/opening.ts';
import { DocumentPort } from './document-port.ts';
import { WindowGuestBudgetService } from './guest-budget.ts';
import { StandardWebGuestService } from './guest-service.ts';
import type { GuestRecord, TicketBinding } from './types.ts';

const origin = 'https://a.example';
const ownerId = 1;
const owner = { id: ownerId, isClosed: false, page: {} } as ShellWindow;

beforeEach(() => void vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] }));
afterEach(() => void vi.useRealTimers());

async function createWorld({ limit = 6 } = {}) {
  const guests = new FakeGuests();
  const notices: StandardWebNotice[] = [];
  const session = await guests.session();
  const service = new StandardWebGuestService({
    guests,
    budget: new WindowGuestBudgetService(limit),
    resolveSession: async () => ({
      partition: 'sites',
      session,
      isCurrent: true,
      release: () => {},
    }),
    notify: (_window, notice) => void notices.push(notice),
    log: silentLogger,
  });
  const open = async (change: Partial<TicketBinding> = {}) => {
    const state = { isCurrent: true, isInvalid: false };
    const record = await service.create({
      ticketId: 'ticket',
      owner,
      admitted: () => true,
      current: () => state.isCurrent,
      setup: () => ({ url: `${origin}/start`, bridge: false }),
      businessOrigin: (url) => (new URL(url).origin === origin ? origin : undefined),
      invalidated: () => void (state.isInvalid = true),
      uiPermissions: {},
      origins: [origin],
      mayUseLoopback: false,
      ...change,
    });
    await service.mount(record);
    await service.navigate(record, `${origin}/start`);
    return { record, guest: guests.of(record.descriptor.handle), state };
  };
  return { service, notices, open };
}

const nameOf = ({ input, descriptor }: GuestRecord) => ({
  ticketId: input.ticketId,
  handle: descriptor.handle,
  generation: descriptor.generation,
  documentGeneration: descriptor.documentGeneration,
});

test('only the newest report about a document counts', async () => {
  const { service, open } = await createWorld();
  const { record, guest } = await open();
  const former = nameOf(record);
  const present = (presentationSequence?: number, name = nameOf(record)) =>
    service.present(ownerId, name, { presented: true, presentationSequence });
  expect([present(), present(2), present(2), present(1), present()]).toEqual([
    true,
    true,
    false,
    false,
    false,
  ]);
  await guest.follow(`${origin}/next`);
  expect([present(3, former), present(3)]).toEqual([false, true]);
  expect(service.present(2, nameOf(record), { presented: true })).toBe(false);
  expect(() => service.connect(ownerId, former)).toThrow('document is unavailable');
  expect(() => service.captureClose(ownerId, former)).toThrow('guest is unavailable');
});

test('the guest that was out of sight for longest goes when there are too many', async () => {
  const { service, notices, open } = await createWorld({ limit: 1 });
  const first = await open();
  service.present(ownerId, nameOf(first.record), { presented: true });
  const second = await open();
  await Promise.resolve();
  const findRequest = () => notices.findLast(({ type }) => type === 'suspend-request');
  const request = findRequest();
  expect(request?.guestHandle).toBe(second.record.descriptor.handle);

  // The page does not answer, and is asked again later.
  vi.advanceTimersByTime(5000);
  expect(second.record.suspension).toBeUndefined();
  expect(service.requestSuspend(second.record)).toBe(true);
  expect(service.requestSuspend(second.record)).toBe(false);
  const { teardownId } = findRequest() as Extract<StandardWebNotice, { type: 'suspend-request' }>;
  const name = nameOf(second.record);
  expect(await service.suspend(ownerId, name, 'another')).toBe(false);
  expect(await service.suspend(ownerId, name, teardownId)).toBe(true);
  expect(second.guest.isClosed).toBe(true);

  // Showing a page keeps it, and so does the user's work in it.
  first.guest.isInUse = true;
  expect(service.requestSuspend(first.record)).toBe(false);
  first.guest.isInUse = false;
  expect(service.requestSuspend(first.record)).toBe(true);
  service.present(ownerId, nameOf(first.record), { presented: true });
  expect(first.record.suspension).toBeUndefined();
});

test('a page with unsaved work closes only when the user has confirmed', async () => {
  const { service, open } = await createWorld();
  const { record, guest } = await open();
  guest.isInUse = true;
  const revision = service.captureClose(ownerId, nameOf(record))!;
  const close = (number: number, isConfirmed: boolean) =>
    service.closeGuest(ownerId, nameOf(record), number, isConfirmed);
  expect(await close(revision, false)).toBe(false);
  expect(await close(revision - 1, true)).toBe(false);
  expect(await close(revision, true)).toBe(true);
  expect(service.captureClose(ownerId, nameOf(record))).toBeNull();
});

test('a crashed page comes back where it was, without its ticket', async () => {
  const { service, notices, open } = await createWorld();
  const { record, guest } = await open();
  await guest.follow(`${origin}/plan?sso_ticket=secret`);
  const { handle } = record.descriptor;
  guest.loads.length = 0;
  service.recover(handle, ownerId);
  expect(guest.loads).toEqual([]);

  guest.events.crashed.emit();
  expect(notices.at(-1)).toMatchObject({ type: 'document-changed', phase: 'gone' });
  expect(() => service.recover(handle, ownerId, 7)).toThrow('recovery changed');
  service.recover(handle, ownerId);
  expect(guest.loads.map(({ url }) => url)).toEqual([`${origin}/plan`]);
  expect(JSON.stringify(notices)).not.toContain('secret');
});

test('a page that cannot be loaded ends its ticket, an interrupted one does not', async () => {
  const { service, notices, open } = await createWorld();
  const { record, guest, state } = await open();
  const fail = async (code: string): Promise<void> => {
    guest.load = () => Promise.reject(Object.assign(new Error(code), { code }));
    await service.navigate(record, `${origin}/next`);
  };
  await fail('ERR_ABORTED');
  expect(state.isInvalid).toBe(false);
  await fail('GUEST_LOAD_FAILED');
  expect(state.isInvalid).toBe(true);
  expect(notices.at(-1)).toMatchObject({ phase: 'failed' });
});

test('a page may use the devices that its manifest names, and plain http never', async () => {
  const { service, open } = await createWorld();
  const { guest, state } = await open({ uiPermissions: { camera: {} } });
  expect(service.allowPermission(origin, 'camera')).toBe(true);
  expect(service.allowPermission(origin, 'microphone')).toBe(false);
  expect(service.allowPermission('https://b.example', 'camera')).toBe(false);
  expect(await guest.follow('http://a.example/')).toBe(false);
  state.isCurrent = false;
  expect(service.allowPermission(origin, 'camera')).toBe(false);
});

test('a tab of the in-app browser that is closing does not come back', async () => {
  const { service } = await createWorld();
  const invalidated = vi.fn<() => void>();
  const record = await service.create({
    ticketId: 'ticket',
    owner,
    admitted: () => true,
    current: () => true,
    setup: () => ({ url: `${origin}/start`, bridge: false }),
    navigateInBrowser: () => false,
    businessOrigin: () => origin,
    invalidated,
    uiPermissions: {},
    origins: [origin],
    mayUseLoopback: false,
  });
  const { page: host } = owner;
  const guest = new FakeGuest({ host, slot: 'tab', partition: 'sites', url: `${origin}/start` });
  const { handle } = record.descriptor;
  service.bindBrowser(handle, ownerId, guest, 'sites');
  guest.events.crashed.emit();
  service.recover(handle, ownerId);
  expect(invalidated).toHaveBeenCalledTimes(1);
});

test('a document loses its connection with the rule that its site belongs to the application', async () => {
  const { service, open } = await createWorld();
  const port = new DocumentPort();
  Object.defineProperty(port, 'requestedBy', { value: `${origin}/start` });
  let isOurs = true;
  const { record, guest } = await open({
    port,
    businessOrigin: () => (isOurs ? origin : undefined),
  });
  service.connect(ownerId, nameOf(record));
  const { handle } = record.descriptor;
  expect(service.sdkDocument(handle, ownerId)).toBe(guest);
  isOurs = false;
  expect(service.sdkDocument(handle, ownerId)).toBeUndefined();
  expect(() => service.post(ownerId, nameOf(record), {})).toThrow('unavailable');
});
