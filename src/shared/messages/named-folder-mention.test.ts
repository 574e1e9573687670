import { expect, it } from 'vitest';
import { parseNamedFolderMention } from './named-folder-mention.ts';

const folder = { repository: 'local', path: '/work/报告', label: 'Reports' };
const mention = (value: unknown): string =>
  `named-folder:${encodeURIComponent(JSON.stringify(value))}`;

it('reads the folder of a mention and refuses everything malformed', () => {
  expect(parseNamedFolderMention(mention({ ...folder, colour: 'red' }))).toEqual(folder);
  const refused = [
    mention({ ...folder, label: '  ' }),
    mention({ ...folder, path: '/work\n/x' }),
    mention({ ...folder, repository: 'cloud' }),
    mention([folder]),
    'named-folder:%E0%A4%A',
    'folder:/work',
  ];
  expect(refused.map(parseNamedFolderMention)).toEqual(refused.map(() => null));
});
