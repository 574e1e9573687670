/** A file that was read from an archive. */
export interface ExtractedFile {
  name: string;
  /** The path inside the archive. Files of an archive within it begin with that archive's path. */
  relativePath: string;
  mimeType: string;
  size: number;
  data: Uint8Array;
}
