import { expect, it, onTestFinished, vi } from 'vitest';
import { silentLogger as log } from '#shared/logger.ts';
import { startDesktop } from '../../test/desktop.ts';
import { X11Clipboard } from './clipboard.ts';
import { X11Display } from './x11-display.ts';

vi.setConfig({ testTimeout: 60_000 });

it('exchanges formats with another program', async () => {
  const desktop = await startDesktop();
  onTestFinished(() => desktop.stop());
  const { environment } = desktop;
  const open = (): X11Clipboard => {
    const display = new X11Display({ environment, log });
    onTestFinished(() => display.close());
    return new X11Clipboard({ display, log });
  };
  const [source, destination] = [open(), open()];
  expect(await destination.list()).toEqual([]);
  const list = new TextEncoder().encode('file:///home/a%20b.txt\r\n');
  expect(await source.write({ 'text/uri-list': list })).toBe(true);
  expect(await destination.list()).toEqual(['TARGETS', 'text/uri-list']);
  expect(await destination.read('text/uri-list')).toEqual(Buffer.from(list));
  expect(await destination.read('text/html')).toBeNull();
  await destination.write({});
  expect(await source.read('text/uri-list')).toBeNull();
});

it('is unsupported without a display', async () => {
  const formats = new X11Clipboard({ display: new X11Display({ environment: {}, log }), log });
  expect([await formats.list(), await formats.write({})]).toEqual([null, false]);
});
