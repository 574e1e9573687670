import { afterEach, expect, it, vi } from 'vitest';
import { StartupRunner } from '#main/lib/system/lifecycle/startup-tasks.ts';
import { ServiceRegistry } from '#main/lib/system/lifecycle/service-registry.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { decideSecondInstanceHandling } from './launch-arguments.ts';
import { initPostWindowServices } from './post-window.ts';
import { startupTasks } from './tasks.ts';

afterEach(() => vi.useRealTimers());

it.each([
  [' "C:\\App\\Native-Messaging-Host.BAT" ', 'native_messaging_host', false],
  ['/x/native-messaging-host/host.js', 'native_messaging_host', false],
  ['--updated', 'update_completed', false],
  ['/x/native-messaging-host.sh.txt', 'normal_activation', true],
])('treats a second launch with %s as %s', (argument, reason, activates) => {
  const decision = decideSecondInstanceHandling({
    commandLine: ['app', argument],
    isQuitting: true,
  });
  expect(decision).toMatchObject({
    reason,
    shouldCancelQuit: activates,
    shouldActivateWindow: activates,
  });
});

it('lists the start-up tasks in an order that their dependencies allow', () => {
  const services = new ServiceRegistry({ log });
  expect(() => new StartupRunner(startupTasks, { services, log })).not.toThrow();
});

it('holds back only the delayed tasks while nobody is signed in', async () => {
  vi.useFakeTimers();
  const steps: string[] = [];
  const record = async (step: string): Promise<void> => void steps.push(step);
  let signIn = (): void => {};
  await initPostWindowServices(
    { run: record },
    {
      links: {
        findIn: (argv) => argv[0],
        handleDeepLink: record,
        markReady: () => record('ready'),
      },
      argv: ['link'],
      whenAuthorized: () => new Promise((resolve) => (signIn = resolve)),
    },
  );
  await vi.runAllTimersAsync();
  expect(steps).toEqual(['post-window', 'link', 'ready', 'idle']);
  signIn();
  await vi.runAllTimersAsync();
  expect(steps.at(-1)).toBe('delayed');
});
