import type { Section, SourceFailure } from '#shared/knowledge-bases/records.ts';
import type { ImageBlock } from '#shared/model-api/messages.ts';

export interface ModelImage {
  block: ImageBlock;
  /** The size of the original, in pixels. */
  width: number;
  height: number;
  /** The size that the model sees, if the image was scaled down. */
  scaled?: { width: number; height: number };
}

export interface PageRange {
  /** The first page, counted from 1. */
  offset: number;
  limit: number;
  maxLength: number;
}

/** What a reader process can do with a file. Values are JSON. */
export interface FileRequests {
  /**
   * Returns the text of a document. `extension` tells its format, such as ".docx". The text for a search comes ten times as
   * fast, but lacks the numbers of lists.
   */
  sections: {
    input: { extension: string; isForSearch?: boolean };
    output: Section[] | { failure: SourceFailure };
  };
  /** Returns the text of a PDF's pages, and a picture of each page that has hardly any. */
  pdfPages: { input: PageRange; output: { text: string; images: ImageBlock[] } };
  /** Returns the image in a form that model servers accept, or null if it is damaged or of an unknown kind. */
  modelImage: { input: object; output: ModelImage | null };
  /** Returns the size in pixels that a picture's header states, or null if it is damaged. */
  pictureSize: { input: object; output: { width: number; height: number } | null };
  /** Returns the readable text of a web page. */
  pageText: { input: { url: string }; output: string };
}
