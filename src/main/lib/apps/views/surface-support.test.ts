import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Clipboard } from '#platform/shell/api.ts';
import { errorMessage } from '#shared/errors.ts';
import {
  assertOpaqueScreenshotBackground,
  createClipboardProvider,
  createFileDragProvider,
  FileDragStateMonitor,
} from './surface-support.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const unsupported = { supported: false, active: false, sessionId: 0 };

test('watches for dragged files only while somebody asks', () => {
  const state = { supported: true, active: true, sessionId: 3 };
  const stopFileDragMonitor = vi.fn<() => void>();
  const native = { getFileDragState: vi.fn<() => unknown>(() => state), stopFileDragMonitor };
  const provider = createFileDragProvider({ platform: 'win32', load: () => native });
  const monitor = new FileDragStateMonitor(provider);
  for (const wait of [1000, 1000, 1500]) {
    expect(monitor.read()).toEqual(state);
    expect(stopFileDragMonitor).not.toHaveBeenCalled();
    vi.advanceTimersByTime(wait);
  }
  expect(stopFileDragMonitor).toHaveBeenCalledOnce();
  for (const broken of [{ ...state, sessionId: -1 }, { ...state, active: 1 }, null]) {
    native.getFileDragState.mockReturnValue(broken);
    expect(monitor.read()).toEqual(unsupported);
  }
  monitor.dispose();
  expect(monitor.read()).toEqual(unsupported);
  const none = createFileDragProvider({ platform: 'linux', load: () => native });
  expect(none.read()).toEqual(unsupported);
});

test('reads the clipboard as far as the system can', async () => {
  const broken = async () => {
    throw new Error('No clipboard');
  };
  const files = { status: 'ok', entries: [{ path: '/a' }] } as never;
  const create = (platform: NodeJS.Platform, native?: unknown) =>
    createClipboardProvider({
      platform,
      load: () => native ?? broken(),
      clipboard: () => ({ read: broken, formats: { list: broken } }) as unknown as Clipboard,
      readFileReferences: async () => files,
    });
  const linux = create('linux');
  expect(await linux.filePaths()).toEqual(['/a']);
  expect([await linux.formats(), await linux.text(), await linux.image()]).toEqual([[], '', null]);
  expect([linux.revision(), linux.currentRevision()]).toEqual([null, null]);
  expect([await linux.isFile('/missing'), await linux.isFile(import.meta.filename)]).toEqual([
    false,
    true,
  ]);
  const windows = create('win32', {
    getClipboardRevision: () => 7,
    getClipboardFilePaths: () => ['C:\\a'],
  });
  expect([windows.currentRevision(), await windows.filePaths()]).toEqual([7, ['C:\\a']]);
});

const plain = {
  backgroundColor: 'rgb(255, 255, 255)',
  backgroundImage: 'none',
  opacity: '1',
  filter: 'none',
  mixBlendMode: 'normal',
};
const clear = { ...plain, backgroundColor: 'rgba(0, 0, 0, 0)' };

test.each([
  [plain, clear, true],
  [clear, plain, true],
  [clear, clear, false],
  [{ ...clear, backgroundImage: 'url(a)' }, plain, false],
  [{ ...plain, backgroundColor: 'rgba(0, 0, 0, 0.5)' }, plain, false],
  [plain, { ...plain, opacity: '0.9' }, false],
  [{ ...plain, filter: 'blur(1px)' }, plain, false],
])('a page %# covers what lies behind it: %s', async (root, body, isOpaque) => {
  const page = {
    document: { documentElement: root, body },
    getComputedStyle: (style: unknown) => style,
  } as unknown as Window;
  const check = async () => assertOpaqueScreenshotBackground(page);
  const message = isOpaque ? undefined : '请为目标页面设置不透明背景后截图。';
  expect(await check().catch(errorMessage)).toBe(message);
});
