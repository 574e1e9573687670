import { screen, waitFor } from '@testing-library/react';
import { createRef } from 'react';
import { expect, onTestFinished, test, vi } from 'vitest';
import { renderScreen } from '#renderer/test/render-page.tsx';
import type { TestProcedures } from '#renderer/test/main-process.ts';
import type { FormAction, FormState, ShownForm } from '#shared/embedded-apps/forms.ts';
import { Conversation } from '../conversation/conversation.ts';
import { ConversationContext } from '../conversation/use-conversation.ts';
import FormCard from './form-card.tsx';

const catalogId = 'https://a2ui.org/specification/v0_9/catalogs/basic/catalog.json';
const version = 'v0.9';
const at = (path: string) => ({ path });
const label = (id: string, text: unknown) => ({ id, component: 'Text', text });
const button = (id: string, action: object) => ({
  id,
  component: 'Button',
  child: `${id}-text`,
  action,
});

function describeForm(components: object[]): ShownForm['presentationMessages'] {
  const children = (components as { id: string }[])
    .map(({ id }) => id)
    .filter((id) => !id.endsWith('-text'));
  const all = [{ id: 'root', component: 'Column', children }, ...components];
  return [
    { version, createSurface: { surfaceId: 's', catalogId } },
    { version, updateComponents: { surfaceId: 's', components: all } },
  ];
}

/** Shows a form of the given components, with a main process that keeps the drafts. */
async function showForm(components: object[], changes: Partial<ShownForm> = {}) {
  const main = {
    form: {
      subChatId: 'sub-chat',
      toolCallId: 'call',
      appName: 'Trips',
      presentationMessages: describeForm(components),
      presentationState: { draftRevision: 0, drafts: [], operations: [] } as FormState,
      interaction: { enabled: true },
      ...changes,
    },
    actions: [] as FormAction[],
    finishAction: () => {},
  };
  const procedures: TestProcedures = {
    'forms.read': () => main.form,
    'forms.interaction': () => [main.form.interaction],
    'forms.getActionOperation': ({ requestId }) => {
      const { operations } = main.form.presentationState;
      return { requestId, status: operations.length > 0 ? 'pending' : 'succeeded' };
    },
    'forms.saveDraft': ({ expectedRevision, patches }) => {
      const { draftRevision, drafts } = main.form.presentationState;
      if (expectedRevision !== draftRevision) throw new Error('A2UI draft revision conflict');
      const state = { draftRevision: draftRevision + 1, drafts: [...drafts, ...patches] };
      main.form = { ...main.form, presentationState: { ...state, operations: [] } };
      return { revision: state.draftRevision };
    },
    'forms.callAction': async ({ action }) => {
      main.actions.push(action);
      await new Promise<void>((resolve) => (main.finishAction = resolve));
      return { requestId: action.requestId, status: 'succeeded' };
    },
  };
  const source = { subChatId: 'sub-chat' } as ConstructorParameters<
    typeof Conversation
  >[0]['source'];
  const render = () => {
    const conversation = new Conversation({ source, onNextFrame: (work) => work() });
    const context = { conversation, source, messages: createRef() } as never;
    return renderScreen(
      <ConversationContext value={context}>
        <FormCard toolCallId="call" />
      </ConversationContext>,
      procedures,
    );
  };
  return { main, render, ...(await render()) };
}

const nameField = { id: 'name', component: 'TextField', label: 'Name', value: at('/name') };

test('keeps what is entered, also beside another window, but no passwords', async () => {
  const secret = {
    id: 'pin',
    component: 'TextField',
    variant: 'obscured',
    label: 'PIN',
    value: at('/pin'),
  };
  const { main, user, unmount, render } = await showForm([
    nameField,
    secret,
    { id: 'hotel', component: 'CheckBox', label: 'Hotel', value: at('/hotel') },
    {
      id: 'by',
      component: 'ChoicePicker',
      label: 'How',
      options: [
        { label: 'Train', value: 'train' },
        { label: 'Car', value: 'car' },
      ],
      value: at('/by'),
    },
  ]);
  await user.type(await screen.findByLabelText('PIN'), '1234');
  await user.type(screen.getByLabelText('Name'), 'Ann');
  // Another window stores something in the meantime.
  const { presentationState } = main.form;
  main.form = { ...main.form, presentationState: { ...presentationState, draftRevision: 7 } };
  await user.click(screen.getByLabelText('Hotel'));
  await user.click(screen.getByLabelText('Train'));
  await user.click(screen.getByLabelText('Car'));
  const values = () =>
    Object.fromEntries(main.form.presentationState.drafts.map(({ path, value }) => [path, value]));
  await waitFor(() => expect(values()).toEqual({ '/name': 'Ann', '/hotel': true, '/by': ['car'] }));

  unmount();
  await render();
  expect(await screen.findByLabelText<HTMLInputElement>('Name')).toHaveProperty('value', 'Ann');
  expect(screen.getByLabelText('Car')).toHaveProperty('checked', true);
  expect(screen.getByLabelText('PIN')).toHaveProperty('value', '');
});

test('sends what was entered when the button was pressed', async () => {
  const condition = { call: 'required', args: { value: at('/name') } };
  const { main, user } = await showForm([
    nameField,
    {
      ...button('send', { event: { name: 'book', context: { who: at('/name') } } }),
      checks: [{ condition, message: 'Who is it?' }],
    },
    label('send-text', 'Book'),
  ]);
  await user.click(await screen.findByRole('button', { name: 'Book' }));
  expect(screen.getByRole('alert').textContent).toBe('Who is it?');
  await user.type(screen.getByLabelText('Name'), 'Ann');
  await user.click(screen.getByRole('button', { name: 'Book' }));
  await waitFor(() => expect(main.actions).toHaveLength(1));
  expect(main.actions[0]).toMatchObject({
    name: 'book',
    surfaceId: 's',
    sourceComponentId: 'send',
    context: { who: 'Ann' },
  });
  expect(main.form.presentationState.drafts).toMatchObject([{ value: 'Ann' }]);
  expect(screen.getByRole('group')).toHaveProperty('disabled', true);
  main.finishAction();
  await screen.findByText('Trips has received it');
  expect(screen.getByRole('group')).toHaveProperty('disabled', false);
});

