import type { Section, SourceFailure } from '#shared/knowledge-bases/records.ts';
import type { ImageBlock } from '#shared/model-api/messages.ts';
import type { PictureRequests } from './picture-requests.ts';

export interface PageRange {
  /** The first page, counted from 1. */
  offset: number;
  limit: number;
  maxLength: number;
}

export type ArchiveFormat = 'zip' | 'tar';

/** A file, directory or other entry, as the archive describes it. */
export interface ArchiveEntry {
  /** The place among the entries, counted from 0. */
  index: number;
  /** As the archive spells it. May lead anywhere. */
  name: string;
  /** The unpacked size in bytes. Unpacking fails if it is wrong. */
  size: number;
  /** The Unix mode with the type of the file, or 0 if the archive has none. */
  mode: number;
  /** Where a link in a tar archive leads. Only symbolic links have the mode of a link. */
  linkTarget?: string;
  /** The entry is encrypted, or compressed in an unusual way. */
  isUnsupported?: boolean;
}

/** What a reader process can do with a file. Values are JSON. */
export interface FileRequests extends PictureRequests {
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
  /** Returns the readable text of a web page. */
  pageText: { input: { url: string }; output: string };
  /** Returns the entries of an archive, and stops after the first one beyond a limit. */
  archiveEntries: {
    input: { format: ArchiveFormat; maxEntries: number; maxBytes: number };
    output: ArchiveEntry[];
  };
  /** Returns the content of an entry, or only its beginning, as pieces in Base64. */
  archiveFile: {
    input: { format: ArchiveFormat; index: number; size: number; maxBytes: number };
    output: string[];
  };
  /** Writes entries to new files. Each is named by its index, its size and its path below the directory. */
  unpack: {
    input: { format: ArchiveFormat; directory: string; files: [number, number, string][] };
    output: null;
  };
}
