import { fireEvent, screen, waitFor } from '@testing-library/react';
import { useState } from 'react';
import { expect, onTestFinished, test, vi } from 'vitest';
import { contributionRegistry } from '#renderer/platform/workbench/contributions.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import { renderScreen } from '#renderer/test/render-page.tsx';
import type {
  KnowledgeBase,
  NotebookRequest,
  NotebookSource,
} from '#shared/knowledge-bases/records.ts';
import { mapMemberError } from './members/member-error.ts';
import { t } from '#renderer/platform/locale/t.ts';
import KnowledgeBasesView from './knowledge-bases-view.tsx';

const notebook = { id: 'n', title: 'Travel', role: 'owner', sourceCount: 2 };
const file: NotebookSource = {
  id: 's',
  title: 'rules.pdf',
  sourceType: 'file',
  isDir: false,
  hasChildren: false,
  childrenCount: 0,
  status: 'ready',
};

/** Answers as a notebook service that holds one notebook. */
function createProcedures(notebooks: object[]) {
  const requests = vi.fn<(request: NotebookRequest) => unknown>(({ method, url }) => {
    if (method !== 'GET') return notebook;
    if (url === '/notebooks') return { notebooks };
    if (url === '/notebooks/n') return notebook;
    if (url.endsWith('/sources')) {
      const scan = {
        ...file,
        id: 'x',
        title: 'scan.pdf',
        status: 'failed',
        errorMessage: 'no-text',
      };
      const torn = { ...scan, id: 'torn', title: 'torn.pdf', errorMessage: 'damaged' };
      return { sources: [file, scan, torn], pagination: {} };
    }
    if (url.endsWith('/upload-config')) {
      const fileTypes = [
        { extensions: ['.txt'], mimeTypes: [], uploadMethods: ['multipart'], sourceType: 'file' },
      ];
      const method = { method: 'multipart', available: true, maxSizeBytes: 10 };
      return { uploadMethods: [method], fileTypes };
    }
    return { notebooks: [], cards: [], members: [] };
  });
  const flags: KnowledgeBase[] = [{ id: 'n', title: 'Travel', autoSearch: true, source: 'owned' }];
  const procedures = {
    'knowledgeBase.notebookRequest': requests,
    'knowledgeBase.list': () => flags,
  };
  return { requests, procedures };
}

test('a user without knowledge bases learns what they are for and creates one', async () => {
  const { requests, procedures } = createProcedures([]);
  const { user } = await renderScreen(
    <KnowledgeBasesView view={{ type: 'knowledge-bases' }} />,
    procedures,
  );
  await screen.findByText(/the agent answers from them/);
  await user.click(screen.getByRole('button', { name: 'New knowledge base' }));
  await user.click(screen.getByRole('button', { name: 'Create' }));
  screen.getByText('Enter a name.');
  await user.type(screen.getByLabelText('Name'), 'Travel');
  await user.click(screen.getByRole('button', { name: 'Create' }));
  await waitFor(() =>
    expect(requests.mock.calls.map(([request]) => request)).toContainEqual({
      method: 'POST',
      url: '/notebooks',
      params: { title: 'Travel' },
    }),
  );
});

test('opens one menu of actions at a time', async () => {
  const { procedures } = createProcedures([notebook, { ...notebook, id: 'o', title: 'Office' }]);
  const { user } = await renderScreen(
    <KnowledgeBasesView view={{ type: 'knowledge-bases' }} />,
    procedures,
  );
  const travel = await screen.findByRole('button', { name: 'Actions for “Travel”' });
  const office = screen.getByRole('button', { name: 'Actions for “Office”' });
  const openMenus = () =>
    screen.queryAllByRole('menu').map((menu) => menu.getAttribute('aria-labelledby'));
  await user.click(travel);
  expect(openMenus()).toEqual([travel.id]);
  await user.click(office);
  expect(openMenus()).toEqual([office.id]);
  await user.click(office);
  expect(openMenus()).toEqual([]);
});

