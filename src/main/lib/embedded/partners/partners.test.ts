import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, it, onTestFinished, test, vi } from 'vitest';
import { ServiceError } from '#main/auth/api/service-client.ts';
import { FakeGuests } from '#main/lib/in-app-browser/test/fake-guests.ts';
import { testLease } from '#main/lib/embedded/embedded-apps/test/test-lease.ts';
import type { Page, ShellWindow } from '#platform/shell/api.ts';
import type { GuestBridgeOptions, GuestCookie } from '#platform/shell/guests/api.ts';
import { TestGuests } from '#platform/shell/guests/test/guest-browser-test.ts';
import type { AuthContextChange } from '#shared/auth-events.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { CodedError } from '#shared/errors.ts';
import { FLICKO_HOST_IPC } from '#shared/embedded-apps/bridge-channels.ts';
import { silentLogger } from '#shared/logger.ts';
import type { CanvasGuestEvent } from '#shared/partners/canvas.ts';
import { eventually } from '#test/eventually.ts';
import { startWebsites } from '#test/http-servers.ts';
import { CanvasGuests } from './canvas/canvas-guests.ts';
import {
  applyPlacement,
  type CanvasLease,
  type LayeredView,
  type Rectangle,
} from './canvas/lease.ts';
import { captureFlickoGuest, captureFlickoViewGroup } from './canvas/snapshots.ts';
import { MaterialContainer, type ViewOutcome } from './materials/material-container.ts';
import { MaterialMembers } from './materials/members.ts';
import {
  createRelayRoute,
  MATERIAL_RELAY_ORIGIN,
  MATERIAL_RELAY_QUERY,
} from './materials/relay.ts';

function createLease(zoomFactor = 1) {
  const destroyed = new Emitter();
  const frames = new Emitter<Uint8Array>();
  const log: string[] = [];
  const view: LayeredView & { capture: () => Promise<Uint8Array> } = {
    id: '7',
    isAlive: true,
    isVisible: true,
    bounds: { x: 0, y: 0, width: 0, height: 0 },
    zoomFactor: 1,
    setBounds(bounds) {
      Object.assign(view, { bounds });
    },
    setZoomFactor(factor) {
      Object.assign(view, { zoomFactor: factor });
    },
    capture: async () => new Uint8Array([1]),
    onFrame: frames.on,
    onDestroyed: destroyed.on,
  };
  const group = {
    bounds: { x: 0, y: 0, width: 0, height: 0 } as Rectangle,
    views: [view],
    setBounds(bounds: Rectangle) {
      group.bounds = bounds;
    },
    setVisible: (isVisible: boolean) => void log.push(isVisible ? 'shown' : 'hidden'),
  };
  const lease: CanvasLease = {
    id: 'lease',
    owner: { id: 1, zoomFactor },
    window: { isClosed: false, contentSize: { width: 550, height: 1000 } },
    partition: 'flicko:lease',
    group,
    view,
    placement: { bounds: { x: 100, y: 80, width: 400, height: 300 }, visible: true },
    contentReady: true,
    frozen: false,
    snapshotEpoch: 0,
    abort: new AbortController(),
    releases: [],
    listeners: new Set(),
    current: () => true,
  };
  return { lease, view, group, log, destroyed, frames };
}

test('the canvas lies over its placeholder, and outside the window while it is hidden', () => {
  const { lease, view, group, log } = createLease(1.25);
  applyPlacement(lease);
  // Cut at the edge of the window.
  expect(group.bounds).toEqual({ x: 125, y: 100, width: 425, height: 375 });
  expect(view).toMatchObject({ zoomFactor: 1.25, bounds: { x: 0, y: 0, width: 425, height: 375 } });
  lease.placement = { bounds: { x: 100, y: 80, width: 0, height: 300 }, visible: true };
  applyPlacement(lease);
  expect(group.bounds).toMatchObject({ x: 550, y: 1000 });
  expect(log).toEqual(['shown', 'hidden']);
});

