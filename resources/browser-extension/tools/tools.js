// The tools that the agent may call.

import {
  assertForeign,
  assertNotStopped,
  assertSameSite,
  noteSite,
  untilStopped,
} from './agent-tabs.js';
import { clickAt, insertText, keyNames, pressKey, takeControl, takePicture } from './debugger.js';
import {
  callPage,
  describeTab,
  findTab,
  hideIndicator,
  readFrames,
  showIndicator,
  whenLoaded,
} from './pages.js';

const pieceLength = 20_000;

const tabId = {
  type: 'integer',
  description: 'A tab from list_tabs or from a mention: @[browser-tab:<browser>:<tabId>:…].',
};
const optionalTab = { type: 'integer', description: 'Defaults to the tab that the user looks at.' };
const ref = { type: 'string', description: 'An element from read_page or find, such as "e12".' };
const offset = {
  type: 'integer',
  minimum: 0,
  description: 'Where to go on in a long page, as the result before said.',
};

function define(name, description, properties, required, run, readOnlyHint = false) {
  const inputSchema = { type: 'object', properties, required, additionalProperties: false };
  return { name, description, inputSchema, annotations: { readOnlyHint }, run };
}

const tools = [
  define(
    'list_tabs',
    "Lists the tabs that are open in the user's browser.",
    {},
    [],
    async () => {
      const tabs = await chrome.tabs.query({});
      return text(
        tabs.map((tab) => describeTab(tab) + (tab.active ? ' [shown]' : '')).join('\n') ||
          'No tab is open.',
      );
    },
    true,
  ),
  define(
    'get_page_text',
    'Reads the text of a page, for example to summarise it. A long page comes in pieces.',
    { tabId: optionalTab, offset },
    [],
    (input) => readPieces(input, 'text'),
    true,
  ),
  define(
    'read_page',
    'Lists the headings, links, buttons and fields of a page, with the references that click and type_text need.',
    { tabId: optionalTab, offset },
    [],
    (input) => readPieces(input, 'outline'),
    true,
  ),
  define(
    'find',
    'Finds the elements of a page that contain a text, with their references.',
    { tabId: optionalTab, text: { type: 'string', minLength: 1 }, offset },
    ['text'],
    (input) => readPieces(input, 'search', [input.text]),
    true,
  ),
  define(
    'screenshot',
    'Takes a picture of the visible part of a page. Prefer get_page_text for reading.',
    { tabId: optionalTab },
    [],
    async (input) => {
      const tab = await findTab(input.tabId);
      // The browser draws only the tab that is shown.
      if (!tab.active) await chrome.tabs.update(tab.id, { active: true });
      await hideIndicator(tab.id);
      const data = await takePicture(tab.id);
      await noteSite(tab);
      return {
        content: [
          { type: 'text', text: describeTab(tab) },
          { type: 'image', data, mimeType: 'image/jpeg' },
        ],
      };
    },
    true,
  ),
  define(
    'navigate',
    'Opens a web address, in a new tab unless you name one. Also goes back, forward or reloads a tab.',
    {
      url: { type: 'string', description: 'A web address, or "back", "forward" or "reload".' },
      tabId,
    },
    ['url'],
    navigate,
  ),
  define('click', 'Clicks an element of a page.', { tabId, ref }, ['tabId', 'ref'], click),
  define(
    'type_text',
    'Types into a field, replacing what it holds, or chooses the option of a list.',
    {
      tabId,
      ref,
      text: { type: 'string', maxLength: 200_000 },
      append: { type: 'boolean', description: 'Keeps what the field holds.' },
      submit: { type: 'boolean', description: 'Presses Enter afterwards.' },
    },
    ['tabId', 'ref', 'text'],
    typeText,
  ),
  define(
    'fill_form',
    'Fills in several fields of a page at once, and chooses the options of lists. Does not send the form.',
    {
      tabId,
      fields: {
        type: 'array',
        minItems: 1,
        maxItems: 100,
        items: {
          type: 'object',
          properties: { ref, text: { type: 'string', maxLength: 200_000 } },
          required: ['ref', 'text'],
          additionalProperties: false,
        },
      },
    },
    ['tabId', 'fields'],
    fillForm,
  ),
  define(
    'press_key',
    'Presses a key in a page.',
    { tabId, key: { type: 'string', enum: keyNames } },
    ['tabId', 'key'],
    async (input) => {
      const tab = await findTab(input.tabId);
      await assertSameSite(tab);
      await pressKey(tab.id, input.key);
      return afterAction(tab.id, `Pressed ${input.key}`);
    },
  ),
  define(
    'scroll',
    'Scrolls a page, for example to make it load more.',
    { tabId, direction: { type: 'string', enum: ['up', 'down', 'top', 'bottom'] } },
    ['tabId', 'direction'],
    async (input) => {
      const tab = await findTab(input.tabId);
      await assertSameSite(tab);
      const [frame] = await callPage(tab.id, 'scroll', [input.direction], [0]);
      return afterAction(tab.id, `Scrolled; the page is at ${frame?.value} %`);
    },
  ),
];

