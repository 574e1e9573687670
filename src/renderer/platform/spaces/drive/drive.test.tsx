import { QueryClient } from '@tanstack/react-query';
import { renderHook } from '@testing-library/react';
import { describe, expect, it } from 'vitest';
import type { DriveEntry } from '#shared/spaces/drive.ts';
import type { SpaceDriveContext, SpaceRouteRequest } from '#shared/spaces/route-request.ts';
import { type BrowserDriveHost, useBrowserDrivePlatform } from './browser-drive-platform.ts';
import { createSpaceDriveApi, withFreeDrivePath } from './drive-api.ts';
import { openSpaceDriveEntry } from './open-entry.ts';

const scope = { userId: 'ann', orgId: 'harbour' };
const context: SpaceDriveContext = { scope, spaceId: 's 1', collection: 'materials' };

const entry = (change: Partial<DriveEntry> = {}): DriveEntry => ({
  id: 'e1',
  collection: 'materials',
  type: 'file',
  path: '/plan.txt',
  version: '1',
  size_bytes: 3,
  created_by: { id: 'ann', name: 'Ann' },
  created_at: '2026-01-01T00:00:00Z',
  updated_at: '2026-01-01T00:00:00Z',
  ...change,
});

describe('requests to a drive', () => {
  it('names the route, the version and the time limit', async () => {
    const sent: SpaceRouteRequest[] = [];
    const drive = createSpaceDriveApi(async (request) => {
      sent.push(request);
      return { ok: true, status: 200, data: entry() };
    }, new AbortController().signal);
    await drive.move(context, entry(), '/imports');
    await drive.importAttachment(context, 'a1', '/plan.txt');
    expect(sent.map(({ path, timeoutMs, body }) => [path, timeoutMs, body])).toEqual([
      [
        '/api/drive/v1/collab/s%201/materials/entries/move',
        30_000,
        { id: 'e1', path: '/imports', expected_version: '1' },
      ],
      ['/api/drive/v1/collab/s%201/materials/imports', 180_000, { id: 'a1', path: '/plan.txt' }],
    ]);
  });

  it('takes another name once if a path is taken, and passes other refusals on', async () => {
    const taken = ['/plan.txt'];
    const drive = createSpaceDriveApi(async ({ body }) => {
      const { path } = body as { path: string };
      if (path === '/') return { ok: false, status: 400, data: 'Proxy error', requestId: 'r1' };
      const isTaken = taken.includes(path);
      const failure = { error: 'path_exists', message: '', request_id: 'r1' };
      return {
        ok: !isTaken,
        status: isTaken ? 409 : 200,
        data: isTaken ? failure : entry({ path }),
      };
    }, new AbortController().signal);
    const create = (path: string) =>
      withFreeDrivePath(path, (free) => drive.link(context, free, 'https://a.test'));
    expect((await create('/plan.txt')).path).toMatch(/^\/plan-[\da-z]{4}\.txt$/);
    await expect(create('/')).rejects.toMatchObject({
      status: 400,
      code: 'request_failed',
      requestId: 'r1',
    });
  });

  it('ends with the abort, also if the answer has come', async () => {
    const controller = new AbortController();
    const drive = createSpaceDriveApi(async () => {
      controller.abort();
      return { ok: false, status: 500, data: null };
    }, controller.signal);
    await expect(drive.statById(context, 'e1')).rejects.toMatchObject({ name: 'AbortError' });
  });
});

describe('opening an entry', () => {
  const link = entry({ type: 'link', url: 'HTTPS://a.test' });
  const open = async (
    given: DriveEntry,
    current: DriveEntry,
    isOutside: boolean,
    hasPreview = true,
  ) => {
    const opened: unknown[] = [];
    const deps = {
      drive: { stat: async () => current },
      save: async (_context: SpaceDriveContext, id: string) => void opened.push(`save ${id}`),
      openExternal: async (url: string) => void opened.push(url),
    };
    const preview = (shown: DriveEntry): void => void opened.push(shown);
    await openSpaceDriveEntry(deps, context, given, isOutside, hasPreview ? preview : undefined);
    return opened;
  };

  it('shows it here, saves a file, and opens a link in the browser', async () => {
    expect(await open(entry(), entry(), false)).toEqual([entry()]);
    expect(await open(entry(), entry(), true)).toEqual(['save e1']);
    expect(await open(link, link, true)).toEqual(['HTTPS://a.test']);
    expect(await open(entry({ type: 'link' }), link, false)).toEqual([link]);
  });

  it.each([
    ['without an id', entry({ id: '' }), entry(), 'Missing entry ID'],
    ['that has become a file', link, entry(), 'Invalid link'],
    ['that another one replaced', link, { ...link, id: 'e2' }, 'Invalid link'],
    ['to a program', link, { ...link, url: 'file:///bin/sh' }, 'Invalid link'],
  ])('refuses one %s', async (_case, given, current, message) => {
    await expect(open(given, current, true)).rejects.toThrow(message);
  });

  it('needs a place to show it', async () => {
    await expect(open(entry(), entry(), false, false)).rejects.toThrow('Preview unavailable');
  });
});

it('keeps a drive over a remount, and forgets what it has read once it is closed', async () => {
  const queryClient = new QueryClient();
  const host: BrowserDriveHost = {
    configuration: { spaceId: 's1', collection: 'materials' },
    request: async () => ({ ok: true, status: 200, data: entry() }),
    preview: () => {},
    save: async () => {},
  };
  const options = { sessionKey: 'a', queryClient, scope, openExternal: async () => {} };
  const { result, rerender } = renderHook(useBrowserDrivePlatform, {
    initialProps: { ...options, host } as Parameters<typeof useBrowserDrivePlatform>[0],
    reactStrictMode: true,
  });
  const first = result.current!;
  queryClient.setQueryData([...first.queryKey, 'list'], []);
  expect((await first.drive.statById(first.context, 'e1')).id).toBe('e1');

  rerender({ ...options, host, sessionKey: 'b' });
  expect(result.current).not.toBe(first);
  expect(() => first.context).toThrow('another session');
  await expect(first.drive.statById(context, 'e1')).rejects.toMatchObject({ name: 'AbortError' });
  expect(queryClient.getQueryData([...first.queryKey, 'list'])).toBeUndefined();

  const second = result.current!;
  rerender(options);
  expect(result.current).toBeUndefined();
  await expect(second.drive.statById(context, 'e1')).rejects.toThrow(
    'Browser Drive is unavailable',
  );
});
