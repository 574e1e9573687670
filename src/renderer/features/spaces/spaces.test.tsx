import { fireEvent, screen, waitFor, within } from '@testing-library/react';
import { beforeEach, expect, it, vi } from 'vitest';
import { renderScreen } from '#renderer/test/render-page.tsx';
import type { TestProcedures } from '#renderer/test/main-process.ts';
import { DriveBrowser } from '#renderer/platform/spaces/drive/drive-browser.tsx';
import type { DriveEntry } from '#shared/spaces/drive.ts';
import { DriveApiError } from '#shared/spaces/errors.ts';
import AssistantsTab from './assistants/assistants-tab.tsx';
import { normalizePanelLocale } from './assistants/panel-context.tsx';
import { SpaceHome } from './home.tsx';
import MembersTab from './members/members-tab.tsx';
import { ben, driveEntry, fakeSpaceService, harbour } from './test-service.ts';

beforeEach(() => {
  // Without a layout, a virtual list would render no rows.
  vi.spyOn(HTMLElement.prototype, 'clientHeight', 'get').mockReturnValue(600);
  vi.spyOn(HTMLElement.prototype, 'offsetHeight', 'get').mockReturnValue(600);
  return () => vi.restoreAllMocks();
});

const tab = {
  chat: { id: 'harbour', hasPrivateWorkspace: false, isSpace: true },
  subChatId: 'c1',
  tab: { kind: 'space', id: '' },
  isActive: true,
};
const drive = '/api/drive/v1/collab/harbour';

it('creates a space with members once, also if the first answer is lost', async () => {
  const created: unknown[] = [];
  const { procedures } = fakeSpaceService({
    answers: {
      'GET /space/v1/users/me/spaces': () => ({ items: [], next_cursor: null }),
      'POST /space/v2/spaces'({ body, idempotencyKey }) {
        created.push([body, idempotencyKey]);
        if (created.length === 1) throw new DriveApiError(504, 'timeout');
        return harbour;
      },
    },
  });
  const { user } = await renderScreen(<SpaceHome />, procedures);
  await user.click(await screen.findByRole('button', { name: 'New space' }));
  await user.click(screen.getByRole('button', { name: 'Create' }));
  screen.getByText('Enter a name.');
  await user.type(screen.getByRole('textbox', { name: 'Name' }), ' Harbour ');
  await user.click(await screen.findByRole('checkbox', { name: 'Ben' }));
  // The user belongs to it anyway.
  expect(screen.queryByRole('checkbox', { name: 'Ann' })).toBeNull();
  await user.click(screen.getByRole('button', { name: 'Create' }));
  await within(screen.getByRole('dialog')).findByRole('alert');
  await user.click(screen.getByRole('button', { name: 'Create' }));
  await waitFor(() => expect(screen.queryByRole('dialog')).toBeNull());
  const [[first, key], second] = created as [[object, string], unknown];
  expect(first).toEqual({ name: 'Harbour', description: '', member_ids: ['ben'] });
  expect(second).toEqual([first, key]);
});

it('lists a new space when somebody adds the user to it', async () => {
  let spaces: unknown[] = [];
  const { procedures, push } = fakeSpaceService({
    answers: { 'GET /space/v1/users/me/spaces': () => ({ items: spaces, next_cursor: null }) },
  });
  await renderScreen(<SpaceHome />, procedures);
  await screen.findByText('No spaces yet');
  spaces = [harbour];
  push({ type: 'space', spaceId: 'harbour', change: 'members' });
  expect(await screen.findByRole('button', { name: /Harbour/ })).toBeDefined();
});

it.each([
  ['an owner', harbour, ['Remove Ben']],
  ['a member', { ...harbour, role: 'member' }, []],
])('lets %s change the members', async (_who, space, offered) => {
  const removed: unknown[] = [];
  const { procedures } = fakeSpaceService({
    answers: {
      'GET /space/v1/spaces/harbour': () => space,
      'POST /space/v1/spaces/harbour/members/batch-remove': ({ body }) => removed.push(body),
    },
  });
  const { user } = await renderScreen(<MembersTab {...tab} />, procedures);
  const row = await screen.findByText('Ben');
  await waitFor(() =>
    expect(screen.queryAllByRole('button', { name: 'Add members' })).toHaveLength(offered.length),
  );
  expect(row.closest('li')!.querySelectorAll('button')).toHaveLength(offered.length);
  if (offered.length === 0) return;
  await user.click(screen.getByRole('button', { name: 'Remove Ben' }));
  await user.click(await screen.findByRole('button', { name: 'Remove' }));
  await waitFor(() => expect(removed).toEqual([{ member_ids: [ben.id] }]));
});