/** Only the application calls this, to tell the user what an action does before it is allowed. */
const describeAction = define(
  'describe_action',
  'Says what an action does.',
  { tabId },
  [],
  async ({ tabId: id, tool, ref: reference, fields = [], submit, key }) => {
    const tab = await findTab(id);
    const isEnter = key === 'Enter' || submit === true;
    const explain = async (each) => {
      const [, frame = '0', element] = /^(?:f(\d+))?(e\d+)$/.exec(each ?? '') ?? [];
      const frames = each === undefined ? undefined : [Number(frame)];
      const found = await callPage(id, 'explain', [element, isEnter], frames);
      const values = found.flatMap(({ frameId, value }) => (value ? [{ frameId, value }] : []));
      const focused =
        values.find(({ frameId }) => frameId === 0) ??
        values.find(({ value }) => value.sent !== undefined) ??
        values.find(({ value }) => value.title !== 'page');
      return (each === undefined ? focused : values[0])?.value;
    };
    const references = tool === 'fill_form' ? fields.map((field) => field.ref) : [reference];
    const elements = await Promise.all(references.map(explain));
    return text(JSON.stringify({ title: tab.title, url: tab.url, elements }));
  },
  true,
);

export const toolList = tools.map(({ run: _run, ...tool }) => tool);

/** Runs a tool. The indicator and the stop button appear first, so that the user can always intervene. */
export async function invokeTool(name, input = {}) {
  const tool = [...tools, describeAction].find((known) => known.name === name);
  if (!tool) throw new Error(`There is no tool "${name}".`);
  const isBound = 'tabId' in tool.inputSchema.properties;
  const opensTab = name === 'navigate' && input.tabId === undefined;
  try {
    if (!isBound || opensTab) return await tool.run(input);
    const tab = await findTab(input.tabId);
    await assertForeign(tab);
    const { id } = tab;
    return await untilStopped(id, async () => {
      await showIndicator(id);
      return tool.run({ ...input, tabId: id });
    });
  } catch (error) {
    // The relay must tell a changed or stopped page from a tool that failed.
    if (error.code) throw error;
    return { isError: true, content: [{ type: 'text', text: error.message }] };
  }
}

const text = (words, rest) => ({ content: [{ type: 'text', text: words }], ...rest });

async function readPieces({ tabId: id, offset: start = 0, expectedOrigin }, method, args = []) {
  const tab = await whenLoaded((await findTab(id)).id);
  await assertForeign(tab);
  const frames = await readFrames(tab, method, args, expectedOrigin);
  const whole = frames
    .map(({ frameId, value }) => nameReferences(value, frameId))
    .filter(Boolean)
    .join('\n\n');
  const end = Math.min(whole.length, start + pieceLength);
  const rest =
    end < whole.length
      ? `\n\n(Characters ${start} to ${end} of ${whole.length}. Go on with offset ${end}.)`
      : '';
  await noteSite(tab);
  return text(`${describeTab(tab)}\n\n${whole.slice(start, end) || 'Nothing found.'}${rest}`, {
    _meta: {
      frames: frames.map(({ frameId, documentId }) => ({ frameId, documentId, status: 'ok' })),
    },
  });
}

