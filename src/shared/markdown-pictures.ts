const picture = /!\[((?:(?!!\[)[^\]])*)\]\(((?:[^()]|\([^()]*\))+)\)/g;

/** Returns the files and addresses of all pictures in a Markdown text. */
export function listPictures(markdown: string): string[] {
  return Array.from(markdown.matchAll(picture), ([, , address = '']) => readAddress(address));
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
