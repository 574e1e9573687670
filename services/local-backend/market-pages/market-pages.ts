import { translate } from '#shared/locale/translate.ts';
import connectorsFile from '../connector-market/connectors.json' with { type: 'json' };
import { connectorListSchema } from '../connector-market/listed-connector.ts';
import type { Call, Reply } from '../core/call.ts';
import type { Sites } from '../core/router.ts';
import { pageScript } from './page-script.ts';

const hostname = 'markets.localhost';
const policy = [
  "default-src 'none'",
  "script-src 'self'",
  "style-src 'unsafe-inline'",
  'frame-ancestors http://localhost:* http://127.0.0.1:* http://*.localhost:*',
].join('; ');
const style = `
  :root { color-scheme: light; --line: #e4e3df; font: 14px/1.5 system-ui }
  :root[data-theme=dark] { color-scheme: dark; --line: #3a3935 }
  body { margin: 0; padding: 0 16px 16px; background: Canvas; color: CanvasText }
  h1 { margin: 16px 0 8px; font-size: 16px }
  ul { margin: 0; padding: 0; list-style: none }
  li { display: flex; gap: 16px; align-items: center; justify-content: space-between;
    padding: 10px 0; border-top: 1px solid var(--line) }
  p { margin: 0 }
  button { flex: none; padding: 5px 12px; border: 1px solid var(--line); border-radius: 8px;
    background: none; color: inherit; font: inherit }
`;

/** Serves an organisation's connector market as a web page, on an origin of its own. */
export class MarketPages implements Sites {
  readonly #others: Sites;
  readonly #connectors = connectorListSchema.parse(connectorsFile).connectors;

  /** `others` answers on the remaining hosts. */
  constructor({ others }: { others: Sites }) {
    this.#others = others;
  }

  owns(url: URL): boolean {
    return url.hostname === hostname || this.#others.owns(url);
  }

  serve(call: Call): Reply | undefined | Promise<Reply | undefined> {
    const { hostname: host, pathname, searchParams } = call.url;
    if (host !== hostname) return this.#others.serve(call);
    if (pathname === '/market.js') {
      return { headers: { 'content-type': 'text/javascript' }, body: pageScript };
    }
    if (pathname !== '/connectors') return { status: 404 };
    const headers = {
      'content-type': 'text/html; charset=utf-8',
      'content-security-policy': policy,
      'cache-control': 'no-store',
    };
    return { headers, body: this.#renderPage(searchParams) };
  }

  #renderPage(query: URLSearchParams): string {
    const language = query.get('lang') === 'zh' ? 'zh' : 'en';
    const theme = query.get('theme') === 'dark' ? 'dark' : 'light';
    const title = translate(language, 'marketPages.title');
    const offers = this.#connectors.flatMap(({ key, name, nameZh, parameters, ...connector }) => {
      // The page has no form for keys, so it offers only what works without them.
      if (parameters || connector.apiKey || connector.auth === 'key') return [];
      const { server } = connector;
      if ('tool' in server) return [];
      const isChinese = language === 'zh';
      const shownName = (isChinese && nameZh) || name;
      return [
        {
          key,
          name: shownName,
          description: isChinese ? connector.descriptionZh : connector.description,
          action: translate(language, 'marketPages.add', { name: shownName }),
          config: 'url' in server ? { type: server.protocol, url: server.url } : server,
        },
      ];
    });
    // "<" would let a text end the script element.
    const data = JSON.stringify(offers).replaceAll('<', String.raw`\u003c`);
    return `<!doctype html>
<html lang="${language}" data-theme="${theme}">
<meta charset="utf-8"><meta name="viewport" content="width=device-width">
<title>${title}</title><style>${style}</style>
<h1>${title}</h1><p id="status" role="status"></p><ul id="list"></ul>
<script type="application/json" id="offers">${data}</script>
<script type="module" src="/market.js"></script></html>`;
  }
}