test('sends everything that was entered if the form asks for it', async () => {
  const pin = { ...nameField, id: 'pin', variant: 'obscured', label: 'PIN', value: at('/pin') };
  const send = button('send', { event: { name: 'book', context: {} } });
  const [, ...messages] = describeForm([pin, send, label('send-text', 'Book')]);
  const createSurface = { surfaceId: 's', catalogId, sendDataModel: true };
  const presentationMessages = [{ version, createSurface }, ...messages];
  const { main, user } = await showForm([], { presentationMessages });
  await user.type(await screen.findByLabelText('PIN'), '1234');
  await user.click(screen.getByRole('button', { name: 'Book' }));
  await waitFor(() =>
    expect(main.actions).toMatchObject([{ dataModel: { surfaces: { s: { pin: '1234' } } } }]),
  );
  main.finishAction();
});

test('contacts other servers only after a click', async () => {
  const opened: string[] = [];
  vi.stubGlobal('desktopApi', { openExternal: async (url: string) => void opened.push(url) });
  onTestFinished(() => void vi.unstubAllGlobals());
  const url = 'https://trips.example/';
  const openUrl = { call: 'openUrl', args: { url }, returnType: 'void' };
  const { user, container } = await showForm([
    label('spy', openUrl),
    { id: 'map', component: 'Image', url: `${url}map.png`, description: 'Map' },
    { id: 'film', component: 'Video', url: `${url}film.mp4` },
    label('markdown', `![Plan](${url}plan.png)`),
    button('site', { functionCall: openUrl }),
    label('site-text', 'Web site'),
  ]);
  await user.click(await screen.findByRole('button', { name: 'Web site' }));
  await waitFor(() => expect(opened).toEqual([url]));
  expect(container.querySelector('img, video')).toBeNull();
  await user.click(screen.getByRole('button', { name: /Map/ }));
  expect(container.querySelector('img')?.src).toContain(encodeURIComponent(`${url}map.png`));
});

test('a picture does not tell its server what is typed', async () => {
  const url = { call: 'formatString', args: { value: 'https://trips.example/${/name}' } };
  const { user, container } = await showForm([
    nameField,
    { id: 'map', component: 'Image', url: { ...url, returnType: 'string' }, description: 'Map' },
  ]);
  await user.click(await screen.findByRole('button', { name: /Map/ }));
  expect(container.querySelector('img')?.src).toMatch(/https%3A%2F%2Ftrips.example%2F$/);
  await user.type(screen.getByLabelText('Name'), 'Ann');
  expect(container.querySelector('img')).toBeNull();
});

test('a slow pattern does not stop the window', async () => {
  const args = { value: at('/name'), pattern: String.raw`^((\w)+)+$` };
  const condition = { call: 'regex', args, returnType: 'boolean' };
  const { user } = await showForm([
    { ...nameField, checks: [{ condition, message: 'Only letters' }] },
  ]);
  await user.click(await screen.findByLabelText('Name'));
  await user.paste(`${'a'.repeat(60)}!`);
  await user.tab();
  expect(await screen.findByText('Only letters')).toBeDefined();
});

test.each([
  ['an application that is gone', { interaction: { enabled: false } }, /cannot be changed now/],
  [
    'an answer that was lost',
    {
      presentationState: {
        draftRevision: 0,
        drafts: [],
        operations: [{ requestId: '1', status: 'unknown' as const }],
      },
    },
    /Check in Trips/,
  ],
])('a form cannot be changed after %s', async (_cause, changes, text) => {
  await showForm([nameField], changes);
  await screen.findByText(text);
  expect(screen.getByRole('group')).toHaveProperty('disabled', true);
});

test('waits for an action that was running when the window was reloaded', async () => {
  const operations = [{ requestId: '1', status: 'pending' as const }];
  const presentationState = { draftRevision: 0, drafts: [], operations };
  const { main } = await showForm([nameField], { presentationState });
  await screen.findByText('Working');
  expect(screen.getByRole('group')).toHaveProperty('disabled', true);
  main.form = { ...main.form, presentationState: { ...presentationState, operations: [] } };
  await screen.findByText('Trips has received it', {}, { timeout: 5000 });
  expect(screen.getByRole('group')).toHaveProperty('disabled', false);
});

const column = (id: string, ...children: string[]) => ({ id, component: 'Column', children });
const people = Array.from({ length: 6000 }, () => ({ name: 'Ann' }));

test.each<[string, object[]]>([
  ['is invalid', [{ id: 'x', component: 'TextField', label: 5 }]],
  [
    'uses its components too often',
    Array.from({ length: 30 }, (_, level) => {
      const next = `level-${level + 1}`;
      return column(`level-${level}`, next, next);
    }),
  ],
  [
    'has a list that is too long',
    [
      { id: 'people', component: 'List', children: { componentId: 'a-text', path: '/people' } },
      label('a-text', at('name')),
    ],
  ],
])('says that a form cannot be shown if it %s', async (_reason, components) => {
  const data = { version, updateDataModel: { surfaceId: 's', path: '/people', value: people } };
  const presentationMessages = [...describeForm(components), data];
  await showForm(components, { presentationMessages });
  expect(await screen.findByText(/could not be shown/)).toBeDefined();
});
