import { isHarmony } from '#main/lib/system/entry-names.ts';
import { errorMessage } from '#shared/errors.ts';

const CAPTURE_TIMEOUT_MS = 10_000;
const pngPrefix = 'data:image/png;base64,';

/** Calls a function of the HarmonyOS host application. "void" means that it answers only through the callback. */
export type HarmonyBridge = (name: string, returnKind: 'void', ...args: unknown[]) => void;

interface Deps {
  platform: string;
  callBridge: HarmonyBridge;
  timeoutMs?: number;
}

/** Captures the screen of a HarmonyOS device and returns the image in PNG format. */
export function captureHarmonyScreenshot(options: unknown, deps: Deps): Promise<Uint8Array> {
  const { platform, callBridge, timeoutMs = CAPTURE_TIMEOUT_MS } = deps;
  return new Promise((resolve, reject) => {
    if (!isHarmony(platform)) {
      throw new Error('Native screenshot is only available on HarmonyOS');
    }
    const timer = setTimeout(
      () => reject(new Error('Native screenshot bridge timed out')),
      timeoutMs,
    );
    const onCaptured = (dataUrl: unknown, error: unknown): void => {
      clearTimeout(timer);
      try {
        resolve(decodeImage(dataUrl, error));
      } catch (failure) {
        reject(failure as Error);
      }
    };
    try {
      callBridge('ScreenshotAdapter.CaptureImage', 'void', options, onCaptured);
    } catch (error) {
      clearTimeout(timer);
      reject(new Error(errorMessage(error)));
    }
  });
}

function decodeImage(dataUrl: unknown, error: unknown): Uint8Array {
  if (typeof error === 'string' && error) throw new Error(error);
  if (typeof dataUrl !== 'string' || !dataUrl.startsWith(pngPrefix)) {
    throw new Error('Native screenshot returned invalid image data');
  }
  const image = Buffer.from(dataUrl.slice(pngPrefix.length), 'base64');
  if (image.length === 0) throw new Error('Captured image is empty');
  return image;
}
