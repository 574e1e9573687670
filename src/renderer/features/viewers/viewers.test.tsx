import { EditorView } from '@codemirror/view';
import { act, screen, waitFor } from '@testing-library/react';
import { expect, it, onTestFinished } from 'vitest';
import { FileView } from '#renderer/platform/viewers/file-view.tsx';
import { contributionRegistry } from '#renderer/platform/workbench/contributions.ts';
import { renderScreen } from '#renderer/test/render-page.tsx';
import { viewersContribution } from './contribution.ts';

it('keeps the comment that the user types while the file changes', async () => {
  onTestFinished(contributionRegistry.register(viewersContribution));
  let change = (): void => {};
  const changed = new Promise<void>((resolve) => (change = resolve));
  const texts = ['Sow in May', 'Sow in May or June'];
  const file = { subChatId: 'sub', path: '/desk/plan.txt', name: 'plan.txt' };
  const { user } = await renderScreen(<FileView file={file} onAnnotate={() => {}} />, {
    async *'files.watch'() {
      yield { state: 'ready', version: '1', size: 1, isOversizedPicture: false };
      await changed;
      yield { state: 'ready', version: '2', size: 1, isOversizedPicture: false };
    },
    'files.readText': () => ({ state: 'ready', content: texts.shift(), isComplete: true }),
  });
  const comment = await waitFor(() => {
    const [editor] = screen
      .getAllByRole('textbox')
      .flatMap((box) => EditorView.findFromDOM(box) ?? []);
    act(() => editor?.dispatch({ selection: { anchor: 0, head: 3 } }));
    return screen.getByLabelText('Comment');
  });
  await user.type(comment, 'Plant');
  change();
  await screen.findByText('Sow in May or June');
  expect(screen.getByLabelText('Comment')).toHaveProperty('value', 'Plant');
});

it('does not by itself open a file again that has crashed the page', async () => {
  onTestFinished(contributionRegistry.register(viewersContribution));
  const file = { subChatId: 'sub', path: '/desk/plan.txt', name: 'plan.txt' };
  const open = () =>
    renderScreen(<FileView file={file} />, {
      async *'files.watch'() {
        yield { state: 'ready', version: '1', size: 1, isOversizedPicture: false };
      },
      'files.readText': () => ({ state: 'ready', content: 'Sow in May', isComplete: true }),
    });
  const first = await open();
  await screen.findByText('Sow in May');
  const left = Object.entries(sessionStorage);
  first.unmount();
  expect(Object.keys(sessionStorage)).toEqual([]);

  for (const [name, value] of left) sessionStorage.setItem(name, String(value));
  const { user } = await open();
  const retry = await screen.findByRole('button', { name: 'Try again' });
  expect(screen.queryByText('Sow in May')).toBeNull();
  await user.click(retry);
  await screen.findByText('Sow in May');
});
