import { expect, it } from 'vitest';
import { DictatedPassages } from './dictated-passages.ts';
import { withSpaces } from './insert-spoken.ts';

it.each([
  ['Hello', '', '', 'Hello'],
  ['you there', 'Are', '', ' you there'],
  ['you there', 'Are ', ' today', 'you there'],
  ['Anna', 'Dear', ', thank you', ' Anna'],
  ['the report', 'Open (', ')', 'the report'],
  ['quarter', 'He said "', '" twice', 'quarter'],
  ['sales', 'Open', 'now', ' sales '],
  ['报告', '请打开', '谢谢', '报告'],
  ['Excel 文件', '打开', '。', 'Excel 文件'],
])('puts "%s" between "%s" and "%s"', (spoken, before, after, expected) => {
  expect(withSpaces(spoken, before, after)).toBe(expected);
});

const spoken = 'send it to the offices';

it.each([
  ['a word in it', 'Anna, send it to the Offizz today', ['send it to the Offizz']],
  ['text around it', 'Dear Anna, send it to the offices this week', []],
  ['its last letter', 'Anna, send it to the office today', ['send it to the office']],
  ['text right behind it', 'Anna, send it to the offices, please today', []],
  ['all of it', 'Anna, today', []],
])('finds what the user corrected after changing %s', (_change, text, expected) => {
  const before = `Anna, ${spoken} today`;
  const passages = new DictatedPassages();
  passages.add({ sessionId: 'one', rawText: spoken, insertedText: spoken }, before, 6);
  passages.follow(text);
  expect(passages.takeCorrections().map(({ finalText }) => finalText)).toEqual(expected);
  expect(passages.takeCorrections()).toEqual([]);
});

it('follows two passages through edits of each', () => {
  const passages = new DictatedPassages();
  const add = (words: string, text: string): void =>
    passages.add(
      { sessionId: words, rawText: words, insertedText: words },
      text,
      text.indexOf(words),
    );
  add('call Meyer', 'call Meyer');
  passages.follow('call Mayer');
  add('and Smith', 'call Mayer and Smith');
  passages.follow('Please call Mayer and Smith');
  passages.follow('Please call Mayer and Smyth');
  expect(passages.takeCorrections()).toMatchObject([
    { insertedText: 'call Meyer', finalText: 'call Mayer' },
    { insertedText: 'and Smith', finalText: 'and Smyth' },
  ]);
});

it.each([
  ['the last word', 'call Anna Meyer', 'call Anna ', 'call Anna Mayr', 'call Anna Mayr'],
  ['the last words', 'call Anna Meyer', 'call ', 'call Hanna Mayr', 'call Hanna Mayr'],
  ['the first word', 'Meyer is here', ' is here', 'Mayr is here', 'Mayr is here'],
])(
  'takes what is typed in place of %s, and nothing after it',
  (_what, said, deleted, typed, corrected) => {
    const passages = new DictatedPassages();
    passages.add({ sessionId: 'one', rawText: said, insertedText: said }, said, 0);
    const isAtStart = typed.endsWith(deleted);
    for (let end = said.length; !isAtStart && end >= deleted.length; end -= 1) {
      passages.follow(said.slice(0, end));
    }
    passages.follow(deleted);
    for (let count = 1; count <= typed.length - deleted.length; count += 1) {
      passages.follow(
        isAtStart ? typed.slice(0, count) + deleted : typed.slice(0, deleted.length + count),
      );
    }
    for (const more of [' ', ' t', ' to', ' tod']) passages.follow(typed + more);
    expect(passages.takeCorrections()).toMatchObject([{ finalText: corrected }]);
  },
);
