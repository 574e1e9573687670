import { screen } from '@testing-library/react';
import { beforeEach, expect, it, vi } from 'vitest';
import { DriveBrowser } from '#renderer/platform/spaces/drive/drive-browser.tsx';
import { renderScreen } from '#renderer/test/render-page.tsx';
import { DriveApiError } from '#shared/spaces/errors.ts';
import { driveEntry, fakeSpaceService } from './test-service.ts';

beforeEach(() => {
  // Without a layout, a virtual list would render no rows.
  vi.spyOn(HTMLElement.prototype, 'clientHeight', 'get').mockReturnValue(600);
  vi.spyOn(HTMLElement.prototype, 'offsetHeight', 'get').mockReturnValue(600);
  return () => vi.restoreAllMocks();
});

/** Opens the folder "Plans", which another member can then rename, or delete by an undefined path. */
async function openPlans() {
  const plans = driveEntry('/Plans', { type: 'directory', id: 'plans' });
  let path: string | undefined = plans.path;
  const drive = '/api/drive/v1/collab/harbour';
  const requireAt = (asked: string | null): void => {
    if (asked !== path) throw new DriveApiError(404, 'not_found');
  };
  const made: unknown[] = [];
  const service = fakeSpaceService({
    answers: {
      [`GET ${drive}/materials/directories/children`](request) {
        const asked = new URL(request.path, 'http://drive').searchParams.get('path');
        if (asked === '/') return { items: path ? [{ ...plans, path }] : [], next_cursor: null };
        requireAt(asked);
        return { items: [driveEntry(`${path}/pier.pdf`)], next_cursor: null };
      },
      [`GET ${drive}/entries/${plans.id}`]() {
        if (!path) throw new DriveApiError(404, 'not_found');
        return { ...plans, path };
      },
      [`POST ${drive}/materials/directories`]({ body }) {
        made.push(body);
        return driveEntry('/made', { type: 'directory' });
      },
    },
  });
  const { user } = await renderScreen(
    <DriveBrowser
      scope={{ userId: 'ann', orgId: '' }}
      spaceId="harbour"
      collection="materials"
      onOpen={() => {}}
    />,
    service.procedures,
  );
  await user.click(await screen.findByRole('button', { name: 'Plans' }));
  await screen.findByRole('button', { name: 'pier.pdf' });
  const change = (to: string | undefined): void => {
    path = to;
    service.push({ type: 'space', spaceId: 'harbour', change: 'files' });
  };
  const addFolder = async (): Promise<void> => {
    await user.click(screen.getByRole('button', { name: 'Add' }));
    await user.click(await screen.findByRole('menuitem', { name: 'New folder' }));
    await user.type(await screen.findByRole('textbox', { name: 'Name' }), 'Boats{Enter}');
  };
  return { user, change, addFolder, made };
}

it('follows an open folder that another member renames, also with what is added to it', async () => {
  const { change, addFolder, made } = await openPlans();
  change('/Plans 2027');
  await screen.findByRole('button', { name: 'Plans 2027' });
  await screen.findByRole('button', { name: 'pier.pdf' });
  await addFolder();
  await vi.waitFor(() => expect(made).toEqual([{ path: '/Plans 2027/Boats' }]));
});

it('says that an open folder has gone, and never brings it back', async () => {
  const { user, change, addFolder, made } = await openPlans();
  change(undefined);
  await screen.findByText('This no longer exists.');
  expect(screen.queryByRole('button', { name: 'pier.pdf' })).toBeNull();
  await addFolder();
  await vi.waitFor(() => expect(screen.getAllByText('This no longer exists.')).toHaveLength(2));
  expect(made).toEqual([]);
  await user.keyboard('{Escape}');
  await user.click(await screen.findByRole('button', { name: 'Discard' }));
  await user.click(screen.getAllByRole('button', { name: 'Files' }).at(-1)!);
  await screen.findByText('No files yet');
});
