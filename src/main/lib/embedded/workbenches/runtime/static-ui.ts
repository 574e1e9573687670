import { readFile } from 'node:fs/promises';
import path from 'node:path';
import { lookupMimeType } from '#main/lib/system/lookup-mime-type.ts';
import { resolveIdentityWorkbenchPackagePath } from '../packages/paths.ts';

/** An address with a scheme, or one of another host, is none of the package's files. */
const imageSource = /(<img\b[^>]*?\s)src=(["'])(?![a-z][a-z\d+.-]*:|\/\/|#)([^"']+)\2/gi;

/** Returns a page of a package as one document, because its frame can load nothing else. Throws for a path that leads out. */
export async function readPackageDocument(packageRoot: string, file: string): Promise<string> {
  const document = await resolveIdentityWorkbenchPackagePath(packageRoot, file);
  const html = await readFile(document, 'utf8');
  return inlineLocalImageSources(html, file, packageRoot);
}

/** Replaces images of the package by their content. Whatever is not such an image is left as it is. */
export async function inlineLocalImageSources(
  html: string,
  htmlFile: string,
  packageRoot: string,
): Promise<string> {
  const matches = [...html.matchAll(imageSource)];
  const images = await Promise.all(
    matches.map(([, , , source = '']) =>
      readImage(source, path.dirname(htmlFile), packageRoot).catch(() => undefined),
    ),
  );
  let next = 0;
  return html.replace(imageSource, (whole, start: string, quote: string) => {
    const image = images[next++];
    return image === undefined ? whole : `${start}src=${quote}${image}${quote}`;
  });
}

async function readImage(
  source: string,
  directory: string,
  packageRoot: string,
): Promise<string | undefined> {
  const [name = ''] = source.split(/[?#]/, 1);
  const mimeType = lookupMimeType(path.basename(name));
  if (!mimeType?.startsWith('image/')) return undefined;
  const relative = path.join(directory, decodeURIComponent(name));
  const file = await resolveIdentityWorkbenchPackagePath(packageRoot, relative);
  return `data:${mimeType};base64,${await readFile(file, 'base64')}`;
}