async function showFiles(
  entries: readonly DriveEntry[],
  { answers = {}, procedures = {} }: { answers?: object; procedures?: TestProcedures } = {},
) {
  const service = fakeSpaceService({
    answers: {
      [`GET ${drive}/materials/directories/children`]: ({ path }: { path: string }) => {
        const folder = new URLSearchParams(path.split('?')[1]).get('path')!;
        const items = entries.filter(
          (entry) => entry.path.slice(0, entry.path.lastIndexOf('/')) === folder.replace(/\/$/, ''),
        );
        return { items, next_cursor: null };
      },
      ...answers,
    },
  });
  const onOpen = vi.fn<(entry: DriveEntry) => void>();
  const page = await renderScreen(
    <DriveBrowser
      scope={{ userId: 'ann', orgId: '' }}
      spaceId="harbour"
      collection="materials"
      onOpen={onOpen}
    />,
    { ...service.procedures, ...procedures },
  );
  return { ...page, ...service, onOpen };
}

it('opens folders and files, and shows what others change', async () => {
  const entries = [driveEntry('/Plans', { type: 'directory' }), driveEntry('/Plans/pier.pdf')];
  const { user, onOpen, push } = await showFiles(entries);
  await user.click(await screen.findByRole('button', { name: 'Plans' }));
  await user.click(await screen.findByRole('button', { name: 'pier.pdf' }));
  expect(onOpen).toHaveBeenCalledWith(entries[1]);
  entries.push(driveEntry('/Plans/crane.pdf'));
  push({ type: 'space', spaceId: 'harbour', change: 'files' });
  await screen.findByRole('button', { name: 'crane.pdf' });
  await user.click(screen.getByRole('button', { name: 'Files' }));
  await screen.findByRole('button', { name: 'Plans' });
});

it('keeps showing the files while the service does not answer', async () => {
  let isDown = false;
  const { push, queryClient } = await showFiles([], {
    answers: {
      [`GET ${drive}/materials/directories/children`]() {
        if (isDown) throw new DriveApiError(503, 'unavailable');
        return { items: [driveEntry('/pier.pdf')], next_cursor: null };
      },
    },
  });
  await screen.findByText('pier.pdf');
  isDown = true;
  push({ type: 'space', spaceId: 'harbour', change: 'files' });
  const queries = queryClient.getQueryCache();
  await waitFor(() =>
    expect(queries.findAll({ predicate: ({ state }) => state.status === 'error' })).toHaveLength(1),
  );
  screen.getByText('pier.pdf');
});

it('says that a name is taken, and renames the file to another', async () => {
  const paths: string[] = [];
  const { user } = await showFiles([driveEntry('/a.txt')], {
    answers: {
      [`POST ${drive}/materials/entries/move`]({ body }: { body: { path: string } }) {
        paths.push(body.path);
        if (body.path === '/b.txt') throw new DriveApiError(409, 'path_exists');
        return driveEntry(body.path);
      },
    },
  });
  await user.click(await screen.findByRole('button', { name: 'Actions for a.txt' }));
  await user.click(screen.getByRole('menuitem', { name: 'Rename' }));
  const name = screen.getByRole('textbox', { name: 'Name' });
  for (const typed of ['a/b', 'b.txt', 'c.txt']) {
    await user.clear(name);
    await user.type(name, `${typed}{Enter}`);
    if (typed !== 'c.txt') await within(screen.getByRole('dialog')).findByRole('alert');
  }
  await waitFor(() => expect(screen.queryByRole('dialog')).toBeNull());
  expect(paths).toEqual(['/b.txt', '/c.txt']);
});

