import { expect, test } from 'vitest';
import type { InvocationTarget } from '#platform/app-runtime/protocol.ts';
import { eventually } from '#test/eventually.ts';
import type { DebugOptions } from '../runtime/app-host-process.ts';
import { AppDebugger } from './app-debugger.ts';
import type { InstalledApp } from './installed-app.ts';

function createDebugger({ isFromFile = true, canOpen = true } = {}) {
  const app = { appId: 'notes', isFromFile, manifest: { runtime: { service: {} } } };
  const windows = new Set<string>();
  const sessions = new Map<string, () => void>();
  const debuggers = new AppDebugger({
    host: {
      findInstalled: () => app as InstalledApp,
      debug: (_app: InstalledApp, { kind }: InvocationTarget, options: DebugOptions) => {
        const ended = new Promise<void>((resolve) => {
          sessions.set(kind, resolve);
          options.signal.addEventListener('abort', () => resolve());
        });
        options.onServed(kind);
        return ended.finally(() => sessions.delete(kind));
      },
    },
    async openDevTools(url) {
      if (!canOpen) throw new Error('No browser');
      windows.add(url);
      return async () => void windows.delete(url);
    },
  });
  return { debuggers, windows, sessions };
}

test('each part of an application has a window with developer tools, until its session ends', async () => {
  const { debuggers, windows, sessions } = createDebugger();
  await debuggers.open('notes');
  await debuggers.open('notes');
  expect([...windows]).toEqual(['main', 'service']);
  sessions.get('main')!();
  await eventually(() => [...windows]).toEqual(['service']);
  sessions.get('service')!();
  await eventually(() => [...windows]).toEqual([]);
  await debuggers.open('notes');
  expect(windows.size).toBe(2);
});

test.each([
  ['did not come from a file', { isFromFile: false }, 'installed from a file'],
  ['has no window for the tools', { canOpen: false }, 'No browser'],
])('an application that %s is not debugged', async (_what, options, message) => {
  const { debuggers, sessions } = createDebugger(options);
  await expect(debuggers.open('notes')).rejects.toThrow(message);
  await eventually(() => sessions.size).toBe(0);
});
