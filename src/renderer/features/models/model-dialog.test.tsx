import { fireEvent, screen, waitFor } from '@testing-library/react';
import { beforeEach, expect, it, vi } from 'vitest';
import { renderScreen } from '#renderer/test/render-page.tsx';
import type {
  CustomModelInput,
  CustomModelServer,
  ModelValidationFailure,
  SaveCustomModelResult,
} from '#shared/models/custom-models.ts';
import ModelDialog from './model-dialog.tsx';

const address = 'http://127.0.0.1:11434/v1';

beforeEach(() => {
  // The test DOM lacks what the list of providers needs in order to open.
  Object.assign(Element.prototype, { scrollIntoView: () => {}, hasPointerCapture: () => false });
});

async function openDialog(results: SaveCustomModelResult[]) {
  const inputs: CustomModelInput[] = [];
  /** The addresses that were sent an API key. */
  const keyHolders = new Set<string>();
  const background: unknown[] = [];
  const onClose = vi.fn<() => void>();
  await renderScreen(<ModelDialog onClose={onClose} />, {
    'customModels.findLocalServers': () => [{ address, models: ['nomic-embed-text', 'qwen3'] }],
    'customModels.listServerModels': ({ address: asked, apiKey }: CustomModelServer) => {
      if (apiKey) keyHolders.add(asked);
      if (asked === 'https://one.example/v1') return { names: ['served'] };
      if (asked === 'https://typo.example') return { code: 'ENDPOINT_UNREACHABLE' };
      return apiKey === 'mistyped' ? { code: 'API_KEY_INVALID' } : { code: 'API_KEY_REQUIRED' };
    },
    'customModels.listForBackgroundTasks': () => [],
    'customModels.setForBackgroundTasks': (input) => void background.push(input),
    'customModels.save': (input: CustomModelInput) => {
      inputs.push(input);
      return results.shift()!;
    },
  });
  const choose = async (label: string, option: string): Promise<void> => {
    fireEvent.keyDown(screen.getByRole('combobox', { name: label }), { key: 'Enter' });
    fireEvent.keyDown(await screen.findByRole('option', { name: option }), { key: 'Enter' });
  };
  const press = (name: string) => fireEvent.click(screen.getByRole('button', { name }));
  return { inputs, keyHolders, background, onClose, choose, press };
}

it('connects a model server on this computer with two choices', async () => {
  const { inputs, onClose, choose, press } = await openDialog([{ key: 'one' }]);
  press('Save');
  await screen.findByText('Choose where the model runs.');
  await choose('Provider', 'On this computer (port 11434)');
  expect(screen.queryByLabelText('API key')).toBeNull();
  press('Save');
  await waitFor(() => expect(onClose).toHaveBeenCalledOnce());
  expect(inputs).toMatchObject([{ address, model: 'qwen3', detects: true }]);
});

it('hands a model over for tasks in the background only if the user wants it', async () => {
  const { background, onClose, choose, press } = await openDialog([{ key: 'one' }, { key: 'two' }]);
  await choose('Provider', 'On this computer (port 11434)');
  press('Save');
  await waitFor(() => expect(onClose).toHaveBeenCalledOnce());
  fireEvent.click(await screen.findByRole('switch', { name: 'Also for tasks in the background' }));
  press('Save');
  await waitFor(() => expect(background).toEqual([{ key: 'two', isUsed: true }]));
});

it('fills in the only model of a server, but replaces no name', async () => {
  const { choose } = await openDialog([]);
  await choose('Provider', 'Another server');
  const [address, model] = ['Address', 'Model'].map((label) => screen.getByLabelText(label));
  fireEvent.change(address!, { target: { value: 'https://one.example/v1' } });
  fireEvent.focus(model!);
  fireEvent.change(model!, { target: { value: 'other' } });
  await screen.findByText(/offers 1 model/);
  expect(model).toHaveProperty('value', 'other');
  fireEvent.change(model!, { target: { value: '' } });
  model!.focus();
  await waitFor(() => expect(model).toHaveProperty('value', 'served'));
  // The user may be about to type a name, which then replaces this one.
  expect(model).toMatchObject({ selectionStart: 0, selectionEnd: 'served'.length });
});

