import { readFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import {
  parseThemeAppearancePatch,
  ThemeAppearanceService,
} from '#main/lib/desktop/theme-appearance.ts';
import type { DesktopApiIpc } from '#main/lib/desktop/ipc/desktop-api-ipc.ts';
import type { ClipboardContent, Sender } from '#platform/shell/api.ts';
import { silentLogger } from '#shared/logger.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { registerClipboardHandlers } from './clipboard-handlers.ts';
import { registerObservabilityHandlers } from './observability-handlers.ts';
import { registerThemeHandlers } from './theme-handlers.ts';

type Handler = (from: Sender, ...args: unknown[]) => unknown;

function createIpc() {
  const handlers = new Map<string, Handler>();
  const broadcasts: unknown[] = [];
  const register = (channel: string, _schema: unknown, handler: Handler) =>
    void handlers.set(channel, handler);
  const ipc = {
    handle: register,
    on: register,
    broadcast: (...event: unknown[]) => broadcasts.push(event),
  } as unknown as DesktopApiIpc;
  const call = async (channel: string, ...args: unknown[]) =>
    handlers.get(channel)!({} as Sender, ...args);
  return { ipc, call, broadcasts };
}

it('serves the clipboard, with its formats where the system does not name them', async () => {
  const { ipc, call } = createIpc();
  let content: ClipboardContent = { text: 'tea', image: new Uint8Array() };
  registerClipboardHandlers({
    ipc,
    clipboard: () => ({
      read: async () => content,
      write: async (next) => void (content = next),
      formats: { list: async () => null, read: async () => null, write: async () => false },
    }),
    loadService: () => expect.unreachable(),
  });
  expect(await call('clipboard:read-image')).toBeNull();
  content.image = new Uint8Array([1, 2]);
  expect(await call('clipboard:read-image')).toBe('data:image/png;base64,AQI=');
  expect(await call('clipboard:available-formats')).toEqual(['text/plain', 'image/png']);
  await expect(call('clipboard:write-rich-text', 'a', 1)).rejects.toThrow(
    new TypeError('Clipboard rich text payload must be strings'),
  );
  await call('clipboard:write-rich-text', 'a', '<b>a</b>');
  expect(content).toEqual({ text: 'a', html: '<b>a</b>' });
});

it('stores the appearance and tells every window of a change', async () => {
  const folder = temporaryDirectory();
  const { ipc, call, broadcasts } = createIpc();
  registerThemeHandlers(new ThemeAppearanceService(folder), ipc);
  expect(await call('theme-appearance:get')).toEqual({});
  await call('theme-appearance:update', { brightness: 'dark' });
  const appearance = { brightness: 'dark', color: 'plum' };
  expect(await call('theme-appearance:update', { color: 'plum' })).toEqual(appearance);
  expect(broadcasts.at(-1)).toEqual(['theme-appearance:changed', appearance]);
  const stored = readFileSync(path.join(folder, 'theme-appearance.json'), 'utf8');
  expect(JSON.parse(stored)).toEqual(appearance);
  expect(parseThemeAppearancePatch({})).toEqual({});
  for (const patch of [{ brightness: 'dark', extra: 1 }, [], null, { color: 'Url(' }]) {
    expect(() => parseThemeAppearancePatch(patch)).toThrow('Invalid theme appearance');
  }
});

const crash = {
  message: 'undefined is not a function',
  boundaryName: 'chat',
  localEventId: '0123456789abcdef0123456789abcdef',
  windowName: 'main',
  isStartupCrash: false,
  dedupeCount: 1,
  capReached: false,
};

it('passes on well-formed reports and keeps failures from the page', async () => {
  const { ipc, call } = createIpc();
  const sent: unknown[] = [];
  const logged: string[] = [];
  const write = (message: string): void => void logged.push(message);
  registerObservabilityHandlers({
    ipc,
    monitoring: () => ({
      captureRenderCrash: (report) => void sent.push(report),
      sendCustomBusinessEvent(name, ...rest) {
        if (name === 'broken') throw new Error('offline');
        sent.push([name, ...rest]);
      },
    }),
    log: { ...silentLogger, warn: write, error: write },
  });
  const report = (value: unknown) => call('observability:report-react-crash', value);
  const send = (value: unknown) => call('observability:rum-send-custom', value);
  await report({ ...crash, stack: 'at chat' });
  await report({ ...crash, localEventId: crash.localEventId.toUpperCase() });
  await send({ name: 'opened', value: 2 });
  await send({ name: 'opened', properties: [] });
  await send({ name: 'broken' });
  expect(sent).toEqual([{ ...crash, stack: 'at chat' }, ['opened', {}, { value: 2 }]]);
  expect(logged).toEqual([
    'Discarded malformed react crash payload',
    'Discarded malformed rum custom event payload',
    'Failed to send rum custom event',
  ]);
});
