const picture = /!\[((?:(?!!\[)[^\]])*)\]\(((?:[^()]|\([^()]*\))+)\)/g;

const tag = /<img\b[^<>]*>/gi;
/** The pixels in each unit of a width. A page is 640 pixels wide between its margins. */
const units: Record<string, number> = { '%': 6.4, cm: 37.8 };

/** Returns the files and addresses of all pictures in a Markdown text. */
export function listPictures(markdown: string): string[] {
  return [
    ...Array.from(markdown.matchAll(picture), ([, , address = '']) => readAddress(address)),
    // In JSON, quotation marks follow a backslash.
    ...Array.from(
      markdown.replaceAll(String.raw`\"`, '"').matchAll(tag),
      ([html]) => readPictureTag(html).url,
    ),
  ];
}

/** Reads a picture written in HTML, which can have a width. */
export function readPictureTag(html: string): { url: string; alt: string; width?: number } {
  const read = (name: string): string => {
    const [, ...values] =
      new RegExp(`\\s${name}=(?:"([^"]*)"|'([^']*)'|([^\\s"'>]+))`, 'i').exec(html) ?? [];
    return values.find((value) => value !== undefined) ?? '';
  };
  const [, width, unit = ''] = /\bwidth(?:=["']?|:\s*)(\d+(?:\.\d+)?)(%|cm)?/i.exec(html) ?? [];
  return {
    url: read('src'),
    alt: read('alt'),
    width: width ? Number(width) * (units[unit.toLowerCase()] ?? 1) : undefined,
  };
}

/** CommonMark takes a picture for text if its file has a blank in its name, as people's files do. */
export function quotePictures(markdown: string): string {
  return markdown.replace(picture, (whole, description: string, address: string) => {
    const file = readAddress(address);
    return /\s/.test(file) ? `![${description}](<${file}>)` : whole;
  });
}

/** Leaves out the title behind an address and the brackets around it. */
function readAddress(text: string): string {
  const address = text.trim().replace(/(?<!\s)\s+(?:"[^"]*"|'[^']*')$/, '');
  return address.startsWith('<') ? address.slice(1, -1) : address;
}
