import { expect, it, onTestFinished, vi } from 'vitest';
import { Emitter } from '#shared/async/emitter.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { NotificationPermissionGuide } from './permission-guidance.ts';

function createGuide(status: string, platform: NodeJS.Platform = 'darwin') {
  const focused = new Emitter();
  const loaded = new Emitter();
  const [sent, tracked]: [unknown[], unknown[]] = [[], []];
  const permission = { status };
  let count = 0;
  const page = {
    isLoading: true,
    onLoaded: loaded.on,
    send: (...args: unknown[]) => sent.push(args),
  };
  const guide = new NotificationPermissionGuide({
    platform,
    notifier: { isAvailable: true, queryAuthorizationStatus: async () => ({ ...permission }) },
    openSystemSettings: async () => true,
    getWindows: () => [{ isClosed: false, page }] as never,
    onWindowFocused: focused.on,
    promptCount: { read: () => count, write: (next) => void (count = next) },
    track: (event) => tracked.push(event),
    log,
  });
  return { guide, focused, loaded, sent, tracked, permission };
}

it('explains once how to allow notifications, when the page can show it', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { guide, focused, loaded, sent, tracked, permission } = createGuide('denied');
  guide.startNotificationPermissionMonitor();
  guide.startNotificationPermissionMonitor();
  await vi.advanceTimersByTimeAsync(0);
  expect(sent).toEqual([]);
  loaded.emit();
  focused.emit();
  await vi.advanceTimersByTimeAsync(0);
  expect(sent).toMatchObject([
    ['notification-permission:guidance', { promptCount: 1, permission: { enabled: false } }],
  ]);
  expect(await guide.openSettings()).toBe(true);
  expect(tracked).toEqual([
    { event_type: 'notification_permission_open_settings', prompt_count: 1 },
  ]);
  permission.status = 'authorized';
  expect(await guide.queryNotificationPermissionStatus()).toMatchObject({ enabled: true });
});

it('asks nothing where notifications are undecided or the system has no such question', async () => {
  for (const [status, platform] of [
    ['notDetermined', 'darwin'],
    ['denied', 'linux'],
  ] as const) {
    const { guide, loaded, sent } = createGuide(status, platform);
    guide.startNotificationPermissionMonitor();
    const { capable, enabled } = await guide.queryNotificationPermissionStatus();
    loaded.emit();
    expect([capable, enabled, sent]).toEqual([platform === 'darwin', platform === 'darwin', []]);
  }
});