test('adds the files it can, says why others failed, and deletes after a question', async () => {
  const { requests, procedures } = createProcedures([notebook]);
  const view = { type: 'knowledge-bases', notebook: 'n' } as const;
  const { user, container } = await renderScreen(<KnowledgeBasesView view={view} />, procedures);
  await screen.findByText(/Contains no text/);
  const picker = container.querySelector<HTMLInputElement>('input[type=file]')!;
  const names = ['a.txt', 'film.mp4', 'song.mp3', 'long.txt'];
  picker.removeAttribute('accept');
  await user.upload(
    picker,
    names.map((name) => new File([name === 'long.txt' ? 'too long a text' : 'tea'], name)),
  );
  await screen.findByText('Some files were not added');
  screen.getByText('1 of 4');
  screen.getByRole('button', { name: 'This type of file is not supported (2)' });
  screen.getByRole('button', { name: 'Too large (1)' });
  const uploads = requests.mock.calls.filter(([{ formData }]) => formData);
  expect(uploads.map(([{ url }]) => url)).toEqual(['/notebooks/n/sources']);

  expect(screen.queryByRole('button', { name: 'Read “scan.pdf” again' })).toBeNull();
  await user.click(screen.getByRole('button', { name: 'Read “torn.pdf” again' }));
  const retry = { method: 'POST', url: '/notebooks/n/sources/torn/retry' };
  await waitFor(() =>
    expect(requests.mock.calls.map(([request]) => request)).toContainEqual(retry),
  );

  await user.click(screen.getByRole('button', { name: 'Delete “rules.pdf”' }));
  await screen.findByText('“rules.pdf” will be deleted. This cannot be undone.');
  await user.click(screen.getByRole('button', { name: 'Delete' }));
  await waitFor(() =>
    expect(requests.mock.calls.map(([request]) => request)).toContainEqual(
      expect.objectContaining({ url: '/notebooks/n/delete-sources', params: { ids: ['s'] } }),
    ),
  );
});

test('adds what is in a dropped folder, except hidden files', async () => {
  const { requests, procedures } = createProcedures([notebook]);
  const view = { type: 'knowledge-bases', notebook: 'n' } as const;
  await renderScreen(<KnowledgeBasesView view={view} />, procedures);
  await screen.findByText('rules.pdf');
  const entryOf = (fullPath: string, children?: object[]) => ({
    fullPath,
    isDirectory: children !== undefined,
    createReader() {
      const parts = [children, []];
      return { readEntries: (resolve: (part: unknown) => void) => resolve(parts.shift()) };
    },
    file: (resolve: (file: File) => void) =>
      resolve(new File(['tea'], fullPath.split('/').at(-1)!)),
  });
  const folder = entryOf('/plans', [
    entryOf('/plans/.git', [entryOf('/plans/.git/a.txt')]),
    entryOf('/plans/may', [entryOf('/plans/may/b.txt')]),
  ]);
  const items = [
    { webkitGetAsEntry: () => folder },
    { webkitGetAsEntry: () => entryOf('/c.txt'), getAsFile: () => new File(['tea'], 'c.txt') },
  ];
  fireEvent.drop(window, { dataTransfer: { types: ['Files'], files: [], items } });
  await screen.findByText('2 of 2');
  const uploads = requests.mock.calls.filter(([{ formData }]) => formData);
  expect(uploads.map(([{ params }]) => params?.path)).toEqual(['plans/may/b.txt', undefined]);
});

test('does not begin to load the list again with each file that arrives', async () => {
  const { requests, procedures } = createProcedures([notebook]);
  let loads = 0;
  const view = { type: 'knowledge-bases', notebook: 'n' } as const;
  const { user, container } = await renderScreen(<KnowledgeBasesView view={view} />, {
    ...procedures,
    'knowledgeBase.notebookRequest': (request) =>
      request.url.endsWith('/sources') && request.method === 'GET' && ++loads > 1
        ? new Promise(() => {})
        : requests(request),
  });
  await screen.findByText('rules.pdf');
  const names = ['a', 'b', 'c', 'd', 'e', 'f'];
  await user.upload(
    container.querySelector<HTMLInputElement>('input[type=file]')!,
    names.map((name) => new File(['tea'], `${name}.txt`)),
  );
  await screen.findByText('Files added');
  // Once at the start, once for the first file, and once at the end.
  expect(loads).toBeLessThanOrEqual(3);
});

