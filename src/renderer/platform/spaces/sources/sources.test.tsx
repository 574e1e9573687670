import { screen, within } from '@testing-library/react';
import { expect, it, onTestFinished, vi } from 'vitest';
import { renderScreen } from '#renderer/test/render-page.tsx';
import { SpaceApiError } from '#shared/spaces/errors.ts';
import type { LearningBatch } from '#shared/spaces/space-client.ts';
import { SourceImportPicker } from './import-picker.tsx';
import { mapSourceImportError } from './import-errors.ts';
import { type LearningRecords, refreshSpaceFileLearningStates } from './learning-states.ts';
import { resolveSourceImportTokens } from './selection-tokens.ts';
import {
  SourceImportError,
  type SourceResource,
  type SpaceSource,
  type SpaceSourceApi,
} from './source-records.ts';

const scope = { userId: 'ann', orgId: 'harbour' };
const { signal } = new AbortController();

it('asks for the learning states that are due, and for settled ones no more', async () => {
  vi.useFakeTimers({ now: 0 });
  onTestFinished(() => void vi.useRealTimers());
  const kind = 'space_reference';
  const item = (id: string, state: string, seconds?: number) => ({
    kind,
    id,
    observed_version: '1',
    learning_state: state,
    next_check_after_seconds: seconds,
  });
  const asked: string[][] = [];
  const fileLearning: SpaceSourceApi['fileLearning'] = async (_scope, _space, references) => {
    asked.push(references.map(({ id }) => id));
    return {
      space_id: 's1',
      items: [item('a', 'learning', 30), item('b', 'ready', 30), item('c', 'learning')],
      errors: [{ kind, id: 'd', code: 'not_found' }],
    } satisfies LearningBatch;
  };
  const bind = (bindingId: string, version = '1') => ({ bindingId, version });
  const bindings = {
    first: bind('a'),
    same: bind('a'),
    newer: bind('a', '2'),
    ready: bind('b'),
    newerReady: bind('b', '2'),
    idle: bind('c'),
    newerIdle: bind('c', '2'),
    gone: bind('d'),
  };
  const refresh = (previous: LearningRecords) =>
    refreshSpaceFileLearningStates({ fileLearning }, scope, 's1', bindings, previous, signal);
  const records = await refresh({});
  expect(records).toEqual({
    first: { status: 'learning', nextCheckAt: 30_000 },
    same: { status: 'learning', nextCheckAt: 30_000 },
    newer: { status: null, nextCheckAt: 30_000 },
    ready: { status: 'ready' },
    newerReady: { status: null, nextCheckAt: 30_000 },
    idle: { status: 'learning' },
    newerIdle: { status: null, nextCheckAt: 10_000 },
    gone: { status: null },
  });
  expect(await refresh(records)).toBe(records);
  vi.setSystemTime(10_000);
  await refresh(records);
  expect(asked).toEqual([['a', 'b', 'c', 'd'], ['c']]);
});

it('finds the tokens again, and tells which documents are worth another attempt', async () => {
  const pages: Record<string, (cursor?: string) => object> = {
    plans: (cursor) =>
      cursor
        ? { items: [{ id: 'b', selection_token: 'tb' }], next_cursor: null }
        : { items: [{ id: 'a', selection_token: 'ta' }, { id: 'x' }], next_cursor: '2' },
    busy: (cursor) => {
      if (cursor) throw new SpaceApiError(429, 'too_many_requests');
      return { items: [{ id: 'seen' }], next_cursor: '2' };
    },
    gone: () => {
      throw new SpaceApiError(404, 'not_found');
    },
    offline: () => {
      throw new TypeError('fetch failed');
    },
  };
  const chosen = ['plans/a', 'plans/b', 'busy/seen', 'busy/late', 'gone/c', 'offline/d'];
  const selected = chosen.map((place) => {
    const [keyword, id = ''] = place.split('/');
    return { id, draftLookup: { keyword } };
  });
  const { tokens, retryIds } = await resolveSourceImportTokens(
    [...selected, { id: 'without a list' }],
    async ({ keyword = '' }, cursor) => pages[keyword]!(cursor) as never,
    signal,
  );
  expect([Object.fromEntries(tokens), retryIds]).toEqual([{ a: 'ta', b: 'tb' }, ['late', 'd']]);
});

it('explains a refused import', () => {
  const [feishu, tamblo] = [false, true].map(mapSourceImportError);
  const codes = ['KPW_CREDENTIAL_UNAVAILABLE', 'resource_too_large', 'new_code'];
  expect(codes.map((code) => [feishu!(code), tamblo!(code)])).toEqual([
    ['spaceFeishu.importConnectionUnavailable', 'spaceTamblo.connectionUnavailable'],
    ['spaceFeishu.importTooLarge', 'spaceFeishu.importTooLarge'],
    ['spaceFeishu.failed', 'spaceFeishu.failed'],
  ]);
});

