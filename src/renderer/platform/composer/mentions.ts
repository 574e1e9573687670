import type { Draft, Mention } from './draft.ts';

/** Returns whether the "@" at this position can begin a mention. In an address such as "ann@example.com" it cannot. */
export function isMentionStart(text: string, position: number): boolean {
  return !/[\p{Script=Latin}\d._%+/-]/u.test(text.charAt(position - 1));
}

/** Splits a text into plain strings and mentions. */
export function splitAtMentions(text: string, mentions: readonly Mention[]): (string | Mention)[] {
  const pieces: (string | Mention)[] = [];
  // Longer labels come first, because one label can be a prefix of another.
  const byLength = mentions.toSorted((a, b) => b.label.length - a.label.length);
  let start = 0;
  let position = text.indexOf('@');
  while (position !== -1) {
    const found = isMentionStart(text, position)
      ? byLength.find(({ label }) => text.startsWith(label, position))
      : undefined;
    if (found) {
      if (position > start) pieces.push(text.slice(start, position));
      pieces.push(found);
      start = position + found.label.length;
    }
    position = text.indexOf('@', found ? start : position + 1);
  }
  if (start < text.length) pieces.push(text.slice(start));
  return pieces;
}

/** Returns the mention with a label that no other one has. A second file of the same name also names its folder. */
export function withOwnLabel(mention: Mention, others: readonly Mention[]): Mention {
  const { token, label } = mention;
  const isOwn = (wanted: string): boolean =>
    others.every((other) => other.label !== wanted || other.token === token);
  const [, path = ''] = /^@\[(?:file|folder):local:(.+)\]$/.exec(token) ?? [];
  const names = path.split(/[/\\]/).filter(Boolean);
  const paths = names.map((_name, index) => `@${names.slice(-index - 1).join('/')}`);
  const numbered = others.map((_other, index) => `${label} ${index + 2}`);
  return { ...mention, label: [label, ...paths, ...numbered].find(isOwn) ?? label };
}

/** Joins texts that were written apart. A label that would mean two things gets another form in the later text. */
export function joinTexts(
  texts: readonly Pick<Draft, 'text' | 'mentions'>[],
  gap: string,
): Pick<Draft, 'text' | 'mentions'> {
  return texts.reduce((before, { text, mentions }) => {
    const own = new Map(
      mentions.map((each) => [each, withOwnLabel(each, [...before.mentions, ...mentions])]),
    );
    const pieces = splitAtMentions(text, mentions).map((piece) =>
      typeof piece === 'string' ? piece : own.get(piece)?.label,
    );
    return {
      text: [before.text, pieces.join('')].filter(Boolean).join(gap),
      mentions: [...before.mentions, ...own.values()],
    };
  });
}
