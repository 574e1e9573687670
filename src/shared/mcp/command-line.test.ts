import { expect, it } from 'vitest';
import { parseCommandLine, quoteWord } from './command-line.ts';

it.each([
  ['npx -y  some-server ', ['npx', '-y', 'some-server']],
  [
    `server "/My files/it's here" --name='a "b" c'`,
    ['server', "/My files/it's here", '--name=a "b" c'],
  ],
  [
    String.raw`C:\Tools\server.exe "{\"a\": 1}" ""`,
    [String.raw`C:\Tools\server.exe`, '{"a": 1}', ''],
  ],
  ['  ', []],
  ['server "/My files', undefined],
])('reads the command line %s', (text, words) => {
  expect(parseCommandLine(text)).toEqual(words);
});

it.each(['plain', 'two words', `it's "quoted"`, '', String.raw`C:\My Files` + '\\'])(
  'writes the word "%s" so that it is read as the same one',
  (word) => {
    expect(parseCommandLine(`${quoteWord(word)} next`)).toEqual([word, 'next']);
  },
);