/** References in a frame within the page name the frame too: "f7e12". */
function nameReferences(lines, frameId) {
  return frameId === 0 ? lines : lines.replaceAll(/^\[e(?=\d+\])/gm, `[f${frameId}e`);
}

async function callElement(id, reference, method, ...args) {
  await assertNotStopped(id);
  const [, frame = '0', element] = /^(?:f(\d+))?(e\d+)$/.exec(reference) ?? [];
  const frameId = Number(frame);
  const [found] = element ? await callPage(id, method, [element, ...args], [frameId]) : [];
  if (found?.value === undefined || found.value === null) {
    throw new Error(`There is no element "${reference}" any more. Read the page again.`);
  }
  return { ...found.value, element, frameId };
}

async function click(input) {
  const tab = await findTab(input.tabId);
  await assertSameSite(tab);
  await takeControl(tab.id);
  await hideIndicator(tab.id);
  const place = await callElement(tab.id, input.ref, 'locate');
  if ((input.expectedTitle ?? place.title) !== place.title)
    throw new Error(`The element is now ${place.title}. Read the page again.`);
  // Real input needs a place in the window, which an element in an inner frame or under another one has not.
  if (place.frameId === 0 && place.isReachable) await clickAt(tab.id, place);
  else await callPage(tab.id, 'clickDirectly', [place.element], [place.frameId]);
  return afterAction(tab.id, `Clicked ${place.title}`, place);
}

async function typeText(input) {
  const tab = await findTab(input.tabId);
  await assertSameSite(tab);
  const keepsText = input.append === true;
  const field = await callElement(tab.id, input.ref, 'focusField', input.text, keepsText);
  if (field.problem) throw new Error(`${field.problem}.`);
  if (!field.isDone) {
    if (input.text) await insertText(tab.id, input.text);
    else if (!keepsText) await pressKey(tab.id, 'Backspace');
  }
  if (input.submit) await pressKey(tab.id, 'Enter');
  return afterAction(tab.id, `Filled in ${field.title}`, field);
}

async function fillForm({ tabId: id, fields }) {
  const lines = [];
  for (const field of fields) {
    // Nothing else that the agent may have added, such as "submit", was shown to the user.
    const { ref: reference, text: value } = field;
    const done = await typeText({ tabId: id, ref: reference, text: value }).catch((error) => {
      if (error.code) throw error;
      return { content: [{ text: `${field.ref}: ${error.message}` }] };
    });
    lines.push(done.content[0].text.split('\n')[0]);
  }
  return text(`${lines.join('\n')}\n${describeTab(await findTab(id))}`);
}

async function navigate({ url, tabId: id }) {
  const moves = { back: 'goBack', forward: 'goForward', reload: 'reload' };
  if (Object.hasOwn(moves, url)) {
    if (id === undefined) throw new Error(`Name the tab to ${url}.`);
    await chrome.tabs[moves[url]](id);
    return afterAction(id, 'Done');
  }
  const address =
    /^[a-z][a-z\d+.-]*:/i.test(url) && !/^[^/:]+:\d/.test(url) ? url : `https://${url}`;
  if (!URL.canParse(address) || !/^https?:$/.test(new URL(address).protocol)) {
    throw new Error('Only web addresses (http and https) can be opened.');
  }
  const tab =
    id === undefined
      ? await chrome.tabs.create({ url: address })
      : await chrome.tabs.update(id, { url: address });
  return afterAction(tab.id, 'Opened');
}

/** Waits for what the action may have changed, and tells the agent the state of the element and of the tab. */
async function afterAction(id, done, { element, frameId } = {}) {
  await new Promise((resolve) => setTimeout(resolve, 300));
  const tab = await whenLoaded(id).catch(() => undefined);
  if (!tab) return text(`${done}. The tab has closed.`);
  const [frame] = element ? await callPage(id, 'state', [element], [frameId]).catch(() => []) : [];
  await noteSite(tab);
  await showIndicator(id);
  const progress = tab.status === 'complete' ? '' : ' It is still loading.';
  return text(`${done}${frame?.value ?? ''}.${progress}\n${describeTab(tab)}`);
}
