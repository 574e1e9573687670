import { lstat, stat } from 'node:fs/promises';
import path from 'node:path';
import { runProgram } from '#main/lib/system/run-program.ts';
import { findBrowser } from '#platform/shell/browser/find.ts';
import { readPicture } from '#platform/reader-process/read-picture.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { SingleFlight } from '#shared/async/single-flight.ts';
import { cutText } from '#shared/cut-text.ts';
import { readSlideText, scanPptxArchive } from './pptx-archive.ts';
import { PreviewCache } from './preview-cache.ts';
import { SystemThumbnails, type Thumbnail } from './system-thumbnails.ts';

type PreviewResult =
  | ({ type: 'thumbnail' } & Thumbnail)
  | { type: 'title'; title: string }
  | { type: 'empty' };

interface TiffPreview {
  dataUrl: string;
  mimeType: string;
  watermarkApplicable: false;
}

const fileTypes = {
  PPTX: ['.pptx'],
  HTML: ['.html', '.htm'],
  PDF: ['.pdf'],
  Office: ['.docx', '.xlsx'],
};
const maxTitleLength = 200;
const sampledSide = 128;

/** Makes small pictures of documents. The caller authorises the paths. With `bypass`, no cache is used. */
export class DocumentPreviews {
  readonly #system: SystemThumbnails;
  readonly #previews = new PreviewCache<PreviewResult>(300);
  readonly #tiffPreviews = new PreviewCache<TiffPreview>(4);
  readonly #pagesInFlight = new SingleFlight<string, PreviewResult>();
  readonly #browser = new KeyedMutex();

  constructor(deps: { system: SystemThumbnails }) {
    this.#system = deps.system;
  }

  /** Chooses the extractor by the file's name. Other files have an empty preview. */
  async extractPreview(filePath: string): Promise<PreviewResult> {
    if (isOfType(filePath, 'PPTX')) return this.extractPptxPreview(filePath);
    if (isOfType(filePath, 'HTML')) return this.extractHtmlPreview(filePath);
    if (isOfType(filePath, 'PDF')) return this.extractPdfPreview(filePath);
    return isOfType(filePath, 'Office') ? this.extractOfficePreview(filePath) : { type: 'empty' };
  }

