import { randomUUID } from 'node:crypto';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { validatePngIntegrity } from '#main/lib/files/images/png-integrity.ts';
import type { Bounds } from '#platform/shell/api.ts';
import { DesktopControlError } from '../desktop-control-error.ts';

export interface CapturedImage {
  bytes: Uint8Array;
  /** The size of the captured area in CSS pixels. */
  cssWidth: number;
  cssHeight: number;
  /** Whether the document stayed the same while the picture was taken. */
  consistency: 'stable' | 'changed';
  crop?: Bounds | undefined;
  captureStartedAt?: string;
  captureFinishedAt?: string;
}

interface Asset {
  session: string;
  expires: number;
  bytes: Uint8Array;
  sha256: string;
}

const maxAssets = 8;
const maxImageBytes = 20 * 1024 * 1024;
const pngSignature = Buffer.from([137, 80, 78, 71, 13, 10, 26, 10]);

/** Keeps the latest screenshots until their caller has fetched them or they expire. */
export class ScreenshotAssets {
  readonly #assets = new Map<string, Asset>();

  /** Stores a picture and returns what is known of it. An image point is a CSS point times the scale, plus the offset. */
  storeImage(image: CapturedImage, session: string, expires: number) {
    const { bytes, cssWidth, cssHeight, crop } = image;
    const { width, height } = readPngSize(bytes);
    const id = randomUUID();
    const sha256 = sha256Hex(bytes);
    while (this.#assets.size >= maxAssets) {
      const [oldest] = this.#assets.keys();
      this.#assets.delete(oldest!);
    }
    this.#assets.set(id, { session, expires, bytes, sha256 });
    const [scaleX, scaleY] = [width / cssWidth, height / cssHeight];
    return {
      asset_id: id,
      mime_type: 'image/png' as const,
      byte_length: bytes.length,
      sha256,
      width,
      height,
      css_width: cssWidth,
      css_height: cssHeight,
      consistency: image.consistency,
      ...(crop && { crop }),
      ...(image.captureStartedAt && { capture_started_at: image.captureStartedAt }),
      ...(image.captureFinishedAt && { capture_finished_at: image.captureFinishedAt }),
      css_to_image: {
        scale_x: scaleX,
        scale_y: scaleY,
        offset_x: -(crop?.x ?? 0) * scaleX,
        offset_y: -(crop?.y ?? 0) * scaleY,
      },
    };
  }

  read(id: string, session: string): Uint8Array {
    const asset = this.#assets.get(id);
    if (asset?.session === session) return asset.bytes;
    throw new DesktopControlError('INVALID_INPUT', 'The screenshot has expired; take another one');
  }

  prune(now: number): void {
    for (const [id, { expires }] of this.#assets) if (expires <= now) this.#assets.delete(id);
  }

  clear(): void {
    this.#assets.clear();
  }
}

function readPngSize(image: Uint8Array): { width: number; height: number } {
  const bytes = Buffer.from(image.buffer, image.byteOffset, image.byteLength);
  const isPng = bytes.subarray(0, pngSignature.length).equals(pngSignature);
  if (!isPng || bytes.length > maxImageBytes) {
    throw new DesktopControlError('UI_OBSERVATION_FAILED', 'The screenshot is not a usable image');
  }
  validatePngIntegrity(bytes);
  return { width: bytes.readUInt32BE(16), height: bytes.readUInt32BE(20) };
}