test('tells of a failed deletion although another one has begun', async () => {
  const { requests, procedures } = createProcedures([notebook]);
  let refuse = (): void => {};
  const view = { type: 'knowledge-bases', notebook: 'n' } as const;
  const { user } = await renderScreen(<KnowledgeBasesView view={view} />, {
    ...procedures,
    'knowledgeBase.notebookRequest': (request) =>
      JSON.stringify(request.params) === '{"ids":["s"]}'
        ? new Promise((_, reject) => {
            refuse = () => reject(new Error('The service is busy'));
          })
        : requests(request),
  });
  for (const name of ['rules.pdf', 'scan.pdf']) {
    await user.click(await screen.findByRole('button', { name: `Delete “${name}”` }));
    await user.click(await screen.findByRole('button', { name: 'Delete' }));
  }
  await waitFor(() =>
    expect(requests.mock.calls.map(([{ params }]) => params)).toContainEqual({ ids: ['x'] }),
  );
  refuse();
  await screen.findByText(t('failure.unknown'));
});

test('stays where the user has gone while a knowledge base is created', async () => {
  const views = { chat: () => null, 'knowledge-bases': () => null };
  onTestFinished(contributionRegistry.register({ id: 'workbench.contrib.test', views }));
  onTestFinished(() => history.replaceState(null, '', '#'));
  const { requests, procedures } = createProcedures([]);
  let finish = (): void => {};
  const { user } = await renderScreen(<KnowledgeBasesView view={{ type: 'knowledge-bases' }} />, {
    ...procedures,
    'knowledgeBase.notebookRequest': (request) =>
      request.method === 'POST'
        ? new Promise((resolve) => {
            finish = () => resolve(notebook);
          })
        : requests(request),
  });
  await user.click(await screen.findByRole('button', { name: 'New knowledge base' }));
  await user.type(screen.getByLabelText('Name'), 'Travel{Enter}');
  mainNavigation.navigate({ type: 'chat', chatId: 'elsewhere' });
  finish();
  await waitFor(() => expect(screen.queryByRole('dialog')).toBeNull());
  expect(mainNavigation.getCurrent().type).toBe('chat');
});

test('edits a note, and forgets the result of an upload once the user has left', async () => {
  const { requests, procedures } = createProcedures([notebook]);
  const note = { id: 'c', title: 'Wifi', text: 'Ask at the desk' };
  const Screen = () => {
    const [notebookId, setNotebookId] = useState<string>();
    return (
      <>
        <button onClick={() => setNotebookId(notebookId ? undefined : 'n')}>Leave or return</button>
        <KnowledgeBasesView view={{ type: 'knowledge-bases', notebook: notebookId }} />
      </>
    );
  };
  const { user, container } = await renderScreen(<Screen />, {
    ...procedures,
    'knowledgeBase.notebookRequest': (request) =>
      request.method === 'GET' && request.url.endsWith('/cards')
        ? { cards: [note] }
        : requests(request),
  });
  const leaveOrReturn = () => user.click(screen.getByRole('button', { name: 'Leave or return' }));
  await leaveOrReturn();
  await user.click(await screen.findByRole('button', { name: 'Edit “Wifi”' }));
  await user.type(screen.getByRole('textbox', { name: 'Text' }), ' upstairs');
  // A stray click beside the form must not lose the text.
  fireEvent.pointerDown(document.body);
  fireEvent.click(document.body);
  await user.click(screen.getByRole('button', { name: 'Save' }));
  await waitFor(() =>
    expect(requests.mock.calls.map(([request]) => request)).toContainEqual({
      method: 'PATCH',
      url: '/notebooks/n/cards/c',
      params: { title: 'Wifi', text: 'Ask at the desk upstairs' },
    }),
  );

  const picker = container.querySelector<HTMLInputElement>('input[type=file]')!;
  picker.removeAttribute('accept');
  await user.upload(picker, new File(['x'], 'film.mp4'));
  await screen.findByText('Some files were not added');
  await leaveOrReturn();
  await screen.findByRole('button', { name: 'New knowledge base' });
  await leaveOrReturn();
  await screen.findByRole('button', { name: 'Edit “Wifi”' });
  expect(screen.queryByText('Some files were not added')).toBeNull();
});

