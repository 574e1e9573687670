const hiddenElements = new Set(['script', 'style', 'noscript', 'template', 'svg', 'iframe']);
const blockElements =
  /^(p|div|section|article|header|footer|main|nav|aside|ul|ol|table|tr|blockquote|pre|form|h[1-6]|dl|dt|dd|figure)$/;
const entities: Record<string, string> = {
  amp: '&',
  lt: '<',
  gt: '>',
  quot: '"',
  apos: "'",
  nbsp: ' ',
};

/** The readable text of a page, with its headings, list items and links. */
export function htmlToText(html: string): string {
  let text = '';
  let link: string | undefined;
  let position = 0;
  while (position < html.length) {
    const start = html.indexOf('<', position);
    const end = start === -1 ? -1 : endOfTag(html, start);
    text += html.slice(position, end === -1 ? undefined : start).replaceAll(/\s+/g, ' ');
    if (end === -1) break;
    const tag = html.slice(start + 1, end);
    position = end + 1;
    const name = /^\/?([a-z][a-z0-9]*)/i.exec(tag)?.[1]?.toLowerCase();
    if (!name) continue;
    const isClosing = tag.startsWith('/');
    if (hiddenElements.has(name)) {
      if (!isClosing && !tag.endsWith('/')) position = endOfElement(html, name, position);
    } else if (name === 'a') {
      if (isClosing && link) text += ` (${link})`;
      link = isClosing ? undefined : /\bhref\s*=\s*["']?(https?:[^"'\s>]+)/i.exec(tag)?.[1];
    } else if (name === 'br') text += '\n';
    else if (name === 'li' && !isClosing) text += '\n- ';
    else if (name === 'td' || name === 'th') text += isClosing ? ' | ' : '';
    else if (blockElements.test(name)) {
      text += '\n\n';
      if (!isClosing && /^h\d$/.test(name)) text += `${'#'.repeat(Number(name[1]))} `;
    }
  }
  return decodeEntities(text)
    .replaceAll(/[^\S\n]+/g, ' ')
    .replaceAll(/ ?\n ?/g, '\n')
    .replaceAll(/\n{3,}/g, '\n\n')
    .trim();
}

/** What is inside may look like tags and be none. */
function endOfElement(html: string, name: string, position: number): number {
  const end = new RegExp(`</${name}`, 'gi');
  end.lastIndex = position;
  return end.exec(html)?.index ?? html.length;
}

function endOfTag(html: string, start: number): number {
  if (!html.startsWith('<!--', start)) return html.indexOf('>', start);
  const end = html.indexOf('-->', start);
  return end === -1 ? -1 : end + 2;
}

function decodeEntities(text: string): string {
  return text.replaceAll(
    /&(?:#(\d{1,7})|#x([\da-f]{1,6})|([a-z]+));/gi,
    (whole, decimal, hex, name) => {
      if (name) return entities[String(name).toLowerCase()] ?? whole;
      const code = decimal ? Number(decimal) : Number.parseInt(hex, 16);
      return code > 0 && code <= 0x10ffff ? String.fromCodePoint(code) : whole;
    },
  );
}
