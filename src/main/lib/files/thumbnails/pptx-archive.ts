import { Archive } from '#platform/reader-process/archive.ts';

const firstSlide = 'ppt/slides/slide1.xml';
const storedThumbnail = 'docProps/thumbnail.jpeg';
const maxEntryBytes = 4 * 1024 * 1024;

/** Returns the first slide's XML and the picture that the authoring program stored, where they exist. */
export async function scanPptxArchive(file: string): Promise<{ slideXml?: string; jpeg?: Buffer }> {
  const archive = await Archive.open(file);
  const read = async (part: string): Promise<Buffer | undefined> => {
    const entry = archive.entries.find(({ name }) => name === part);
    return entry && entry.size <= maxEntryBytes ? archive.read(entry) : undefined;
  };
  return { slideXml: (await read(firstSlide))?.toString(), jpeg: await read(storedThumbnail) };
}

const entities: Record<string, string> = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'" };

/** Returns the texts of a slide's runs, joined by blanks. */
export function readSlideText(slideXml: string): string {
  return Array.from(slideXml.matchAll(/<a:t>([^<]*)<\/a:t>/g), ([, text]) => text!.trim())
    .filter(Boolean)
    .join(' ')
    .replaceAll(/&(\w+);/g, (reference, name: string) => entities[name] ?? reference);
}