test('keeps the places of files in a chosen folder, and sends what is added after a cancelled upload', async () => {
  const { requests, procedures } = createProcedures([notebook]);
  let release = (): void => {};
  const held = new Promise<void>((resolve) => (release = resolve));
  const { user, container } = await renderScreen(
    <KnowledgeBasesView view={{ type: 'knowledge-bases', notebook: 'n' }} />,
    {
      ...procedures,
      'knowledgeBase.notebookRequest': async (request) => {
        const answer = requests(request);
        if (request.formData) await held;
        return answer;
      },
    },
  );
  await screen.findByText(/Contains no text/);
  const picker = container.querySelector<HTMLInputElement>('input[webkitdirectory]')!;
  const add = (name: string, webkitRelativePath: string) =>
    user.upload(
      picker,
      Object.defineProperty(new File(['tea'], name), 'webkitRelativePath', {
        value: webkitRelativePath,
      }),
    );
  const uploadedPaths = () =>
    requests.mock.calls.flatMap(([{ formData, params }]) => (formData ? [params?.path] : []));
  await add('HEAD.txt', 'plans/.git/HEAD.txt');
  await add('a.txt', 'plans/spring/a.txt');
  await waitFor(() => expect(uploadedPaths()).toEqual(['plans/spring/a.txt']));
  await user.click(screen.getByRole('button', { name: 'Cancel' }));
  await add('b.txt', 'plans/b.txt');
  release();
  await waitFor(() => expect(uploadedPaths()).toEqual(['plans/spring/a.txt', 'plans/b.txt']));
});

test('adds a web page whose address was typed without "https://"', async () => {
  const { requests, procedures } = createProcedures([notebook]);
  const view = { type: 'knowledge-bases', notebook: 'n' } as const;
  const { user } = await renderScreen(<KnowledgeBasesView view={view} />, procedures);
  await user.click(await screen.findByRole('button', { name: 'Add' }));
  await user.click(await screen.findByRole('menuitem', { name: 'Web page' }));
  const address = await screen.findByLabelText('Address');
  await user.type(address, 'file:///etc/hosts{Enter}');
  screen.getByText(/Enter the address of a web page/);
  await user.clear(address);
  await user.type(address, ' example.com/help{Enter}');
  await waitFor(() =>
    expect(requests.mock.calls.map(([request]) => request)).toContainEqual({
      method: 'POST',
      url: '/notebooks/n/links',
      params: { url: 'https://example.com/help' },
    }),
  );
});

test('says why a member cannot be removed, also after a refused invitation', async () => {
  const { requests, procedures } = createProcedures([notebook]);
  const { user } = await renderScreen(<KnowledgeBasesView view={{ type: 'knowledge-bases' }} />, {
    ...procedures,
    'knowledgeBase.notebookRequest': (request) => {
      if (request.method === 'GET' && request.url.endsWith('/members')) {
        return { members: [{ userId: 'k', name: 'Kim', role: 'viewer' }] };
      }
      if (request.method === 'POST') throw new Error('user not found: lee@x.test');
      if (request.method === 'DELETE') throw new Error('Insufficient notebook permission');
      return requests(request);
    },
  });
  await user.click(await screen.findByRole('button', { name: 'Actions for “Travel”' }));
  await user.click(await screen.findByRole('menuitem', { name: t('knowledgeBase.members') }));
  await user.type(
    await screen.findByLabelText(t('knowledgeBase.membersDialog.email')),
    'lee@x.test{Enter}',
  );
  await screen.findByText(/^There is no account for lee@x.test/);
  await user.click(
    screen.getByRole('button', { name: t('knowledgeBase.membersDialog.remove', { name: 'Kim' }) }),
  );
  await screen.findByText(t('knowledgeBase.membersDialog.errorInsufficientNotebookPermission'));
  expect(screen.queryByText(/^There is no account/)).toBeNull();
});

test.each([
  ['user not found: kim@x.test', 'There is no account for kim@x.test. Check the spelling.'],
  [
    'User does not belong to this Organization',
    'This person does not belong to your organisation.',
  ],
  ['user is already a member', 'This person is a member already.'],
  ['Something else', 'Something else'],
])('explains the member error "%s"', (message, text) => {
  expect(mapMemberError(new Error(message), t)).toBe(text);
});
