import { readFile } from 'node:fs/promises';
import path from 'node:path';
import { lookupMimeType } from '#main/lib/system/lookup-mime-type.ts';
import { resolveIdentityWorkbenchPackagePath } from './paths.ts';

/** An address with a scheme, or one of another host, is none of the package's files. */
const imageSource = /(<img\b[^<>]*?\s)src=(["'])(?![a-z][a-z\d+.-]*:|\/\/|#)([^"']+)\2/gi;

interface PageImage {
  /** The path in the package, as the page names it. */
  readonly path: string;
  readonly file: string;
  readonly mimeType: string;
}

/** Returns a page of a package as one document, because its frame can load nothing else. Throws for a path that leads out. */
export async function readPackageDocument(packageRoot: string, page: string): Promise<string> {
  const { html, images } = await readPage(packageRoot, page);
  const contents = await Promise.all(
    images.map(async (image) => image && readFile(image.file, 'base64').catch(() => undefined)),
  );
  let next = 0;
  return html.replace(imageSource, (whole, start: string, quote: string) => {
    const mimeType = images[next]?.mimeType;
    const content = contents[next++];
    return content === undefined
      ? whole
      : `${start}src=${quote}data:${mimeType};base64,${content}${quote}`;
  });
}

/** Returns the paths of the images that a page of a package shows. */
export async function listPageImages(packageRoot: string, page: string): Promise<string[]> {
  const { images } = await readPage(packageRoot, page);
  return images.flatMap((image) => image?.path ?? []);
}

/** Reads a page and finds its images, in their order. Undefined stands for what is no image of the package. */
async function readPage(
  packageRoot: string,
  page: string,
): Promise<{ html: string; images: (PageImage | undefined)[] }> {
  const html = await readFile(await resolveIdentityWorkbenchPackagePath(packageRoot, page), 'utf8');
  const sources = Array.from(html.matchAll(imageSource), ([, , , source = '']) => source);
  const find = async (source: string): Promise<PageImage | undefined> => {
    const [name = ''] = source.split(/[?#]/, 1);
    const mimeType = lookupMimeType(path.basename(name));
    if (!mimeType?.startsWith('image/')) return undefined;
    const relative = path.join(path.dirname(page), decodeURIComponent(name));
    const file = await resolveIdentityWorkbenchPackagePath(packageRoot, relative);
    return { path: relative, file, mimeType };
  };
  const images = sources.map((source) => find(source).catch(() => undefined));
  return { html, images: await Promise.all(images) };
}