it('says why a server lists no models, and not that the model has no name', async () => {
  const { inputs, choose, press } = await openDialog([]);
  await choose('Provider', 'OpenAI');
  screen.getByRole('button', { name: 'Get a key from OpenAI' });
  // Nobody has had a chance to enter the key yet.
  expect(screen.queryByRole('alert')).toBeNull();
  press('Save');
  await screen.findByText('This server needs an API key.');
  const key = screen.getByLabelText('API key');
  fireEvent.change(key, { target: { value: 'mistyped' } });
  fireEvent.blur(key);
  await screen.findByText('The API key was not accepted.');
  expect(screen.getAllByRole('alert')).toHaveLength(1);

  await choose('Provider', 'Another server');
  fireEvent.change(screen.getByLabelText('Address'), { target: { value: 'https://typo.example' } });
  fireEvent.blur(screen.getByLabelText('Address'));
  await screen.findByText(/^No model server answers at this address/);
  expect(inputs).toEqual([]);
});

it.each<[ModelValidationFailure, string, string]>([
  [
    { code: 'ENDPOINT_UNREACHABLE', detail: 'There is no connection to typo.example.' },
    'Address',
    'There is no connection to typo.example.',
  ],
  [
    { code: 'API_KEY_INVALID', detail: 'typo.example refused access.' },
    'API key',
    'typo.example refused access.',
  ],
  [
    { code: 'MODEL_INVALID', detail: 'typo.example has no such model.' },
    'Model',
    'The server does not offer this model.',
  ],
])('says once, at the field to correct, why a model cannot be saved: %j', async (...row) => {
  const [failure, label, words] = row;
  const { choose, press } = await openDialog([failure]);
  await choose('Provider', 'Another server');
  fireEvent.change(screen.getByLabelText('Address'), { target: { value: 'https://typo.example' } });
  fireEvent.change(screen.getByLabelText('Model'), { target: { value: 'served' } });
  press('Save');
  const alert = await screen.findByText(words);
  const { id } = alert.closest('[id]')!;
  expect(screen.getByLabelText(label).getAttribute('aria-describedby')).toContain(id);
  expect(screen.getAllByRole('alert')).toHaveLength(1);
});

it('offers the format that works', async () => {
  const unsuitable = { code: 'FORMAT_UNSUITABLE', workingFormat: 'openai' } as const;
  const { inputs, onClose, choose, press } = await openDialog([unsuitable, { key: 'one' }]);
  await choose('Provider', 'OpenAI');
  fireEvent.change(screen.getByLabelText('Model'), { target: { value: 'served' } });
  press('More');
  press('Save');
  fireEvent.click(await screen.findByRole('button', { name: 'Use Chat Completions' }));
  await waitFor(() => expect(onClose).toHaveBeenCalledOnce());
  expect(inputs).toMatchObject([
    { format: 'openai_responses', detects: false },
    { format: 'openai', detects: false },
  ]);
});

it('gives the key of one provider to no other', async () => {
  const { keyHolders, choose } = await openDialog([]);
  await choose('Provider', 'OpenAI');
  fireEvent.change(screen.getByLabelText('API key'), { target: { value: 'plum' } });
  fireEvent.focus(screen.getByLabelText('Model'));
  await waitFor(() => expect([...keyHolders]).toEqual(['https://api.openai.com/v1']));
  await choose('Provider', 'Mistral');
  fireEvent.focus(screen.getByLabelText('Model'));
  await waitFor(() => expect(screen.getByLabelText('API key')).toHaveProperty('value', ''));
  expect(keyHolders.size).toBe(1);
});