describe('a still picture of the canvas', () => {
  it('is taken once for each epoch, and again only after the canvas is live', async () => {
    const { lease } = createLease();
    applyPlacement(lease);
    const first = await captureFlickoGuest(lease, 3);
    expect(first).toMatchObject({ epoch: 3, width: 400, height: 300, layers: [{ id: '7' }] });
    expect(await captureFlickoGuest(lease, 3)).toBeUndefined();
    lease.frozen = true;
    const renamed = await captureFlickoGuest(lease, 4);
    expect(renamed).toEqual({ ...first, epoch: 4, id: renamed?.id });
    expect(renamed?.id).not.toBe(first?.id);
  });

  it('is dropped if the canvas has moved meanwhile', async () => {
    const { lease, view } = createLease();
    applyPlacement(lease);
    view.capture = async () => {
      lease.placement = { bounds: { x: 0, y: 0, width: 400, height: 300 }, visible: true };
      applyPlacement(lease);
      return new Uint8Array([1]);
    };
    expect(await captureFlickoGuest(lease, 1)).toBeUndefined();
  });

  it('comes from what the view draws next if there is no surface, and is never empty', async () => {
    const { lease, view, group, frames, destroyed } = createLease();
    applyPlacement(lease);
    const failure = new Error('Current display surface not available for capture');
    view.capture = () => Promise.reject(failure);
    const [one, other] = [captureFlickoViewGroup(group), captureFlickoViewGroup(group)];
    await vi.waitFor(() => expect(frames.hasListeners).toBe(true));
    frames.emit(new Uint8Array());
    frames.emit(new Uint8Array([5]));
    expect((await one).layers).toEqual((await other).layers);
    const lost = captureFlickoViewGroup(group);
    await vi.waitFor(() => expect(frames.hasListeners).toBe(true));
    destroyed.emit();
    await expect(lost).rejects.toBe(failure);
    view.capture = async () => new Uint8Array();
    await expect(captureFlickoViewGroup(group)).rejects.toThrow('FLICKO_SNAPSHOT_EMPTY');
  });
});

describe("the partner's canvas", () => {
  const origin = 'https://canvas.example';

  async function open() {
    const guests = new FakeGuests();
    const cleared = vi.fn<(partition: string) => void>();
    const lease = testLease();
    const [windowClosed, unloaded] = [new Emitter(), new Emitter()];
    const page = { id: 1, onUnloaded: unloaded.on } as unknown as Page;
    const window = {
      isClosed: false,
      onClosed: windowClosed.on,
      getBounds: async () => ({ x: 0, y: 0, width: 800, height: 600 }),
    } as unknown as ShellWindow;
    const chosen: string[] = [];
    let bridge: GuestBridgeOptions['answer'] = () => undefined;
    const canvas = new CanvasGuests({
      guests: {
        async create(options) {
          const guest = await guests.create(options);
          guest.addBridge = async (...[given]: [GuestBridgeOptions?]) => {
            bridge = given!.answer;
            return { address: '', post: () => {}, dispose: () => {} };
          };
          return guest;
        },
        session: async (partition) => ({
          ...(await guests.session()),
          clear: async () => cleared(partition),
        }),
      },
      readConfiguration: () => ({ url: `${origin}/start`, partnerId: 'nuvikwork' }),
      createLease: () => lease,
      chooseFiles: async () => chosen,
      openExternal: async () => {},
      log: silentLogger,
    });
    const { id } = await canvas.prepareGuest({ window, page }, { theme: 'dark', locale: 'en' });
    const events: CanvasGuestEvent[] = [];
    const request = { id, owner: page };
    canvas.follow(request, (event) => events.push(event));
    const call = (channel: string, ...args: unknown[]) =>
      bridge(channel, args, { address: `${origin}/board` });
    const callFrom = (address: string) =>
      bridge(FLICKO_HOST_IPC.connect, [{ version: '1.0' }], { address });
    return { canvas, request, lease, events, cleared, chosen, call, callFrom, page };
  }

  it('reads the files that the user has chosen there, and no others', async () => {
    const folder = await mkdtemp(path.join(tmpdir(), 'canvas-'));
    onTestFinished(() => rm(folder, { recursive: true }));
    const file = path.join(folder, 'plan.txt');
    await writeFile(file, 'Plan');
    const { call, callFrom, chosen } = await open();
    expect(await callFrom('https://other.example/')).toBeUndefined();
    expect(await call(FLICKO_HOST_IPC.call, 'files.choose')).toMatchObject({ ok: false });
    const connected = await call(FLICKO_HOST_IPC.connect, { version: '1.0' });
    expect(connected).toMatchObject({ ok: true, value: { presentation: { theme: 'dark' } } });
    chosen.push(file);
    const answer = (await call(FLICKO_HOST_IPC.call, 'files.choose', {})) as {
      value: { fileId: string; name: string }[];
    };
    const [{ fileId, name }] = answer.value as [{ fileId: string; name: string }];
    expect(name).toBe('plan.txt');
    expect(await call(FLICKO_HOST_IPC.call, 'files.read', { fileId, offset: 1 })).toEqual({
      ok: true,
      value: { size: 4, data: Buffer.from('lan').toString('base64') },
    });
    expect(await call(FLICKO_HOST_IPC.call, 'files.read', { fileId: file })).toEqual({
      ok: false,
      error: 'FLICKO_HOST_FILE_UNKNOWN',
    });
  });

  it('is shown once it has loaded, and leaves nothing behind with its identity', async () => {
    const { canvas, request, lease, events, cleared, call } = await open();
    const bounds = { x: 0, y: 0, width: 400, height: 300 };
    await canvas.presentGuest(request, { bounds, visible: true });
    const shown = { type: 'visibility', isVisible: true } as const;
    await vi.waitFor(() => expect(events).toContainEqual(shown));
    // A view that the user comes back to begins with what is so now.
    const later: CanvasGuestEvent[] = [];
    canvas.follow(request, (event) => later.push(event));
    expect(later).toEqual([{ type: 'ready' }, shown]);
    expect(() =>
      canvas.configureGuest(
        { ...request, owner: { id: 2 } as Page },
        { theme: 'light', locale: 'en' },
      ),
    ).toThrow('FLICKO_GUEST_RELEASED');
    lease.revoke();
    await canvas.release(request.id);
    await vi.waitFor(() => expect(cleared).toHaveBeenCalledTimes(1));
    expect(events.filter(({ type }) => type === 'released')).toHaveLength(1);
    expect(await call(FLICKO_HOST_IPC.connect, { version: '1.0' })).toMatchObject({ ok: false });
  });
});

