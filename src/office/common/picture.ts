import { imageSize } from 'image-size';
import { readInputFile } from './files.ts';
import { InputError } from './input-error.ts';

const maxPixels = 50_000_000;

export interface Size {
  width: number;
  height: number;
}

export interface Picture extends Size {
  data: Buffer;
  type: 'png' | 'jpg';
}

/** Reads a local PNG or JPEG file. Its size comes from the header, so nothing is decoded. */
export function readPicture(file: string): Picture {
  if (/^https?:/i.test(file))
    throw new InputError(`Download ${file} first and name the local file.`);
  const data = readInputFile(file);
  const { type, width = 0, height = 0 } = readHeader(data) ?? {};
  if ((type !== 'png' && type !== 'jpg') || width * height === 0) {
    throw new InputError(`${file} is not a PNG or JPEG picture.`);
  }
  if (width * height > maxPixels) {
    throw new InputError(
      `${file} is too large (${width} × ${height} pixels). Scale it down first.`,
    );
  }
  return { data, type, width, height };
}

function readHeader(data: Buffer): ReturnType<typeof imageSize> | undefined {
  try {
    return imageSize(data);
  } catch {
    return undefined;
  }
}

/** Scales a size to fit into a box, by no more than `maxScale`. */
export function fitInto(size: Size, box: Size, maxScale = Infinity): Size {
  const scale = Math.min(box.width / size.width, box.height / size.height, maxScale);
  return { width: size.width * scale, height: size.height * scale };
}
