import { buffer } from 'node:stream/consumers';
import yauzl from 'yauzl';

const firstSlide = 'ppt/slides/slide1.xml';
const storedThumbnail = 'docProps/thumbnail.jpeg';
/** The reader fails on an entry that is larger than it declares. */
const maxEntryBytes = 4 * 1024 * 1024;

/** Returns the first slide's XML and the picture that the authoring program stored, where they exist. */
export async function scanPptxArchive(file: string): Promise<{ slideXml?: string; jpeg?: Buffer }> {
  const found = new Map<string, Buffer>();
  const zip = await yauzl.openPromise(file);
  try {
    for await (const entry of zip.eachEntry()) {
      const isWanted = entry.fileName === firstSlide || entry.fileName === storedThumbnail;
      if (!isWanted || found.has(entry.fileName) || entry.uncompressedSize > maxEntryBytes)
        continue;
      found.set(entry.fileName, await buffer(await zip.openReadStreamPromise(entry)));
    }
  } finally {
    zip.close();
  }
  return { slideXml: found.get(firstSlide)?.toString(), jpeg: found.get(storedThumbnail) };
}

const entities: Record<string, string> = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'" };

/** Returns the texts of a slide's runs, joined by blanks. */
export function readSlideText(slideXml: string): string {
  return Array.from(slideXml.matchAll(/<a:t>([^<]*)<\/a:t>/g), ([, text]) => text!.trim())
    .filter(Boolean)
    .join(' ')
    .replaceAll(/&(\w+);/g, (reference, name: string) => entities[name] ?? reference);
}
