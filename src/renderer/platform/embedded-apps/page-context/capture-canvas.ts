const maxWidth = 1600;

interface Region {
  left: number;
  top: number;
  width: number;
  height: number;
}

export interface Crop {
  x: number;
  y: number;
  width: number;
  height: number;
  outputWidth: number;
  outputHeight: number;
}

/** Returns the part of a picture of the window that shows the region, or undefined if it shows nothing of it. */
export function findCrop(
  picture: { naturalWidth: number; naturalHeight: number },
  { left, top, width, height }: Region,
  view: { innerWidth: number; innerHeight: number },
): Crop | undefined {
  const scaleX = picture.naturalWidth / Math.max(1, view.innerWidth);
  const scaleY = picture.naturalHeight / Math.max(1, view.innerHeight);
  const x = Math.max(0, left * scaleX);
  const y = Math.max(0, top * scaleY);
  const cropWidth = Math.min(width * scaleX, picture.naturalWidth - x);
  const cropHeight = Math.min(height * scaleY, picture.naturalHeight - y);
  if (!(cropWidth > 0 && cropHeight > 0)) return undefined;
  const factor = Math.min(1, maxWidth / cropWidth);
  return {
    x,
    y,
    width: cropWidth,
    height: cropHeight,
    outputWidth: Math.max(1, Math.round(cropWidth * factor)),
    outputHeight: Math.max(1, Math.round(cropHeight * factor)),
  };
}

/**
 * Crops a picture of the window to a region and returns it as a PNG data URL. Returns the whole picture if it does not
 * show the region, so a caller that must not send more than the region has to compare the two.
 */
export async function captureCanvasPng(source: string, region: Region): Promise<string> {
  const image = new Image();
  image.src = source;
  await image.decode();
  const crop = findCrop(image, region, window);
  if (!crop) return source;
  const canvas = document.createElement('canvas');
  canvas.width = crop.outputWidth;
  canvas.height = crop.outputHeight;
  const context = canvas.getContext('2d');
  if (!context) return source;
  const { x, y, width, height } = crop;
  context.drawImage(image, x, y, width, height, 0, 0, canvas.width, canvas.height);
  return canvas.toDataURL('image/png');
}
