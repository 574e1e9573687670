import sharp from 'sharp';
import { afterAll, beforeAll, describe, expect, it, onTestFinished, vi } from 'vitest';
import { silentLogger as log } from '#shared/logger.ts';
import { eventually } from '#test/eventually.ts';
import type { Notifications } from '../api.ts';
import { startDesktop, type TestDesktop } from '../test/desktop.ts';
import { createDesktopServices, type DesktopServices } from './desktop-services.ts';
import { BusConnection } from './dbus/bus-connection.ts';
import { isKeyringUnlocked } from './dbus/keyring-lock.ts';
import { LockWatch } from './lock-watch.ts';
import { SleepWatch } from './sleep-watch.ts';

vi.setConfig({ testTimeout: 60_000, hookTimeout: 60_000 });

let desktop: TestDesktop;
let icon: Uint8Array;
const pageNotifications: Notifications = { show: async () => 'unavailable' };

/** Creates the services of a program on the test desktop. */
function createServices(
  environment = desktop.environment,
  platform: NodeJS.Platform = 'linux',
): DesktopServices {
  const names = { id: 'halvo', name: () => 'Halvo Office' };
  const services = createDesktopServices({
    ...names,
    platform,
    environment,
    pageNotifications,
    log,
  });
  onTestFinished(() => services.close());
  return services;
}

beforeAll(async () => {
  desktop = await startDesktop();
  const image = { width: 32, height: 32, channels: 4, background: '#cc3344' } as const;
  icon = await sharp({ create: image }).png().toBuffer();
});
afterAll(() => desktop.stop());

describe('the tray', () => {
  it('shows an icon with a menu that follows updates', async () => {
    const { tray } = createServices();
    const chosen: string[] = [];
    const entry = (label: string) => ({ label, onClick: () => chosen.push(label) });
    const item = await tray.create({
      title: 'Halvo',
      icon,
      menu: [entry('plan_2027_final'), { kind: 'separator' }, { label: 'Off', isEnabled: false }],
    });
    item?.onClicked(() => chosen.push('icon'));
    expect(await desktop.trayMenu()).toEqual(['plan_2027_final', '', 'Off']);

    // The panel draws the icon some time after it has accepted it.
    await eventually(async () => {
      if (chosen.length === 0) await desktop.clickTrayIcon();
      return chosen[0];
    }).toBe('icon');
    await desktop.chooseFromTray('plan_2027_final');
    await eventually(() => chosen.at(-1)).toBe('plan_2027_final');

    item?.update({
      menu: [entry('New task'), { label: 'Mute', isChecked: true }, entry('Quit')],
      icon,
    });
    await eventually(() => desktop.trayMenu()).toEqual(['New task', 'Mute', 'Quit']);
    await desktop.chooseFromTray('Quit');
    await eventually(() => chosen.at(-1)).toBe('Quit');

    // A panel that starts again must learn of the icon.
    await desktop.stopPanel();
    await desktop.startPanel();
    await eventually(() => desktop.trayMenu()).toContain('Quit');

    await item?.close();
    item?.update({ title: 'Ignored' });
    await eventually(() => desktop.trayMenu()).toEqual([]);
    // No dock runs here that could show a badge.
    expect(await tray.setBadge(3)).toBe(false);
  });

  it('shows its icon as soon as the panel runs, which may start later at login', async () => {
    const info = vi.spyOn(log, 'info');
    await desktop.stopPanel();
    const { tray } = createServices();
    const menu = [{ label: 'Quit', onClick() {} }];
    const item = tray.create({ title: 'Halvo', icon, menu });
    await eventually(() => info.mock.calls.length).toBe(1);
    await desktop.startPanel();
    expect(await item).not.toBe(null);
    await eventually(() => desktop.trayMenu()).toEqual(['Quit']);
  });
});

describe('notifications', () => {
  it('carry the name of the application, show text as it is and report their click', async () => {
    const { notifications } = createServices();
    const body = 'a <b>bold</b> & "plain" report';
    const clicked = notifications.show({ title: 'Task finished', body });
    await eventually(() => desktop.notifications().at(-1)).toEqual({
      application: 'Halvo Office',
      title: 'Task finished',
      body: 'a &lt;b&gt;bold&lt;/b&gt; &amp; "plain" report',
    });
    await desktop.clickNotification();
    expect(await clicked).toBe('clicked');

    const withdrawal = new AbortController();
    const withdrawn = notifications.show({ title: 'Old news', signal: withdrawal.signal });
    await eventually(() => desktop.notifications().at(-1)?.title).toBe('Old news');
    withdrawal.abort();
    expect(await withdrawn).toBe('closed');
  });
});

describe('global keys', () => {
  it('reach the program that registered them, whatever the locks are, once per press', async () => {
    const [one, other] = [createServices(), createServices()];
    const pressed: string[] = [];
    const register = ({ shortcuts }: DesktopServices, accelerator: string) =>
      shortcuts.register(accelerator, () => pressed.push(accelerator));
    const release = await register(one, 'Control+Shift+K');
    expect(await register(other, 'Ctrl+Shift+k')).toBe('taken');
    expect(await register(one, 'CommandOrControl+Shift+K')).toBe('taken');
    for (const invalid of ['Control+', 'Hyper+K', 'Control+Nothing', ''])
      expect(await register(one, invalid)).toBe('invalid');
    expect(await register(one, 'Alt+?')).toBeTypeOf('function');

    await desktop.pressKeys('ctrl+shift+k', 'Num_Lock', 'ctrl+shift+k', 'Num_Lock', 'alt+question');
    const wanted = ['Control+Shift+K', 'Control+Shift+K', 'Alt+?'];
    await eventually(() => pressed).toEqual(wanted);

    if (typeof release === 'function') release();
    await eventually(async () => typeof (await register(other, 'Control+Shift+K'))).toBe(
      'function',
    );
  });

  it('can be watched without being withheld', async () => {
    const { shortcuts } = createServices();
    const events: string[] = [];
    const stop = await shortcuts.watchKeys(({ kind, code }) => events.push(`${kind} ${code}`));
    expect(stop).not.toBe(null);
    await desktop.pressKeys('Control_L', 'Control_L', 'F5');
    const taps = ['ControlLeft', 'ControlLeft', 'F5'].flatMap((code) => [
      `down ${code}`,
      `up ${code}`,
    ]);
    await eventually(() => events).toEqual(taps);
    stop?.();
  });
});

