/**
 * Returns the elements that show a text in Markdown. Whatever the text holds, they are nothing but text and links to web
 * addresses. It runs on the phone and is sent as text, so it may reference nothing outside itself.
 */
export function renderMarkdown(source: string): HTMLElement[] {
  /** The search for marks takes much longer in longer lines. */
  const maxFormattedLength = 4000;
  const marks = new RegExp(
    [
      String.raw`\\(?<escaped>[!-\/:-@[-\x60{-~])`,
      String.raw`(?<tick>\x60+)(?<code>.+?)\k<tick>(?!\x60)`,
      String.raw`(?<strong>\*\*|__)(?<bold>\S.*?)\k<strong>`,
      String.raw`~~(?<struck>\S.*?)~~`,
      String.raw`(?<![\w*])(?<emphasis>[*_])(?<italic>[^\s*_].*?)\k<emphasis>(?!\w)`,
      String.raw`!?\[(?<label>[^\]]*)\]\((?<target>https?:\/\/[^\s)]+)[^)]*\)`,
      String.raw`(?<address>https?:\/\/[^\s<>()]*[^\s<>().,;:!?'"*_\x60])`,
    ].join('|'),
    'g',
  );
  const blocks: HTMLElement[] = [];
  const lines = source.split('\n');
  /** The lists that can still get items, from the outermost. */
  let lists: { indent: number; element: HTMLElement }[] = [];

  function make(tag: string, ...children: (Node | string)[]): HTMLElement {
    const element = document.createElement(tag);
    element.append(...children);
    return element;
  }

  /** Adds a block that can be wider than the screen. Keyboards reach its end only if it takes the focus. */
  function addWide(block: HTMLElement): void {
    block.tabIndex = 0;
    blocks.push(block);
  }

  function link(address: string, label: string): HTMLElement {
    const element = make('a', label || address);
    Object.assign(element, { href: address, target: '_blank', rel: 'noreferrer' });
    return element;
  }

  function format(text: string): (Node | string)[] {
    if (text.length > maxFormattedLength) return [text];
    const nodes: (Node | string)[] = [];
    let position = 0;
    for (const { index, 0: found, groups = {} } of text.matchAll(marks)) {
      const { escaped, code, bold, struck, italic, label = '', target, address } = groups;
      nodes.push(text.slice(position, index));
      position = index + found.length;
      if (escaped) nodes.push(escaped);
      else if (code) nodes.push(make('code', code));
      else if (bold) nodes.push(make('strong', ...format(bold)));
      else if (struck) nodes.push(make('s', ...format(struck)));
      else if (italic) nodes.push(make('em', ...format(italic)));
      else nodes.push(link(target ?? address!, label));
    }
    return [...nodes, text.slice(position)];
  }

  function addItem(indent: number, number: string | undefined, text: string): void {
    const tag = number === undefined ? 'ul' : 'ol';
    while (lists.length > 0 && lists.at(-1)!.indent > indent) lists.pop();
    const isSameKind = lists.at(-1)?.element.localName === tag;
    if (lists.at(-1)?.indent === indent && !isSameKind) lists.pop();
    if (lists.at(-1)?.indent !== indent) {
      const element = make(tag);
      if (number !== undefined) element.setAttribute('start', number);
      const parent = lists.at(-1)?.element.lastElementChild;
      if (parent) parent.append(element);
      else blocks.push(element);
      lists.push({ indent, element });
    }
    lists.at(-1)!.element.append(make('li', ...format(text)));
  }

  function makeRow(line: string, tag: string): HTMLElement {
    const cells = line
      .trim()
      .replace(/^\|/, '')
      .replace(/\|$/, '')
      .split(/(?<!\\)\|/);
    return make('tr', ...cells.map((cell) => make(tag, ...format(cell.trim()))));
  }

  /** Returns the lines from `start` on, as long as they match. */
  function take(start: number, pattern: RegExp): string[] {
    let end = start;
    while (end < lines.length && pattern.test(lines[end]!)) end += 1;
    return lines.slice(start, end);
  }

  for (let position = 0; position < lines.length;) {
    const line = lines[position]!;
    const [, fence] = /^\s*(```|~~~)/.exec(line) ?? [];
    const [, heading] = /^#{1,6}\s+(.*)/s.exec(line) ?? [];
    const [, indent = '', number, item] = /^(\s*)(?:[-*+]|(\d{1,9})[.)])\s+(.*)/s.exec(line) ?? [];
    const isRule = /^\s*([-*_])(?:\s*\1){2,}\s*$/.test(line);
    position += 1;
    const next = lines[position] ?? '';
    if (line.trim() === '') continue;
    if (item !== undefined && !isRule) {
      addItem(indent.length, number, item);
      continue;
    }
    const openItem = lists.at(-1)?.element.lastElementChild;
    if (openItem && /^\s/.test(line) && !fence) {
      openItem.append('\n', ...format(line.trim()));
      continue;
    }
    lists = [];
    if (fence) {
      const code = take(position, fence === '```' ? /^(?!\s*```)/ : /^(?!\s*~~~)/);
      position += code.length + 1;
      addWide(make('pre', make('code', code.join('\n'))));
    } else if (isRule) blocks.push(make('hr'));
    else if (heading !== undefined) blocks.push(make('h2', ...format(heading)));
    else if (/^\s*\|/.test(line) && next.includes('-') && /^[\s|:-]*$/.test(next)) {
      const rows = take(position + 1, /^\s*\|/);
      position += rows.length + 1;
      const body = rows.map((row) => makeRow(row, 'td'));
      addWide(make('table', make('thead', makeRow(line, 'th')), make('tbody', ...body)));
    } else {
      const isQuote = line.startsWith('>');
      const rest = take(
        position,
        isQuote ? /^>/ : /^(?!\s*(?:$|```|~~~|#{1,6}\s|[-*+]\s|\d{1,9}[.)]\s|>|\|))/,
      );
      position += rest.length;
      const text = [line, ...rest].map((part) => (isQuote ? part.replace(/^>\s?/, '') : part));
      const paragraph = make('p', ...text.flatMap((part, at) => [at ? '\n' : '', ...format(part)]));
      blocks.push(isQuote ? make('blockquote', paragraph) : paragraph);
    }
  }
  return blocks;
}