  extractPptxPreview(filePath: string, bypass = false): Promise<PreviewResult> {
    return this.#extract('PPTX', filePath, bypass, async (file) =>
      this.#resolvePptxPreviewAfterZipScan(file, await scanPptxArchive(file)),
    );
  }

  extractHtmlPreview(filePath: string, bypass = false): Promise<PreviewResult> {
    return this.#extract('HTML', filePath, bypass, (file) => {
      const extract = () => this.#extractHtmlPreviewInternal(file);
      return bypass ? extract() : this.#pagesInFlight.run(file, extract);
    });
  }

  extractPdfPreview(filePath: string, bypass = false): Promise<PreviewResult> {
    return this.#extract('PDF', filePath, bypass, async (file) => {
      const page = await drawFirstPage(file);
      if (!page) throw new Error('The document is damaged');
      return { type: 'thumbnail', ...page };
    });
  }

  /** Shows the first page of a document or the first cells of a workbook. */
  extractOfficePreview(filePath: string, bypass = false): Promise<PreviewResult> {
    return this.#extract('Office', filePath, bypass, async (file) => {
      const thumbnail = await this.#unlessBlank(await drawFirstPage(file));
      return thumbnail ? { type: 'thumbnail', ...thumbnail } : { type: 'empty' };
    });
  }

  /** Returns the first page. With `strict`, links of either kind are refused. */
  async getTiffPreviewDataUrl(filePath: string, strict = false): Promise<TiffPreview> {
    const stats = await (strict ? lstat : stat)(filePath);
    if (!stats.isFile() || (strict && stats.nlink > 1))
      throw new Error('Preview image source is not a file');
    return this.#tiffPreviews.get(filePath, async () => {
      const drawn = await readPicture('drawPicture', filePath, { format: 'png' });
      if (!drawn) throw new Error('Failed to convert TIFF image for preview');
      const { data, mediaType } = drawn;
      const dataUrl = `data:${mediaType};base64,${data}`;
      return { dataUrl, mimeType: mediaType, watermarkApplicable: false };
    });
  }

  async #extract(
    kind: keyof typeof fileTypes,
    filePath: string,
    bypass: boolean,
    extract: (file: string) => Promise<PreviewResult>,
  ): Promise<PreviewResult> {
    if (filePath.split(/[/\\]/).includes('..'))
      throw new Error('Invalid path: path traversal not allowed');
    if (!isOfType(filePath, kind)) {
      throw new Error(`Invalid file type: only ${fileTypes[kind].join('/')} is supported`);
    }
    const file = path.resolve(filePath);
    try {
      return await (bypass ? extract(file) : this.#previews.get(file, () => extract(file)));
    } catch (cause) {
      const message = cause instanceof Error ? cause.message : 'Unknown error';
      throw new Error(`Failed to extract ${kind} preview: ${message}`, { cause });
    }
  }

  async #resolvePptxPreviewAfterZipScan(
    file: string,
    { slideXml = '', jpeg }: { slideXml?: string; jpeg?: Buffer },
  ): Promise<PreviewResult> {
    const thumbnail =
      (await this.#system.generatePptxFirstSlideThumbnailWithPowerPoint(file)) ??
      (await this.#unlessBlank(await this.#system.readShellThumbnail(file))) ??
      (await this.#unlessBlank(
        jpeg && { data: jpeg.toString('base64'), mimeType: 'image/jpeg' },
      )) ??
      (await this.#unlessBlank(await drawFirstPage(file)));
    if (thumbnail) return { type: 'thumbnail', ...thumbnail };
    const title = cutText(readSlideText(slideXml), maxTitleLength);
    return title ? { type: 'title', title } : { type: 'empty' };
  }

  async #extractHtmlPreviewInternal(file: string): Promise<PreviewResult> {
    const thumbnail =
      (await this.#browser.run('render', () => this.#system.renderHtml(file))) ??
      (await this.#unlessBlank(await this.#system.readShellThumbnail(file)));
    return thumbnail ? { type: 'thumbnail', ...thumbnail } : { type: 'empty' };
  }

  async #unlessBlank(thumbnail: Thumbnail | undefined): Promise<Thumbnail | undefined> {
    const isBlank =
      thumbnail &&
      (await this.isNearWhitePlaceholderThumbnail(Buffer.from(thumbnail.data, 'base64')));
    return isBlank ? undefined : thumbnail;
  }

  /** Returns whether the image shows only a blank page. Never throws. */
  async isNearWhitePlaceholderThumbnail(imageBytes: Uint8Array): Promise<boolean> {
    if (imageBytes.length === 0) return true;
    const bitmap = await drawSample(imageBytes).catch(() => Buffer.alloc(0));
    const samples: number[] = [];
    for (let at = 0; at + 4 <= bitmap.length; at += 4) {
      samples.push((bitmap[at]! + bitmap[at + 1]! + bitmap[at + 2]!) / 3);
    }
    if (samples.length === 0) return false;
    const mean = samples.reduce((sum, value) => sum + value) / samples.length;
    return mean > 250 && Math.max(...samples) - Math.min(...samples) < 4;
  }
}

async function drawFirstPage(file: string): Promise<Thumbnail | undefined> {
  const extension = path.extname(file).toLowerCase();
  const page = await readPicture('firstPage', file, { extension }, { isOneOfMany: true });
  return page && { data: page.data, mimeType: page.mediaType };
}

/** Returns four bytes for each pixel. */
async function drawSample(image: Uint8Array): Promise<Buffer> {
  const size = { width: sampledSide, height: sampledSide };
  const drawn = await readPicture('drawPicture', image, { format: 'pixels', ...size });
  return Buffer.from(drawn?.data ?? '', 'base64');
}

function isOfType(file: string, kind: keyof typeof fileTypes): boolean {
  return fileTypes[kind].includes(path.extname(file).toLowerCase());
}

let previews: DocumentPreviews | undefined;

export function getDocumentPreviews(): DocumentPreviews {
  previews ??= new DocumentPreviews({
    system: new SystemThumbnails({
      platform: process.platform,
      runProgram,
      browser: findBrowser(process.env),
    }),
  });
  return previews;
}
