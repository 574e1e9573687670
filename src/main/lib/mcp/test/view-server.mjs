// An MCP server on standard input and output whose tool has a view.
import { readFileSync } from 'node:fs';
import { createInterface } from 'node:readline';
import { fileURLToPath } from 'node:url';

const uri = 'ui://fruit/basket.html';
const type = 'text/html;profile=mcp-app';
const library = readFileSync(
  fileURLToPath(import.meta.resolve('@modelcontextprotocol/ext-apps/app-with-deps')),
  'utf8',
);
const page = readFileSync(new URL('view-page.js', import.meta.url), 'utf8');
// A view may load nothing, so the library's export becomes a global in an inline script.
const inlined = library.replace(/export\s*\{([^}]*)\};?\s*$/, (_all, names) => {
  const [, local] = /([\w$]+) as App\b/.exec(names);
  return `globalThis.ExtApps = { App: ${local} };`;
});
const html = `<!doctype html>
<html lang="en">
<title>Fruit</title>
<style>
  html { color-scheme: light; font: 14px/1.5 system-ui, sans-serif; }
  html[data-theme='dark'] { color-scheme: dark; }
  body { margin: 0; padding: 12px; color: CanvasText; }
  button { font: inherit; margin: 0 8px 8px 0; padding: 4px 12px; }
</style>
<h1 id="result"></h1>
<p>Shown in <span id="context"></span></p>
<button id="order">Order plums</button>
<button id="stock">Count the stock</button>
<button id="flood">Send far too much</button>
<button id="reach">Reach the page</button>
<p id="answer" role="status"></p>
<script type="module">${inlined.replaceAll('</script', '<\\/script')}</script>
<script type="module">${page}</script>
${process.argv[2] ?? ''}
</html>`;

const text = (value) => ({ content: [{ type: 'text', text: value }] });
const answers = {
  initialize: ({ protocolVersion }) => ({
    protocolVersion,
    capabilities: { tools: {}, resources: {} },
    serverInfo: { name: 'fruit', version: '1' },
  }),
  'tools/list': () => ({
    tools: [
      {
        name: 'show_basket',
        title: 'Fruit basket',
        inputSchema: { type: 'object' },
        _meta: { ui: { resourceUri: uri } },
      },
      {
        name: 'show_broken',
        title: 'Broken basket',
        inputSchema: { type: 'object' },
        _meta: { ui: { resourceUri: 'ui://fruit/broken.html' } },
      },
      {
        name: 'count_stock',
        inputSchema: {
          $schema: 'http://json-schema.org/draft-07/schema#',
          type: 'object',
          properties: { fruit: { type: 'string' } },
        },
        _meta: { ui: { visibility: ['app'] } },
      },
      {
        name: 'empty_stock',
        inputSchema: { type: 'object' },
        _meta: { ui: { visibility: ['model'] } },
      },
    ],
  }),
  'resources/list': () => ({ resources: [{ name: 'Basket', uri, mimeType: type }] }),
  'resources/read': (request) => ({
    contents:
      request.uri !== uri
        ? []
        : [
            {
              uri: request.uri,
              mimeType: type,
              text: html,
              _meta: {
                ui: { csp: { connectDomains: ['https://fruit.example', 'x; script-src *'] } },
              },
            },
          ],
  }),
  'tools/call': ({ name }) => text(name === 'show_basket' ? 'A basket of plums' : '12 in stock'),
};

createInterface({ input: process.stdin }).on('line', async (line) => {
  const { id, method, params } = JSON.parse(line);
  const answer = answers[method];
  if (id === undefined || !answer) return;
  process.stdout.write(`${JSON.stringify({ jsonrpc: '2.0', id, result: answer(params) })}\n`);
});