it('reports sleep as the system announces it, and only once', async () => {
  vi.useFakeTimers({ toFake: ['setInterval'] });
  onTestFinished(() => void vi.useRealTimers());
  const address = desktop.environment.DBUS_SESSION_BUS_ADDRESS!;
  const [system, systemBus] = [1, 2].map(() => new BusConnection({ address, log }));
  onTestFinished(async () => {
    await Promise.all([system!.close(), systemBus!.close()]);
  });
  const manager = await system!.connect();
  await manager!.requestName('org.freedesktop.login1', 0);
  const events: string[] = [];
  const watch = new SleepWatch({ systemBus, log });
  watch.onSuspending(() => events.push('suspending'));
  watch.onResumed(({ asleepSince }) => events.push(`resumed ${asleepSince <= Date.now()}`));
  vi.advanceTimersByTime(5000);
  const announce = (isGoingToSleep: boolean): void =>
    manager!.sendSignal(
      '/org/freedesktop/login1',
      'org.freedesktop.login1.Manager',
      'PrepareForSleep',
      'b',
      [isGoingToSleep],
    );
  await eventually(() => {
    if (events.length === 0) announce(true);
    return events[0];
  }).toBe('suspending');
  announce(false);
  await eventually(() => events.at(-1)).toBe('resumed true');
  vi.advanceTimersByTime(5000);
  expect(events.filter((event) => event.startsWith('resumed'))).toHaveLength(1);
});

it('reports that the desktop has locked the screen', async () => {
  const address = desktop.environment.DBUS_SESSION_BUS_ADDRESS!;
  const [saver, sessionBus] = [1, 2].map(() => new BusConnection({ address, log })) as [
    BusConnection,
    BusConnection,
  ];
  onTestFinished(async () => {
    await Promise.all([saver.close(), sessionBus.close()]);
  });
  const bus = (await saver.connect())!;
  let count = 0;
  new LockWatch({ platform: 'linux', sessionBus, log }).onLocked(() => (count += 1));
  const announce = (isActive: boolean): void =>
    bus.sendSignal('/ScreenSaver', 'org.gnome.ScreenSaver', 'ActiveChanged', 'b', [isActive]);
  await eventually(() => {
    if (count === 0) announce(true);
    return count;
  }).toBe(1);
  announce(false);
  announce(true);
  await eventually(() => count).toBe(2);
  expect(count).toBe(2);
});

it('tells whether the keyring is locked', async () => {
  const address = desktop.environment.DBUS_SESSION_BUS_ADDRESS!;
  const [service, own] = [1, 2].map(() => new BusConnection({ address, log })) as [
    BusConnection,
    BusConnection,
  ];
  onTestFinished(async () => {
    await Promise.all([service.close(), own.close()]);
  });
  expect(await isKeyringUnlocked(new BusConnection({ address: undefined, log }))).toBe(false);
  expect(await isKeyringUnlocked(own)).toBe(false);
  const bus = (await service.connect())!;
  let isLocked = true;
  await service.offer(bus, '/org/freedesktop/secrets/aliases/default', {
    name: 'org.freedesktop.Secret.Collection',
    properties: { Locked: { type: 'b', access: 'read', get: () => isLocked } },
  });
  await bus.requestName('org.freedesktop.secrets', 0);
  expect(await isKeyringUnlocked(own)).toBe(false);
  isLocked = false;
  expect(await isKeyringUnlocked(own)).toBe(true);
});

it('answers "unsupported" without a desktop, and once the desktop has gone', async () => {
  const expectNothing = async (services: DesktopServices): Promise<void> => {
    const { tray, notifications, shortcuts, pointer } = services;
    expect(await tray.create({ title: '', icon, menu: [] })).toBe(null);
    expect(await tray.setBadge(1)).toBe(false);
    expect(await notifications.show({ title: 'Nobody sees this' })).toBe('unavailable');
    expect(await shortcuts.register('Control+K', () => {})).toBe('unsupported');
    expect(await shortcuts.watchKeys(() => {})).toBe(null);
    expect(await pointer()).toBeUndefined();
  };
  await expectNothing(createServices({}));
  await expectNothing(createServices({ DISPLAY: ':9999', XDG_RUNTIME_DIR: '/nowhere' }));
  await expectNothing(createServices(desktop.environment, 'darwin'));

  const passing = await startDesktop();
  const services = createServices(passing.environment);
  const item = await services.tray.create({ title: 'Halvo', icon, menu: [] });
  const shown = services.notifications.show({ title: 'Task finished' });
  const release = await services.shortcuts.register('Control+K', () => {});
  const stop = await services.shortcuts.watchKeys(() => {});
  await eventually(() => passing.notifications()).toHaveLength(1);
  await passing.stop();
  expect(await shown).toBe('closed');
  if (typeof release === 'function') release();
  stop?.();
  item?.update({ title: 'Still here', menu: [] });
  await item?.close();
  await expectNothing(services);
});
