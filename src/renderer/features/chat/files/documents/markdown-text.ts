/** The text of a part of an office document in one line, with nothing that Markdown would take for a mark. */
export function readMarkdownText(element: Element): string {
  const gaps = ['p', 'tab', 'br'];
  return Array.from(element.getElementsByTagName('*'))
    .map(({ localName, textContent }) => {
      if (localName === 't') return textContent;
      return gaps.includes(localName) ? ' ' : '';
    })
    .join('')
    .replaceAll(/\s+/g, ' ')
    .trim()
    .replaceAll(/[\\`*_{}[\]()#+\-.!|<>~$&]/g, String.raw`\$&`);
}
