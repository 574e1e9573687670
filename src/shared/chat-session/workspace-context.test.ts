import { expect, test } from 'vitest';
import { buildExecutionWorkspaceContext } from './workspace-context.ts';

test('names each directory once, with an id and a revision that stay the same', async () => {
  const userSelectedDirectories = ['/work/task', '/work/other/../books', '/work/books/', ' '];
  const request = { cwd: '/work//task/', outputDirectory: '/work/out', userSelectedDirectories };
  const context = await buildExecutionWorkspaceContext({ ...request, subChatId: 'b' });
  expect(context).toMatchObject({
    chatId: '',
    subChatId: 'b',
    primaryRootId: 'primary',
    roots: [
      { id: 'primary', kind: 'primary', path: '/work/task' },
      { id: 'output', kind: 'output', path: '/work/out' },
      { id: 'additional:y8gnvf7u2', kind: 'additional', path: '/work/books' },
    ],
    revision: 96_536_779_485_302,
  });
});

test('keeps the kinds that were asked for, on every system', async () => {
  const build = async (cwd: string, selected: string) => {
    const directories = { outputDirectory: '/out', userSelectedDirectories: [selected] };
    const request = { cwd, ...directories, include: ['additional'] as const };
    return (await buildExecutionWorkspaceContext(request))?.roots.map(({ path }) => path);
  };
  expect(await build('C:/Work/.//Task', 'C:\\Work\\Task\\')).toEqual(['C:\\Work\\Task']);
  expect(await build('\\\\server\\share\\a\\..\\b', '/x')).toEqual(['\\\\server\\share\\b', '/x']);
  expect(await build('  ', '/x')).toBeUndefined();
});

test('changes the revision with the order of the directories', async () => {
  const revisionOf = async (...userSelectedDirectories: string[]) =>
    (await buildExecutionWorkspaceContext({ cwd: '/w', userSelectedDirectories }))?.revision;
  expect(await revisionOf('/a', '/b')).toBe(await revisionOf('/a/', '/b'));
  expect(await revisionOf('/a', '/b')).not.toBe(await revisionOf('/b', '/a'));
});