const resource = (id: string, change: Partial<SourceResource> = {}): SourceResource => ({
  id,
  title: id,
  kind: 'doc',
  selection_token: `token of ${id}`,
  can_import: true,
  has_children: false,
  ...change,
});

async function openPicker(api: Partial<SpaceSourceApi>, source: SpaceSource = 'feishu') {
  const onImported = vi.fn<() => Promise<void>>(async () => {});
  const page = await renderScreen(
    <SourceImportPicker
      api={api as SpaceSourceApi}
      scope={scope}
      sessionKey="a"
      spaceId="s1"
      source={source}
      onImported={onImported}
      onClose={() => {}}
    />,
  );
  return { ...page, onImported };
}

it('has the user connect a source first, and looks again on request', async () => {
  const opened = vi.fn<(url: string) => void>();
  vi.stubGlobal('desktopApi', { openExternal: opened });
  onTestFinished(() => void vi.unstubAllGlobals());
  const connections = [null, { id: 'c1' }];
  const { user } = await openPicker({
    connection: async () => connections.shift()!,
    marketUrl: async () => 'https://market.test',
    candidates: async () => ({ items: [resource('Plan')], next_cursor: null }),
  });
  await user.click(await screen.findByRole('button', { name: 'Connect' }));
  await screen.findByText(/Connect your account in the browser/);
  expect(opened).toHaveBeenCalledWith('https://market.test');
  await user.click(screen.getByRole('button', { name: 'Try again' }));
  await screen.findByRole('checkbox', { name: 'Plan' });
});

it('shows a connection that cannot be read as a failure', async () => {
  const connection = vi
    .fn<() => Promise<null>>()
    .mockRejectedValueOnce(new SpaceApiError(500, 'request_failed'))
    .mockResolvedValue(null);
  const { user } = await openPicker({ connection });
  expect((await screen.findByRole('alert')).textContent).toContain('couldn’t be loaded');
  expect(screen.queryByRole('button', { name: 'Connect' })).toBeNull();
  await user.click(screen.getByRole('button', { name: 'Try again' }));
  await screen.findByRole('button', { name: 'Connect' });
});

it('imports documents from several folders, and says how each has fared', async () => {
  const folders: Record<string, SourceResource[]> = {
    '': [
      resource('Plan', { has_children: true }),
      resource('Archive', { can_import: false, has_children: true }),
      resource('Drawing', { can_import: false }),
    ],
    Archive: [resource('Old plan')],
  };
  const imported: (readonly string[])[] = [];
  const { user, onImported } = await openPicker(
    {
      connection: async () => ({ id: 'c1' }),
      account: async () => 'ann@tamblo.test',
      candidates: async (_scope, { parentId = '' }) => ({
        items: folders[parentId]!,
        next_cursor: null,
      }),
      async importSources(_scope, _spaceId, tokens) {
        imported.push(tokens);
        return new Map(
          tokens.map((token) => {
            const isOld = token.includes('Old');
            const result = isOld
              ? ({ status: 'failed', code: 'permission_denied' } as const)
              : ({ status: 'imported' } as const);
            return [token, { selection_token: token, ...result }];
          }),
        );
      },
    },
    'tamblo',
  );
  await screen.findByText('ann@tamblo.test');
  await user.click(await screen.findByRole('checkbox', { name: 'Plan' }));
  screen.getByRole('button', { name: 'Open Plan' });
  expect(screen.getByRole<HTMLInputElement>('checkbox', { name: /Drawing/ }).disabled).toBe(true);
  await user.click(screen.getByRole('button', { name: 'Open Archive' }));
  await user.click(await screen.findByRole('checkbox', { name: 'Old plan' }));
  await user.click(screen.getByRole('button', { name: 'Import 2 documents' }));
  const results = within(await screen.findByRole('list', { name: 'Import' }));
  expect(results.getAllByRole('status').map(({ textContent }) => textContent)).toEqual([
    'Imported',
    'Failed',
  ]);
  results.getByText(/You may not import this document/);
  expect(imported).toEqual([['token of Plan', 'token of Old plan']]);
  expect(onImported).toHaveBeenCalledOnce();
});

it('keeps the selection if the source refuses the import as a whole', async () => {
  const { user } = await openPicker({
    connection: async () => ({ id: 'c1' }),
    candidates: async () => ({ items: [resource('Plan')], next_cursor: null }),
    importSources: () => Promise.reject(new SourceImportError('source_conflict')),
  });
  await user.click(await screen.findByRole('checkbox', { name: 'Plan' }));
  await user.click(screen.getByRole('button', { name: 'Import 1 document' }));
  await screen.findByText('The space has this document already.');
  expect(screen.getByRole<HTMLInputElement>('checkbox', { name: 'Plan' }).checked).toBe(true);
});
