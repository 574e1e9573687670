import { translate } from '#shared/locale/translate.ts';
import type { Reply } from '../core/call.ts';

const policy = [
  "default-src 'none'",
  "script-src 'self'",
  "style-src 'unsafe-inline'",
  "connect-src 'self'",
  "frame-ancestors 'none'",
].join('; ');
const style = `
  :root { color-scheme: light dark; font: 15px/1.6 system-ui }
  body { max-width: 720px; margin: 0 auto; padding: 24px; background: Canvas; color: CanvasText }
  header { display: flex; justify-content: space-between; gap: 16px; color: GrayText }
  h1, input.title { width: 100%; margin: 16px 0; border: 0; font: 600 24px/1.3 system-ui }
  input, textarea, button { background: none; color: inherit; font: inherit }
  textarea { box-sizing: border-box; width: 100%; min-height: 60vh; border: 0; outline: none; resize: none }
  form { display: flex; gap: 8px }
  form input, button { padding: 6px 10px; border: 1px solid GrayText; border-radius: 8px }
  form input:first-child { flex: 1 }
`;

type PageText =
  | 'document'
  | 'title'
  | 'text'
  | 'supplies'
  | 'item'
  | 'quantity'
  | 'add'
  | 'signedOut';

export function renderPage(
  kind: 'document' | 'supplies',
  language: string,
  userName: string | undefined,
): Reply {
  const t = (name: PageText): string => escape(translate(language, `businessPages.${name}`));
  const forms = {
    document: `<input class="title" id="title" aria-label="${t('title')}"><textarea id="text" aria-label="${t('text')}"></textarea>`,
    supplies: `<h1>${t('supplies')}</h1><ul id="requests"></ul>
<form id="new"><input name="item" required aria-label="${t('item')}" placeholder="${t('item')}">
<input name="quantity" type="number" min="1" max="1000" value="1" aria-label="${t('quantity')}">
<button>${t('add')}</button></form>`,
  };
  const status =
    userName === undefined
      ? t('signedOut')
      : escape(translate(language, 'businessPages.signedIn', { name: userName }));
  const body = `<!doctype html>
<html lang="${escape(language.slice(0, 2))}"><meta charset="utf-8"><title>${t(kind)}</title>
<style>${style}</style>
<header><span>${t(kind)}</span><span id="user">${status}</span></header>
${userName === undefined ? '' : `<main>${forms[kind]}</main><script src="/standard-web-sdk.js"></script><script type="module" src="/page.js"></script>`}`;
  const headers = {
    'content-type': 'text/html; charset=utf-8',
    'content-security-policy': policy,
    'referrer-policy': 'no-referrer',
    'cache-control': 'no-store',
  };
  return { headers, body };
}

function escape(text: string): string {
  return text.replaceAll(/[&<>"]/g, (character) => `&#${character.charCodeAt(0)};`);
}

/** The part that both pages share: requests to their server, and the tools that they offer to the agent. */
const connectionScript = `
async function send(path, method = 'GET', content) {
  const headers = { 'content-type': 'application/json' };
  const reply = await fetch(path, { method, headers, body: content && JSON.stringify(content) });
  if (!reply.ok) throw new Error('The page could not be saved (' + reply.status + ')');
  return reply.json();
}
const text = (value) => ({ content: [{ type: 'text', text: typeof value === 'string' ? value : JSON.stringify(value) }] });
// In an ordinary browser the pages work without the application.
const connection = globalThis.NuvikworkStandardWeb?.createConnection({ name: document.title, version: '1.0.0' });
`;

export const documentScript = `${connectionScript}
const address = location.pathname + '/content';
const title = document.querySelector('#title');
const body = document.querySelector('#text');
let timer;
function show(content) { title.value = content.title; body.value = content.text; document.title = content.title; }
const save = () => send(address, 'PUT', { title: title.value, text: body.value });
show(await send(address));
for (const field of [title, body]) field.addEventListener('input', () => {
  clearTimeout(timer);
  timer = setTimeout(save, 400);
});

connection?.registerTool('read_document', {
  description: 'Returns the title and the text of the open document.',
  inputSchema: { type: 'object', properties: {} },
  annotations: { readOnlyHint: true },
}, async () => text({ title: title.value, text: body.value }));
connection?.registerTool('append_text', {
  description: 'Adds a paragraph at the end of the open document.',
  inputSchema: { type: 'object', properties: { text: { type: 'string' } }, required: ['text'] },
}, async (input) => {
  body.value += (body.value ? '\\n\\n' : '') + input.text;
  await save();
  return text('The paragraph has been added.');
});
await connection?.connect();
`;

export const suppliesScript = `${connectionScript}
const list = document.querySelector('#requests');
async function refresh() {
  const requests = await send('/supplies/requests');
  list.replaceChildren(...requests.map(({ item, quantity }) => {
    const row = document.createElement('li');
    row.textContent = quantity + ' × ' + item;
    return row;
  }));
  return requests;
}
async function add(item, quantity) {
  await send('/supplies/requests', 'POST', { item, quantity });
  await refresh();
}
document.querySelector('#new').addEventListener('submit', (event) => {
  event.preventDefault();
  const { item, quantity } = event.target.elements;
  void add(item.value, Number(quantity.value)).then(() => event.target.reset());
});
await refresh();

connection?.registerTool('list_requests', {
  description: 'Lists the supplies that the user has requested.',
  inputSchema: { type: 'object', properties: {} },
  annotations: { readOnlyHint: true },
}, async () => text(await refresh()));
connection?.registerTool('request_item', {
  description: 'Requests an item for the user.',
  inputSchema: {
    type: 'object',
    properties: { item: { type: 'string' }, quantity: { type: 'integer', minimum: 1 } },
    required: ['item'],
  },
}, async (input) => {
  await add(input.item, input.quantity ?? 1);
  return text('The item has been requested.');
});
await connection?.connect();
`;
