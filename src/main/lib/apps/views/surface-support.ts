import { stat } from 'node:fs/promises';
import { createRequire } from 'node:module';
import type { FileDragState } from '#main/lib/desktop/floating-surfaces/surface-placement.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { getSystemClipboard } from '#main/lib/files/applications/system-clipboard.ts';
import type { Clipboard, WindowOptions } from '#platform/shell/api.ts';
import type { FileReferenceResult } from '#shared/desktop-api/system-requests.ts';

/** Returns the options of the window for a floating surface. It is shown once its page is ready. */
export function createFloatingPanelWindowOptions<Options extends WindowOptions>(
  base: Options,
): Options {
  return { ...base, style: 'panel', isHidden: true };
}

type NativeFunction = (...values: unknown[]) => unknown;
type NativeModule = Readonly<Partial<Record<string, NativeFunction>>>;

const nativeModules: Partial<Record<NodeJS.Platform, string>> = {
  darwin: '@dovri/mac-drag-session',
  win32: '@dovri/windows-input-hook',
};

interface Environment {
  platform: NodeJS.Platform;
  load: (name: string) => unknown;
  clipboard: () => Clipboard;
  readFileReferences: () => Promise<FileReferenceResult>;
}

const system: Environment = {
  platform: process.platform,
  load: createRequire(import.meta.url),
  clipboard: () => getShell().clipboard,
  readFileReferences: () => getSystemClipboard().readFileReferences(),
};

/** Returns a module without functions where there is none. */
function loadNativeModule({
  platform,
  load,
}: Pick<Environment, 'platform' | 'load'>): NativeModule {
  const name = nativeModules[platform];
  if (!name) return {};
  try {
    return load(name) as NativeModule;
  } catch {
    return {};
  }
}

/** Reads what the user has copied, for surfaces that offer to work with it. It never throws. */
export function createClipboardProvider(environment: Environment = system) {
  const native = loadNativeModule(environment);
  const { clipboard, platform, readFileReferences } = environment;
  const call = (name: string): unknown => {
    try {
      return native[name]?.() ?? null;
    } catch {
      return null;
    }
  };
  return {
    revision: () => call('getClipboardRevision'),
    currentRevision: () => call('getCurrentClipboardRevision') ?? call('getClipboardRevision'),
    formats: async () =>
      (await clipboard()
        .formats.list()
        .catch(() => null)) ?? [],
    text: async () =>
      (
        await clipboard()
          .read()
          .catch(() => ({ text: '' }))
      ).text ?? '',
    async filePaths(): Promise<string[]> {
      if (platform !== 'linux') return (call('getClipboardFilePaths') as string[] | null) ?? [];
      const result = await readFileReferences().catch(() => undefined);
      return result?.status === 'ok' ? result.entries.map(({ path }) => path) : [];
    },
    async isFile(file: string): Promise<boolean> {
      const stats = await stat(file).catch(() => undefined);
      return stats?.isFile() ?? false;
    },
    async image(): Promise<Uint8Array | null> {
      const content = await clipboard()
        .read()
        .catch(() => undefined);
      return content?.image ?? null;
    },
    stop: () => void call('stopClipboardMonitor'),
  };
}

interface FileDragProvider {
  read: () => unknown;
  stop: () => void;
}

const unsupported: Readonly<FileDragState> = Object.freeze({
  supported: false,
  active: false,
  sessionId: 0,
});

/** Returns the reader that tells whether the user is dragging files anywhere on the desktop. */
export function createFileDragProvider(
  environment: Pick<Environment, 'platform' | 'load'> = system,
): FileDragProvider {
  const { getFileDragState: read, stopFileDragMonitor } = loadNativeModule(environment);
  if (!read) return { read: () => unsupported, stop: () => undefined };
  // On macOS, reading leaves nothing running.
  return { read: () => read(), stop: () => void stopFileDragMonitor?.() };
}

const idleTimeoutMs = 1500;

/** Reads the drag state and stops watching for it soon after the last read. */
export class FileDragStateMonitor {
  readonly #provider: FileDragProvider;
  #timer: NodeJS.Timeout | undefined;
  #isDisposed = false;

  constructor(provider: FileDragProvider) {
    this.#provider = provider;
  }

  read(): Readonly<FileDragState> {
    if (this.#isDisposed) return unsupported;
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => this.#provider.stop(), idleTimeoutMs).unref();
    try {
      const { supported, active, sessionId } = this.#provider.read() as Record<string, unknown>;
      const isValid =
        typeof supported === 'boolean' &&
        typeof active === 'boolean' &&
        Number.isSafeInteger(sessionId) &&
        Number(sessionId) >= 0;
      if (!isValid) return unsupported;
      return Object.freeze({
        supported,
        active: supported && active,
        sessionId: Number(sessionId),
      });
    } catch {
      return unsupported;
    }
  }

  dispose(): void {
    this.#isDisposed = true;
    clearTimeout(this.#timer);
    this.#provider.stop();
  }
}

/**
 * Throws unless the page covers what lies behind it, so that a screenshot shows nothing else. This function is serialised
 * into the page and may reference nothing outside itself.
 */
export function assertOpaqueScreenshotBackground(frame: Window): void {
  const { documentElement, body } = frame.document;
  const [root, content] = [documentElement, body].map((part) => frame.getComputedStyle(part));
  const isOpaque = (color: string): boolean => {
    const [, alpha] = /^rgba\(.*[,/]\s*([\d.]+%?)\)$/.exec(color) ?? [];
    return alpha === undefined ? color.startsWith('rgb(') : alpha === '1' || alpha === '100%';
  };
  const isTransparent =
    root!.backgroundColor === 'rgba(0, 0, 0, 0)' && root!.backgroundImage === 'none';
  const isCovered =
    isOpaque(root!.backgroundColor) || (isTransparent && isOpaque(content!.backgroundColor));
  const isPlain = [root!, content!].every(
    ({ opacity, filter, mixBlendMode }) =>
      opacity === '1' && filter === 'none' && mixBlendMode === 'normal',
  );
  if (!isCovered || !isPlain) throw new Error('请为目标页面设置不透明背景后截图。');
}
