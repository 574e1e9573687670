interface Piece {
  text: string;
  isStrong: boolean;
}

/** Returns the text of a document element as one line with Markdown syntax escaped. */
export function readMarkdownText(
  element: Element,
  isStrong: (run: Element) => boolean = () => false,
): string {
  const pieces: Piece[] = [];
  for (const each of element.getElementsByTagName('*')) {
    const last = pieces.at(-1);
    if (['p', 'tab', 'br'].includes(each.localName)) {
      pieces.push({ text: ' ', isStrong: last?.isStrong ?? false });
    } else if (each.localName === 't') {
      pieces.push({ text: each.textContent, isStrong: isStrong(each.parentElement!) });
    }
  }
  return joinAlike(pieces).map(toMarkdown).join('').replaceAll(/\s+/g, ' ').trim();
}

/** Merges adjacent runs with the same style, because editors split text at arbitrary points. */
function joinAlike(pieces: readonly Piece[]): Piece[] {
  const joined: Piece[] = [];
  for (const { text, isStrong } of pieces) {
    const last = joined.at(-1);
    if (last?.isStrong === isStrong) last.text += text;
    else joined.push({ text, isStrong });
  }
  return joined;
}

function toMarkdown({ text, isStrong }: Piece): string {
  const escaped = text.replaceAll(/[\\`*_{}[\]()#+\-.!|<>~$&]/g, String.raw`\$&`);
  // Markdown does not recognise bold text that starts or ends with a space.
  return isStrong ? escaped.replace(/\S(?:.*\S)?/s, '**$&**') : escaped;
}
