import type { ImageBlock } from '#shared/model-api/messages.ts';

export interface ModelImage {
  block: ImageBlock;
  /** The size of the original, in pixels. */
  width: number;
  height: number;
  /** The size that the model sees, if the image was scaled down. */
  scaled?: { width: number; height: number };
}

export interface PictureShape {
  /** "pixels" are four bytes for each pixel. A PNG file that would be too large becomes a smaller JPEG file. */
  format: 'jpeg' | 'png' | 'webp' | 'pixels';
  /** The size in pixels. Without one, the picture keeps its own. */
  width?: number;
  height?: number;
  /** Defaults to "inside", which never enlarges. */
  fit?: 'inside' | 'cover' | 'contain';
  quality?: number;
  /** A picture with more pixels is refused. */
  maxPixels?: number;
}

export interface DrawnPicture {
  /** Base64. */
  data: string;
  mediaType: string;
}

export interface PictureFacts {
  /** The usual ending of such files, such as "jpg". */
  type: string;
  width: number;
  height: number;
}

/** What a reader process can do with pictures. Each request fails for a damaged file, and for one with too many pixels. */
export interface PictureRequests {
  /** Reads only the header. */
  pictureSize: { input: object; output: PictureFacts };
  /** Returns the picture in a form that model servers accept, or null for an unknown format. */
  modelImage: { input: object; output: ModelImage | null };
  /** Draws the picture upright, in another size and format. */
  drawPicture: { input: PictureShape; output: DrawnPicture };
  /** Returns an SVG file that looks like the given one and holds nothing but a bitmap. */
  drawVector: { input: object; output: string };
  /** Decodes every frame. */
  checkPicture: { input: { maxPixels?: number }; output: true };
  /** Puts a drawing over the picture and an XMP packet into it. The format stays. */
  watermarkPicture: { input: { watermark: string; xmp: string }; output: DrawnPicture };
  /** Draws the first page, slide or sheet of a document as a PNG picture. */
  firstPage: { input: { extension: string }; output: DrawnPicture };
  /** Tells by the content what kind of sound, film or picture a file is. */
  mediaType: { input: object; output: { extension: string; mediaType: string } };
}
