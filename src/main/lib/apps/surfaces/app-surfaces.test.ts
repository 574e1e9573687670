import { randomUUID } from 'node:crypto';
import { expect, onTestFinished, test } from 'vitest';
import { silentLogger } from '#shared/logger.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import type { InstalledApp } from '../host/installed-app.ts';
import type { CapabilityContext } from '../runtime/app-runtime.ts';
import { connectAppSurfaces } from './app-surfaces.ts';

function openSurfaces(ids: readonly string[]) {
  const pixels = { width: 320, height: 400 };
  const size = { initial: pixels, minimum: pixels, maximum: pixels };
  const declared = ids.map((id) => ({ id, view: 'list', size }));
  const capabilities = { views: [{ id: 'list' }], surfaces: declared };
  const app = { appId: randomUUID(), installationId: 'one', manifest: { capabilities } };
  const bounds = { x: 0, y: 0, width: 1920, height: 1080 };
  const opened: (() => void)[] = [];
  const surfaces = connectAppSurfaces({
    host: { isCurrent: () => true, onChanged: () => () => {}, onWorkerEvent: () => () => {} },
    identity: undefined,
    dataDirectory: temporaryDirectory(),
    windows: {
      async createWindow() {
        const closed = new Emitter();
        const close = (): void => closed.emit();
        opened.push(close);
        return { page: { id: opened.length }, onClosed: closed.on, close } as never;
      },
      showMainWindow: async () => undefined as never,
    },
    screens: {
      all: async () => [{ isPrimary: true, bounds, workArea: bounds }],
      pointer: async () => undefined,
    } as never,
    activities: { submitForUser: async () => {} },
    log: silentLogger,
  });
  onTestFinished(() => surfaces.dispose());
  const context = { identity: { role: 'app', workerId: 'main' } } as unknown as CapabilityContext;
  const show = async (id: string) =>
    surfaces.serve(app as unknown as InstalledApp, 'show', { id }, context);
  return { show, opened };
}

test('an application cannot open its window again and again after the user has closed it', async () => {
  const { show, opened } = openSurfaces(['clock']);
  for (let count = 0; count < 5; count += 1) {
    await show('clock');
    opened.at(-1)!();
  }
  await expect(show('clock')).rejects.toMatchObject({ code: 'INVALID_REQUEST' });
  expect(opened).toHaveLength(5);
});

test('an application cannot open many windows at once', async () => {
  const ids = Array.from({ length: 64 }, (_, index) => `clock-${index}`);
  const { show, opened } = openSurfaces(ids);
  await Promise.allSettled(ids.map(show));
  expect(opened).toHaveLength(5);
});
