import { imageSize } from 'image-size';
import { readInputFile } from './files.ts';
import { InputError } from './input-error.ts';
import { loadCanvas } from './load-canvas.ts';

const maxPixels = 50_000_000;
const jpegQuality = 90;

export interface Size {
  width: number;
  height: number;
}

export interface Picture extends Size {
  data: Buffer;
  type: 'png' | 'jpg';
  /** True if the author has chosen the size. */
  isSized?: boolean;
  /** Where it stands on a page, if not in the middle. */
  align?: 'left' | 'center' | 'right';
}

/** Reads a local PNG or JPEG file, and turns a photo upright that was taken with a tilted camera. */
export async function readPicture(file: string): Promise<Picture> {
  if (/^https?:/i.test(file))
    throw new InputError(`Download ${file} first and name the local file.`);
  const data = readInputFile(file);
  const { type, width = 0, height = 0, orientation = 1 } = readHeader(data) ?? {};
  if ((type !== 'png' && type !== 'jpg') || width * height === 0) {
    throw new InputError(`${file} is not a PNG or JPEG picture.`);
  }
  if (width * height > maxPixels) {
    throw new InputError(
      `${file} is too large (${width} × ${height} pixels). Scale it down first.`,
    );
  }
  const picture: Picture = { data, type, width, height };
  return type === 'jpg' && orientation > 1 ? turnUpright(picture) : picture;
}

/** Office programs ignore the note of the camera that says which side is up. */
async function turnUpright(picture: Picture): Promise<Picture> {
  const library = loadCanvas();
  if (!library) return picture;
  const image = await library.loadImage(picture.data);
  const { width, height } = image;
  const canvas = library.createCanvas(width, height);
  canvas.getContext('2d').drawImage(image, 0, 0);
  return { type: 'jpg', width, height, data: canvas.toBuffer('image/jpeg', jpegQuality) };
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
