import { type PackageFiles, readSamplePackage } from '#main/lib/apps/test/packages.ts';
import { A2UI_MIME_TYPE } from '#shared/embedded-apps/forms.ts';

const sampleId = 'com.nuvikwork.follow-ups';
const catalogId = 'https://a2ui.org/specification/v0_9/catalogs/basic/catalog.json';

const components = [
  { id: 'root', component: 'Column', children: ['title', 'trip', 'by', 'hotel', 'send'] },
  { id: 'trip', component: 'Row', children: ['place', 'day'] },
  { id: 'title', component: 'Text', variant: 'h3', text: 'Travel request' },
  {
    id: 'place',
    component: 'TextField',
    label: 'Where to?',
    weight: 1,
    value: { path: '/trip/place' },
    checks: [
      {
        condition: { call: 'required', args: { value: { path: '/trip/place' } } },
        message: 'Name a place',
      },
    ],
  },
  {
    id: 'day',
    component: 'DateTimeInput',
    label: 'First day',
    enableDate: true,
    value: { path: '/trip/day' },
  },
  {
    id: 'by',
    component: 'ChoicePicker',
    label: 'How?',
    options: [
      { label: 'By train', value: 'train' },
      { label: 'By car', value: 'car' },
    ],
    value: { path: '/trip/by' },
  },
  { id: 'hotel', component: 'CheckBox', label: 'With a hotel', value: { path: '/trip/hotel' } },
  {
    id: 'send',
    component: 'Button',
    variant: 'primary',
    child: 'send-label',
    action: { event: { name: 'send_request', context: { trip: { path: '/trip' } } } },
    checks: [
      {
        condition: { call: 'required', args: { value: { path: '/trip/place' } } },
        message: 'Name a place',
      },
    ],
  },
  { id: 'send-label', component: 'Text', text: 'Send the request' },
];

const messages = [
  { createSurface: { surfaceId: 'trip', catalogId } },
  { updateComponents: { surfaceId: 'trip', components } },
].map((message) => ({ version: 'v0.9', ...message }));

const service = (uri: string): string => `
const message = (change) => ({
  type: 'resource',
  resource: {
    uri: '${uri}',
    mimeType: '${A2UI_MIME_TYPE}',
    text: JSON.stringify({ version: 'v0.9', ...change }),
  },
  annotations: { audience: ['user'] },
});
const set = (path, value) => message({ updateDataModel: { surfaceId: 'trip', path, value } });

export const tools = {
  ask_for_trip: ({ place }) => ({
    content: [
      { type: 'text', text: 'The user sees the form' },
      set('/trip', { place, day: '', by: ['train'], hotel: false }),
    ],
    _meta: { ui: { resourceUri: '${uri}', mimeType: '${A2UI_MIME_TYPE}' } },
  }),
  async send_request({ trip }, { meta }) {
    if (trip.place === 'Atlantis') throw new Error('No train goes to Atlantis');
    if (trip.place === 'Limbo') await new Promise(() => {});
    const { note } = meta.a2uiClientDataModel?.surfaces.trip ?? {};
    const text = 'Sent: ' + trip.place + (note ? ', ' + note : '');
    const components = [{ id: 'root', component: 'Text', text }];
    return {
      content: [message({ updateComponents: { surfaceId: 'trip', components } })],
    };
  },
};`;

/** Returns an application whose tool answers with a form. */
export async function readFormPackage(appId = sampleId): Promise<PackageFiles> {
  const files = await readSamplePackage();
  const uri = `a2ui://nkapp.${appId}/request.json`;
  const catalog = JSON.parse(String(files['tool-catalog.json'])) as {
    tools: object[];
    definitionCallbacks?: object;
  };
  delete catalog.definitionCallbacks;
  const tool = {
    owner: { kind: 'service', serviceId: 'service' },
    resultFormat: 'mcp',
    inputSchema: { type: 'object' },
  };
  catalog.tools = [
    {
      ...tool,
      name: 'ask_for_trip',
      description: 'Asks the user where the next trip goes',
      visibility: ['model'],
      annotations: { readOnlyHint: true },
      _meta: { ui: { resourceUri: uri, mimeType: A2UI_MIME_TYPE } },
    },
    {
      ...tool,
      name: 'send_request',
      description: 'Sends a travel request',
      visibility: ['app'],
    },
  ];
  return {
    ...files,
    'tool-catalog.json': JSON.stringify(catalog).replaceAll(sampleId, appId),
    'manifest.json': String(files['manifest.json']).replaceAll(sampleId, appId),
    'dist/service.mjs': service(uri),
    'ui/request.json': messages.map((message) => JSON.stringify(message)).join('\n'),
  };
}