it('uploads a dropped file in parts, and tells if it got another name', async () => {
  const parts: unknown[] = [];
  const target = { method: 'PUT', url: 'https://drive.test', headers: {} } as const;
  const part = (part_number: number, offset_bytes: number, is_received = false) => ({
    part_number,
    offset_bytes,
    size_bytes: 2,
    is_received,
    upload: target,
  });
  const upload = { upload_id: 'u1', upload_mode: 'multipart', size_bytes: 6 } as const;
  await showFiles([driveEntry('/old.txt')], {
    procedures: {
      'collaborationSpace.drive.createUpload': ({ path, sizeBytes }) => ({
        uploadId: 'u1',
        path: path.replace('.txt', '-0k9z.txt'),
        session: {
          ...upload,
          size_bytes: sizeBytes,
          state: 'pending',
          multipart: { parts: [part(1, 0), part(2, 2, true), part(3, 4)] },
        },
      }),
      'collaborationSpace.drive.uploadPart': ({ offset, base64Data }) =>
        void parts.push([offset, atob(base64Data)]),
      'collaborationSpace.drive.completeUpload': () => ({ ...upload, state: 'completed' }),
    },
  });
  const list = await screen.findByRole('list', { name: 'Files' });
  fireEvent.drop(list, {
    dataTransfer: { types: ['Files'], files: [new File(['abcdef'], 'new.txt')] },
  });
  await screen.findByText(/The new file is named “new-0k9z.txt”/);
  expect(parts).toEqual([
    [0, 'ab'],
    [4, 'ef'],
  ]);
  expect(screen.queryByRole('list', { name: 'Uploads' })).toBeNull();
});

it('shows a failed upload with its reason until it is closed', async () => {
  const { user } = await showFiles([], {
    procedures: {
      'collaborationSpace.drive.createUpload'() {
        throw new DriveApiError(413, 'file_too_large');
      },
    },
  });
  await screen.findByText('No files yet');
  const file = new File(['a'], 'film.mp4');
  await user.upload(document.querySelector('input[type=file]')!, file);
  const uploads = within(await screen.findByRole('list', { name: 'Uploads' }));
  await uploads.findByText('The file is too large.');
  await user.click(uploads.getByRole('button', { name: 'Close' }));
  expect(screen.queryByRole('list', { name: 'Uploads' })).toBeNull();
});

it("shows nothing of an assistant's skills, connectors and use where they are not offered", async () => {
  const { procedures, requests } = fakeSpaceService();
  const { user } = await renderScreen(<AssistantsTab {...tab} />, procedures);
  await screen.findByRole('heading', { name: 'Helper' });
  expect(screen.getAllByRole('button').map(({ textContent }) => textContent)).toEqual(['Edit']);
  await user.click(screen.getByRole('button', { name: 'Edit' }));
  screen.getByRole('textbox', { name: 'What it does' });
  expect(requests.filter((request) => /skill-hub|statistics/.test(request))).toEqual([]);
});

it('connects an account to a connector of the assistant', async () => {
  const hub = '/space/v1/spaces/harbour/digital-employee/skill-hub';
  const install = '0b0e5bb7-4f1e-4a54-9a35-0d6ad5b5f3a1';
  const connector = {
    id: 'mail',
    name: 'Mail',
    origin: 'org',
    install_id: install,
    access: 'oauth',
    is_connected: false,
  };
  const completed: unknown[] = [];
  const access = `POST ${hub}/installs/${install}/preauthorization/personal`;
  const { procedures } = fakeSpaceService({
    offered: { skillHub: true, statistics: true },
    answers: {
      [`GET ${hub}/skills`]: () => ({
        items: [{ id: 's1', name: 'Minutes', install_id: 'i1' }],
        next_cursor: null,
      }),
      [`GET ${hub}/connectors`]: () => ({ items: [{ ...connector }], next_cursor: null }),
      'GET /space/v1/spaces/harbour/digital-employee/statistics': () => ({
        answered_messages: 12,
        created_files: 3,
        credits_used: 40,
      }),
      [`${access}/start`]: () => ({
        kind: 'oauth',
        session: { token: 't' },
        version: 3,
        nonce: 'n',
      }),
      [`${access}/complete`]({ body }) {
        completed.push(body);
        connector.is_connected = true;
        return {};
      },
    },
  });
  const { user } = await renderScreen(<AssistantsTab {...tab} />, {
    ...procedures,
    'collaborationSpace.authorizeConnector': ({ session }) => ({
      connectionId: `for ${JSON.stringify(session)}`,
    }),
  });
  await screen.findByRole('switch', { name: 'Minutes' });
  await screen.findByText('40');
  await user.click(await screen.findByRole('button', { name: 'Configure Mail' }));
  await user.click(screen.getByRole('button', { name: 'Connect' }));
  await screen.findByRole('button', { name: 'Disconnect' });
  expect(completed).toEqual([
    { expected_version: 3, nonce: 'n', connection_id: 'for {"token":"t"}' },
  ]);
});

it('describes connectors in the language of the page', () => {
  expect([undefined, 'zh-Hant', 'en', 'fr'].map(normalizePanelLocale)).toEqual([
    'zh',
    'zh',
    'en',
    'en',
  ]);
});
