import { crc32, deflateSync } from 'node:zlib';
import sharp from 'sharp';

const signature = Buffer.from([137, 80, 78, 71, 13, 10, 26, 10]);

function chunk(type: string, data: Uint8Array): Buffer {
  const body = Buffer.concat([Buffer.from(type), data]);
  const [length, checksum] = [Buffer.alloc(4), Buffer.alloc(4)];
  length.writeUInt32BE(data.length);
  checksum.writeUInt32BE(crc32(body));
  return Buffer.concat([length, body, checksum]);
}

/** Returns a small PNG file that says to be `side` pixels wide and high. With `isWhole`, it has all of them. */
function createPng(side: number, isWhole: boolean): Buffer {
  const header = Buffer.alloc(13);
  header.writeUInt32BE(side, 0);
  header.writeUInt32BE(side, 4);
  // One bit for each pixel, in shades of grey.
  header[8] = 1;
  const pixels = Buffer.alloc(isWhole ? side * (1 + Math.ceil(side / 8)) : 10);
  const data = chunk('IDAT', deflateSync(pixels));
  return Buffer.concat([signature, chunk('IHDR', header), data, chunk('IEND', Buffer.alloc(0))]);
}

const svg = (content: string, size = 90): string =>
  `<svg xmlns="http://www.w3.org/2000/svg" width="${size}" height="${size}">${content}</svg>`;

/** Each group repeats the one before it ten times, so that 2 kB stand for ten million squares. */
const groups = Array.from(
  { length: 7 },
  (_, level) => `<g id="a${level + 1}">${`<use href="#a${level}"/>`.repeat(10)}</g>`,
);
const entities = Array.from(
  { length: 9 },
  (_, level) => `<!ENTITY e${level + 1} "${`&e${level};`.repeat(10)}">`,
);

/** An SVG file that fills the memory of a browser that draws it. */
export const endlessDrawing = svg(
  `<defs><rect id="a0" width="1" height="1"/>${groups.join('')}</defs><use href="#a7"/>`,
);

/** An icon file whose first entry has the length 0, so that its reader never gets to the next one. */
export const endlessIcon = Buffer.from(`icns\0\0\u0001\0is32${'\0'.repeat(68)}`, 'latin1');

/** Pictures that were made to do harm. None of them can be shown. */
export function createHostilePictures(): Record<string, Buffer> {
  return {
    'an icon file with a loop': endlessIcon,
    'a JPEG XL file with a loop': Buffer.concat([
      Buffer.from('\0\0\0\fJXL \r\n\x87\n\0\0\0\x14ftypjxl \0\0\0\0jxl ', 'latin1'),
      Buffer.alloc(64),
    ]),
    'a drawing without end': Buffer.from(endlessDrawing),
    'a drawing with endless text': Buffer.from(
      `<!DOCTYPE svg [<!ENTITY e0 "aaaaaaaaaa">${entities.join('')}]>${svg('<text>&e9;</text>')}`,
    ),
    'a PNG file that lies about its size': createPng(100_000, false),
    'a PNG file of 900 million pixels': createPng(30_000, true),
    'text that is called a picture': Buffer.from('This is no picture. '.repeat(100)),
    'an empty file': Buffer.alloc(0),
  };
}

/** Returns the first half of a file in each usual format. Some readers show what is there. */
export async function createBrokenPictures(): Promise<Record<string, Buffer>> {
  const noise = { type: 'gaussian', mean: 128, sigma: 60 } as const;
  const create = { width: 200, height: 200, channels: 3, background: 'red', noise } as const;
  const files = (['jpeg', 'png', 'webp', 'gif', 'tiff', 'avif'] as const).map(async (format) => {
    const whole = await sharp({ create }).toFormat(format).toBuffer();
    return [`half of a ${format} file`, whole.subarray(0, whole.length / 2)] as const;
  });
  return Object.fromEntries(await Promise.all(files));
}

/** Drawings that are odd, but can be shown. */
export const heavyDrawings = {
  'a drawing with huge filters': svg(
    '<filter id="f"><feGaussianBlur stdDeviation="900"/><feTurbulence numOctaves="50"/></filter>' +
      '<rect width="90" height="90" filter="url(#f)"/>',
  ),
  'a drawing that loads other files': svg(
    '<image href="file:///etc/passwd" width="9" height="9"/>' +
      '<image href="https://files.example/dot.png" width="9" height="9"/><script>alert(1)</script>',
  ),
  'a drawing of 900 million pixels': svg('<rect width="9" height="9"/>', 30_000),
};
