import { expect, test, vi } from 'vitest';
import {
  type BrandProfileUpdate,
  type BrandProfileView,
  createEmptyDocument,
} from '#shared/brand-memory/profile.ts';
import type { BrandMemoryView as BrandMemory } from '#shared/brand-memory/records.ts';
import type { BrandMemoryUpdate } from '#shared/brand-memory/update-schema.ts';
import { CodedError } from '#shared/errors.ts';
import { renderScreen } from '#renderer/test/render-page.tsx';
import BrandMemoryView from './brand-memory-view.tsx';

async function openMemory(
  memory: BrandMemory,
  update: (request: BrandMemoryUpdate) => BrandMemory,
) {
  const updated = vi.fn<typeof update>(update);
  const page = await renderScreen(<BrandMemoryView />, {
    'brandMemory.get': () => memory,
    'brandMemory.update': updated,
    'brandMemory.onChanged': async function* () {},
  });
  return { ...page, updated };
}

const idle = { job: null, manualRequestedAt: null };
const empty = { revision: 0, body: '', updatedAt: null, ownBody: null, generation: idle };

test('lets the user write the memory, and keeps their text if somebody else was faster', async () => {
  let isTaken = true;
  const memory: BrandMemory = { ...empty, revision: 3 };
  const { user, findByRole, findByText, updated } = await openMemory(memory, (request) => {
    if (isTaken) throw new CodedError('conflict');
    if (request.operation !== 'save') throw new Error('Not saved');
    memory.body = request.body;
    return { ...memory, revision: 4, updatedAt: new Date().toISOString() };
  });
  await findByText('Nothing is known yet');
  await user.click(await findByRole('button', { name: 'Write it yourself' }));
  const field = await findByRole('textbox', { name: 'Text of the brand memory' });
  expect(document.activeElement).toBe(field);
  await user.type(field, '# Lamps');
  await user.click(await findByRole('button', { name: 'Save' }));
  await findByText(/^The text has changed in the meantime/);
  expect(field).toHaveProperty('value', '# Lamps');

  isTaken = false;
  await user.click(await findByRole('button', { name: 'Save' }));
  await findByRole('heading', { name: 'Lamps' });
  const request = { operation: 'save', body: '# Lamps', expectedRevision: 3 };
  expect(updated.mock.lastCall?.[0]).toEqual(request);
});

test('brings back the text of the user after a model has replaced it', async () => {
  const memory = { ...empty, revision: 4, body: 'Generated', ownBody: 'Mine' };
  const { user, findByRole, updated } = await openMemory(memory, () => memory);
  await user.click(await findByRole('button', { name: 'Bring back my text' }));
  await user.click(await findByRole('button', { name: 'Save' }));
  const request = { operation: 'save', body: 'Mine', expectedRevision: 4 };
  expect(updated.mock.lastCall?.[0]).toEqual(request);
});

test('shows that an update runs, and what to do if it has failed', async () => {
  const job = { status: 'failed', startedAt: null, reason: 'noModel' } as const;
  const memory = { ...empty, revision: 1, body: 'Lamps', generation: { ...idle, job } };
  const generation = { ...idle, manualRequestedAt: new Date().toISOString() };
  const { user, findByRole, findByText, queryByText } = await openMemory(memory, () => ({
    ...memory,
    generation,
  }));
  await findByText(/needs a language model/);
  await user.click(await findByRole('button', { name: 'Update from reference kits' }));
  await findByRole('button', { name: 'Updating…' });
  expect(queryByText(/needs a language model/)).toBeNull();
});

test('saves the details of the brand, with entries from an older form', async () => {
  const document = createEmptyDocument();
  Object.assign(document.profile.salesInfo, { salesRegions: ['Asia'], salesRegionOther: 'Mars' });
  const save = vi.fn<(update: BrandProfileUpdate) => BrandProfileView>(() => ({
    ...document,
    revision: 1,
    logoUrl: null,
  }));
  const { user, findByLabelText, findByRole, queryByRole } = await renderScreen(
    <BrandMemoryView />,
    {
      'brandMemory.get': () => empty,
      'brandMemory.onChanged': async function* () {},
      'brandMemory.getOptions': () => ({
        salesRegions: ['Asia', 'Africa', 'Europe', 'Oceania, Pacific'],
      }),
      'brandMemory.getProfile': () => ({ ...document, logoUrl: null }),
      'brandMemory.saveProfile': save,
    },
  );
  await user.click(await findByRole('tab', { name: 'Brand details' }));
  await user.type(await findByLabelText('Where you sell'), '，Europe、 Asia,');
  await user.click(await findByRole('button', { name: 'Africa' }));
  // What was typed is still there after a look at the other tab.
  await user.click(await findByRole('tab', { name: 'What the agent knows' }));
  await user.click(await findByRole('tab', { name: 'Brand details' }));
  expect(await findByLabelText('Where you sell')).toHaveProperty(
    'value',
    'Asia, Mars, Europe, Asia, Africa',
  );
  for (const name of ['Asia', /Oceania/]) expect(queryByRole('button', { name })).toBeNull();
  const logo = new File(['picture'], 'logo.png', { type: 'image/png' });
  await user.upload(await findByLabelText('Logo'), logo);
  await findByRole('img', { name: 'Logo' });
  await user.click(await findByRole('button', { name: 'Save' }));
  await vi.waitFor(() => expect(save).toHaveBeenCalled());
  expect(save.mock.lastCall?.[0]).toMatchObject({
    expectedRevision: 0,
    logo: { base64: btoa('picture'), mimeType: 'image/png' },
    profile: {
      salesInfo: { salesRegions: ['Asia', 'Mars', 'Europe', 'Africa'], salesRegionOther: '' },
    },
  });
});
