/**
 * The script of the market pages. It calls the application that shows the page in a frame, and builds its list from
 * the data in the document. `src/shared/market-bridge/messages.ts` defines the messages.
 */
export const pageScript = `
const offers = JSON.parse(document.getElementById('offers').textContent);
const status = document.getElementById('status');
const waiting = new Map();
let lastId = 0;

function call(method, params) {
  const id = String(++lastId);
  parent.postMessage({ type: 'nuvikwork:market-request', id, method, params }, '*');
  return new Promise((resolve, reject) => waiting.set(id, { resolve, reject }));
}

addEventListener('message', ({ source, data }) => {
  if (source !== parent || !data) return;
  if (data.type === 'nuvikwork:market-reply') {
    const { resolve, reject } = waiting.get(data.id) ?? {};
    waiting.delete(data.id);
    if (data.ok) resolve?.(data.result);
    else reject?.(new Error(data.error));
  } else if (data.type === 'nuvikwork:market-event' && data.name === 'page.themeChanged') {
    document.documentElement.dataset.theme = data.payload.theme;
  }
});

async function add({ key, name, config }) {
  status.textContent = '…';
  try {
    const { results } = await call('connector.save', { servers: { [key]: config } });
    const [result] = results;
    status.textContent = result.success ? name + ' ✓' : name + ': ' + result.error;
    if (result.success) await call('connector.open', { serverName: key });
  } catch (error) {
    status.textContent = error.message;
  }
}

for (const offer of offers) {
  const item = document.createElement('li');
  const text = document.createElement('p');
  const button = document.createElement('button');
  text.textContent = offer.name + ' – ' + offer.description;
  button.textContent = offer.action;
  button.addEventListener('click', () => add(offer));
  item.append(text, button);
  document.getElementById('list').append(item);
}
`;
