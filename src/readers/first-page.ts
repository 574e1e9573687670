import sharp from 'sharp';
import type { DrawnPicture } from '#platform/reader-process/picture-requests.ts';
import { drawOfficeFile } from './office-pictures.ts';
import { drawPage, withPdf } from './pdf.ts';
import { toDrawn } from './pictures.ts';

const width = 640;

export async function drawFirstPage(file: string, extension: string): Promise<DrawnPicture> {
  if (extension === '.pdf') return toDrawn(await drawPdf(file), 'png');
  // Pages are transparent where the document draws nothing.
  const page = sharp(await drawOfficeFile(file, extension)).flatten({ background: 'white' });
  return toDrawn(await page.png().toBuffer(), 'png');
}

function drawPdf(file: string): Promise<Buffer> {
  return withPdf(file, (document) => {
    const page = document.getPage(0);
    const { originalWidth, originalHeight } = page.getOriginalSize();
    // The thumbnail shows the upper part of a tall page, so its width counts.
    return drawPage(page, width / Math.max(originalWidth, originalHeight / 2));
  });
}