test('the relay page embeds the library for whoever may see it, and answers nothing else', async () => {
  const origin = 'https://materials.example';
  let isOpen = true;
  const answer = createRelayRoute({ origin, hostVersion: '1.0', isOpen: () => isOpen });
  const ask = (address: string, method = 'GET') => answer({ method, url: address });
  const relay = `${MATERIAL_RELAY_ORIGIN}/library`;
  const page = relay + MATERIAL_RELAY_QUERY;
  expect(await ask(page)?.text()).toContain(`src="${origin}/?embed=library&amp;`);
  expect([
    ask(page, 'POST')?.status,
    ask(`${MATERIAL_RELAY_ORIGIN}/other${MATERIAL_RELAY_QUERY}`)?.status,
    ask(`${relay}?context=library`)?.status,
    ask(`${relay}?context=library&features=delete`)?.status,
    ask(`${origin}/library`)?.status,
  ]).toEqual([403, 404, 400, 400, undefined]);
  isOpen = false;
  expect(ask(page)?.status).toBe(404);
});

describe('the material library', () => {
  const origin = 'https://materials.example';
  let partition: string | undefined;
  let token: string | null;
  let isCalibrated: boolean;
  let isOnline: boolean;
  beforeEach(() => {
    isOnline = true;
    partition = 'persist:material-ann';
    token = 'first';
    isCalibrated = true;
  });

  function create(deps: Partial<ConstructorParameters<typeof MaterialContainer>[0]> = {}) {
    const guests = new FakeGuests();
    const opened = new Emitter<Awaited<ReturnType<FakeGuests['create']>>>();
    const auth = new Emitter<Pick<AuthContextChange, 'reason'>>();
    const cookies = new Map<string, GuestCookie>();
    const outcomes: ViewOutcome[] = [];
    const container = new MaterialContainer({
      guests: {
        async create(options) {
          const guest = await guests.create(options);
          opened.emit(guest);
          return guest;
        },
        onOpened: opened.on,
        session: async () => ({
          ...(await guests.session()),
          cookies: async () => Array.from(cookies.values()),
          setCookie: async (cookie) => void cookies.set(cookie.name, cookie),
          clear: async () => cookies.clear(),
        }),
      },
      getPartition: () => partition,
      getOrigin: () => origin,
      hostVersion: '1.0',
      isCalibrated: () => isCalibrated,
      async fetchToken() {
        if (!isOnline) throw new CodedError('API_UNREACHABLE');
        return token;
      },
      onAuthContextChanged: auth.on,
      chooseTarget: async () => null,
      report: (outcome) => outcomes.push(outcome),
      log: silentLogger,
      ...deps,
    });
    const page = { id: 1 } as Page;
    const show = () => container.showIn(page, 'library');
    const read = async () => (await container.readMaterialView()).url !== null;
    const written = () => Array.from(cookies.values(), ({ value }) => value);
    return { auth, outcomes, read, written, show, container, opened: guests.opened };
  }

  it('opens with the current token, which leaves with the identity', async () => {
    const { auth, read, written, show, opened, outcomes } = create();
    expect(await read()).toBe(true);
    expect(written()).toEqual(['first']);
    expect(await Promise.all([show(), show()])).toEqual([true, true]);
    // The user comes back to the view.
    expect(await show()).toBe(true);
    expect(opened).toHaveLength(1);
    token = 'second';
    auth.emit({ reason: 'credential-refresh' });
    await vi.waitFor(() => expect(written()).toEqual(['second']));
    auth.emit({ reason: 'logout' });
    await vi.waitFor(() => expect(written()).toEqual([]));
    expect(opened[0]!.isClosed).toBe(true);
    partition = undefined;
    expect(await show()).toBe(false);
    expect(outcomes).toEqual(['open', 'open', 'open', 'gateClosed']);
  });

  it('keeps its page and its data while the sign-in cannot be renewed for lack of a network', async () => {
    vi.useFakeTimers();
    onTestFinished(() => void vi.useRealTimers());
    const { auth, show, opened, written } = create();
    isOnline = false;
    await expect(show()).rejects.toThrow('API_UNREACHABLE');
    isOnline = true;
    expect(await show()).toBe(true);
    isOnline = false;
    await vi.advanceTimersByTimeAsync(10 * 60_000);
    auth.emit({ reason: 'credential-refresh' });
    await vi.advanceTimersByTimeAsync(0);
    expect([opened[0]!.isClosed, written()]).toEqual([false, ['first']]);
    token = 'second';
    isOnline = true;
    await vi.advanceTimersByTimeAsync(10 * 60_000);
    expect([opened[0]!.isClosed, written()]).toEqual([false, ['second']]);
  });

  it.each(['cannot be reached', 'refuses to be embedded'])(
    'says so if its site %s',
    { timeout: 60_000 },
    async (obstacle) => {
      const guests = new TestGuests();
      onTestFinished(() => guests.stop());
      if (obstacle === 'refuses to be embedded') {
        guests.sites = await startWebsites(['materials.example'], (_request, response) => {
          const headers = { 'content-type': 'text/html', 'x-frame-options': 'DENY' };
          response.writeHead(200, headers).end('<title>Library</title>');
        });
      }
      const warnings: string[] = [];
      const { container } = create({
        guests: guests.guests,
        log: { ...silentLogger, warn: (message) => void warnings.push(message) },
      });
      expect(await container.showIn(guests.host, 'library')).toBe(true);
      const view = guests.show('library');
      await eventually(() => view.state).toMatchObject({
        address: expect.stringContaining(origin),
        failure: expect.stringMatching(/^ERR_/),
      });
      await eventually(() => warnings).toContain('Material frame failed to load');
    },
  );

  it('stays closed without a verified identity or a token', async () => {
    const { read, written, outcomes } = create();
    isCalibrated = false;
    expect(await read()).toBe(false);
    isCalibrated = true;
    token = null;
    expect(await read()).toBe(false);
    expect(outcomes).toEqual(['identityUncalibrated', 'closed']);
    expect(written()).toEqual([]);
  });
});

describe('the members of the library', () => {
  afterEach(() => void vi.useRealTimers());

  it('are asked for once by calls that come close together', async () => {
    vi.useFakeTimers();
    let identity: string | undefined = 'ann';
    const ask = vi.fn<() => Promise<unknown>>(async () => ({ isMember: true }));
    const members = new MaterialMembers({
      service: { call: ask as never },
      getIdentity: () => identity,
      log: silentLogger,
    });
    const both = Promise.all([members.refreshMembership(), members.refreshMembership()]);
    expect(await both).toEqual([true, true]);
    expect(await members.refreshMembership()).toBe(true);
    expect(ask).toHaveBeenCalledTimes(1);
    identity = 'ben';
    ask.mockRejectedValueOnce(
      new ServiceError('API_UNREACHABLE', { reason: 'unreachable', message: '' }),
    );
    expect(await members.refreshMembership()).toBeNull();
    vi.advanceTimersByTime(30_000);
    expect(await members.refreshMembership()).toBe(true);
    identity = undefined;
    expect(await members.refreshMembership()).toBeNull();
    ask.mockRejectedValueOnce(new Error('Too slow'));
    expect(await members.searchMaterialMembers({ text: 'a' })).toEqual({ status: 'unavailable' });
  });
});
